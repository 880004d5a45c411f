import { afterEach, expect, it, vi } from 'vitest';
import { ShellExec } from '../../core/shell-exec';
import { findCallers, findListeners, isOwnProgram } from './socket-owner';

vi.stubEnv('NODE_ENV', 'development');
afterEach(() => vi.restoreAllMocks());

/** The system's tools answer with the text whose key is in the command. */
function record(answers: Record<string, string>): void {
  vi.spyOn(ShellExec.getInstance(), 'runCmd').mockImplementation(async (command) => {
    const key = Object.keys(answers).find((each) => String(command).includes(each));
    return { success: true, error: '', code: 0, stdout: answers[key ?? ''] ?? '' };
  });
}

const WINDOWS = {
  'State Established': `
127.0.0.1        52001 127.0.0.1           8900 Established           4711
127.0.0.1        52002 127.0.0.1           8900 Established           4712
127.0.0.1        52003 127.0.0.1           8900 Established           4713
::1              52003 ::1                 8900 Established           4711\r\n`,
  'State Listen': '127.0.0.1    8911 0.0.0.0    0 Listen    4711\r\n',
  'PID eq 4711': '"chrome.exe","4711","Console","1","90,112 K","Running","DESK\\ann","0:00:03","A, b"\r\n',
  'PID eq 4712': 'INFO: No tasks are running which match the specified criteria.\r\n',
  'PID eq 4713': '"curl.exe","4713","Console","2","112 K","Running","DESK\\ben","0:00:00","N/A"\r\n',
};

const MAC = {
  'TCP:8900': `COMMAND    PID USER   FD   TYPE             DEVICE SIZE/OFF NODE NAME
Google\\x20Chrome\\x20Helper 4711 ann   21u  IPv4 0x1      0t0  TCP 127.0.0.1:52001->127.0.0.1:8900 (ESTABLISHED)
Halvern\\x20Keyward 900 ann   22u  IPv4 0x2      0t0  TCP 127.0.0.1:8900->127.0.0.1:52001 (ESTABLISHED)
curl      4713 ben   5u   IPv4 0x3      0t0  TCP 127.0.0.1:52003->127.0.0.1:8900 (ESTABLISHED)
Safari    4711 ann   23u  IPv6 0x4      0t0  TCP [::1]:52003->[::1]:8900 (ESTABLISHED)
curl      4714 ben   5u   IPv4 0x5      0t0  TCP 127.0.0.1:52004->127.0.0.1:8900 (CLOSE_WAIT)`,
  'TCP:8911': 'Safari 4711 ann 9u IPv6 0x6 0t0 TCP [::1]:8911 (LISTEN)',
};

it.each([
  { platform: 'win', answers: WINDOWS, user: 'DESK\\ann' },
  { platform: 'mac', answers: MAC, user: 'ann' },
])('knows on $platform who calls and who listens, unless two users have the port', async (each) => {
  vi.stubEnv('HKW_PLATFORM', each.platform);
  record(each.answers);
  const callers = await findCallers(8900);
  expect([...callers].map(([port, { pid, user }]) => [port, pid, user])).toEqual([
    [52_001, '4711', each.user],
  ]);
  expect((await findListeners([8911])).get(8911)).toMatchObject({ pid: '4711', user: each.user });
});

it('knows nobody when the tool fails', async () => {
  vi.stubEnv('HKW_PLATFORM', 'mac');
  record({});
  expect(await findCallers(8900)).toEqual(new Map());
});

it('knows the installed program by its name', () => {
  vi.stubEnv('HKW_PLATFORM', 'mac');
  expect([isOwnProgram('node'), isOwnProgram('Halvern\\x20Keyward')]).toEqual([true, false]);
});
