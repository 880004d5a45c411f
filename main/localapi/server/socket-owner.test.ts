/*
 * Replaces `runCmd` by prepared output of the system's tools and checks whom `findCaller` and
 * `findListeners` name for a port. `answer` installs the output; `playWindows` and `playMac` use
 * it to set up a whole system with its platform and user. Spies are undone after each test but the
 * stubbed environment is not, so each test has to set its platform itself.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { listTasks } from '../../../testbed/windows/task-list';
import { type CmdResponse, ShellExec } from '../../core/shell-exec';
import { findCaller, findListeners, isOwnProgram, ownUser } from './socket-owner';

vi.stubEnv('NODE_ENV', 'development');
afterEach(() => vi.restoreAllMocks());

/**
 * A string stands for a successful run with that output. An object overrides single fields, such
 * as `success`.
 */
function answer(run: (command: string | readonly string[]) => string | Partial<CmdResponse>): void {
  vi.spyOn(ShellExec.getInstance(), 'runCmd').mockImplementation(async (command) => {
    const found = run(command);
    return {
      success: true,
      error: '',
      stdout: '',
      ...(typeof found === 'string' ? { stdout: found } : found),
    };
  });
}

/**
 * Port 52003 is there twice, at each loopback address with another process. For 52004 the far
 * address differs from the near one, so `listCallers` drops it. The `\r\n` at the end checks that
 * the parser copes with line ends of Windows.
 */
const SOCKETS_ON_WINDOWS = {
  Established: `
127.0.0.1        52001 127.0.0.1           8900 Established           4711
127.0.0.1        52002 127.0.0.1           8900 Established           4712
127.0.0.1        52003 127.0.0.1           8900 Established           4711
::1              52003 ::1                 8900 Established           4712
127.0.0.1        52004 127.0.0.2           8900 Established           4711\r\n`,
  Listen: `
127.0.0.1        8911 0.0.0.0    0 Listen    4711
127.0.0.1        8912 0.0.0.0    0 Listen    4712\r\n`,
};

function playWindows([own, other]: readonly [string, string]): void {
  vi.stubEnv('HKW_PLATFORM', 'win');
  vi.stubEnv('USERDOMAIN', 'DESK');
  vi.stubEnv('USERNAME', own);
  // Quotes and commas in a window's title must not disturb the reading of program and process id,
  // which come first.
  const tasks = [
    { pid: 4711, program: 'firefox.exe', user: `DESK\\${own}`, title: 'A "quoted" page, "twice"' },
    { pid: 4712, program: 'node.exe', user: `DESK\\${other}` },
  ];
  answer((command) => {
    // `tasklist` is called with a list of arguments, PowerShell with one string. The list's first
    // element is the tool's name.
    if (typeof command !== 'string') return listTasks(command.slice(1), tasks);
    return SOCKETS_ON_WINDOWS[command.includes('State Listen') ? 'Listen' : 'Established'];
  });
}

/** There the system shows a user only his own. */
function playMac(): void {
  vi.stubEnv('HKW_PLATFORM', 'mac');
  vi.spyOn(process, 'getuid').mockReturnValue(501);
  // Only the first `Safari` line and the one of Chrome count as callers. The others are the
  // program's own end of a connection, one at an address outside loopback, and one that is
  // closing.
  answer((command) =>
    String(command).includes('TCP:8900')
      ? `COMMAND    PID USER   FD   TYPE             DEVICE SIZE/OFF NODE NAME
Google\\x20Chrome\\x20Helper 4711 501   21u  IPv4 0x1      0t0  TCP 127.0.0.1:52001->127.0.0.1:8900 (ESTABLISHED)
Halvern\\x20Keyward 900 501   22u  IPv4 0x2      0t0  TCP 127.0.0.1:8900->127.0.0.1:52001 (ESTABLISHED)
Safari    4711 501   23u  IPv4 0x4      0t0  TCP 127.0.0.1:52003->127.0.0.1:8900 (ESTABLISHED)
Safari    4711 501   24u  IPv4 0x4      0t0  TCP 192.168.1.5:52004->203.0.113.7:8900 (ESTABLISHED)
curl      4714 501   5u   IPv4 0x5      0t0  TCP 127.0.0.1:52005->127.0.0.1:8900 (CLOSE_WAIT)`
      : `Safari 4711 501 9u IPv6 0x6 0t0 TCP [::1]:8911 (LISTEN)
node 4715 502 9u IPv4 0x7 0t0 TCP 192.168.1.5:8911 (LISTEN)`,
  );
}

it.each([
  { system: 'Windows, beside a namesake but for one letter', play: () => playWindows(['Müller', 'Möller']) },
  { system: 'Windows, where a console has none of the letters', play: () => playWindows(['Иван', 'Олег']) },
  { system: 'macOS', play: playMac },
])("tells the user's own callers from all others on $system", async ({ play }) => {
  play();
  // No caller at all counts as not the user's own, too.
  const isOwn = async (port: number, address?: string) =>
    (await findCaller(8900, { port, address }))?.user === ownUser();
  expect(await isOwn(52_001, '127.0.0.1')).toBe(true);
  expect(await isOwn(52_001)).toBe(true);
  expect(await isOwn(52_002, '127.0.0.1')).toBe(false);
  // Somebody else can have the same port at the other address, or where the user's browser calls another computer.
  expect(await isOwn(52_003, '127.0.0.1')).toBe(true);
  expect(await isOwn(52_003, '::1')).toBe(false);
  expect(await isOwn(52_004, '127.0.0.1')).toBe(false);
  expect(await isOwn(52_004)).toBe(false);
  expect(await isOwn(52_005)).toBe(false);
  // Port 8912 is another user's on Windows and missing on macOS; the listener outside loopback
  // would otherwise make 8911 ambiguous.
  const own = [...(await findListeners([8911, 8912]))].filter(([, { user }]) => user === ownUser());
  expect(own.map(([port, { pid }]) => [port, pid])).toEqual([[8911, '4711']]);
});

it('takes a caller for nobody without an address when two users can be meant', async () => {
  playWindows(['Иван', 'Олег']);
  // Processes 4711 and 4712 both match the port, and their users differ, so `findCaller` names
  // neither.
  expect(await findCaller(8900, { port: 52_003 })).toBeUndefined();
});

it.each([
  { tool: 'lists no connection at all', platform: 'mac', run: () => '' },
  {
    tool: "can't say whose process it is",
    platform: 'win',
    run: (command: string | readonly string[]) =>
      typeof command === 'string'
        ? SOCKETS_ON_WINDOWS.Established
        : { success: false, error: 'Access denied' },
  },
])("names no caller when the system's tool $tool", async ({ platform, run }) => {
  vi.stubEnv('HKW_PLATFORM', platform);
  answer(run);
  // Rejecting keeps a failed tool apart from `undefined`, which means that the tool answered but
  // no single user fits.
  await expect(findCaller(8900, { port: 52_001 })).rejects.toThrow(/system/);
  // Neither row's output has a listening socket, so the map stays empty.
  expect(await findListeners([8911])).toEqual(new Map());
});

it('knows the installed program by its name', () => {
  vi.stubEnv('HKW_PLATFORM', 'mac');
  // In development the name has to be that of the running executable, here `node`, so the
  // installed program's name doesn't match.
  expect([isOwnProgram('node'), isOwnProgram('Halvern\\x20Keyward')]).toEqual([true, false]);
});
