import { readFile } from 'node:fs/promises';
import { basename } from 'node:path';
import { appPaths } from '../../../platform/host';
import { Misc } from '../../core/misc';
import { type RunOptions, ShellExec } from '../../core/shell-exec';

/** The process that holds a socket. */
export interface SocketOwner {
  /** Empty on Linux, like `program`: there the kernel tells of the user alone. */
  pid: string;
  program: string;
  /** As `ownUser` writes it. Windows names nobody else: all others are empty. */
  user: string;
}

type State = 'Listen' | 'Established';

/** One end of a connection. */
export interface End {
  address: string;
  port: number;
}

interface Socket {
  state: string;
  near: End;
  /** Has no meaning for one that listens. */
  far: End;
  /** Windows needs a tool for each process, so only those are asked for that matter. */
  findOwner(): Promise<SocketOwner>;
}

/** Other commands may take minutes, and calls of the local API wait for these. */
const OPTIONS: RunOptions = { lockName: 'SocketOwner', options: { timeout: 120_000 } };

/** What tells users apart. Names that tools print don't: a console's alphabet lacks letters, and makes them all "?". */
export function ownUser(): string {
  const { USERDOMAIN, USERNAME } = process.env;
  return Misc.isWin() ? `${USERDOMAIN}\\${USERNAME}` : String(process.getuid?.());
}

/** Who listens at these ports. Leaves out those that two users have, each at another address. */
export async function findListeners(ports: readonly number[]): Promise<Map<number, SocketOwner>> {
  // What fails here is in the log already, and a start goes on without it.
  const listeners = await listListeners(ports).catch(() => []);
  const owners = new Map(listeners);
  for (const [port, { user }] of listeners) {
    if (owners.get(port)?.user !== user) owners.delete(port);
  }
  return owners;
}

async function listListeners(ports: readonly number[]): Promise<(readonly [number, SocketOwner])[]> {
  const sockets = (await listSockets('Listen', ports)).filter(({ near }) => ports.includes(near.port));
  return Promise.all(sockets.map(async ({ near, findOwner }) => [near.port, await findOwner()] as const));
}

/**
 * Who has this connection to the shared port of the local API. Without an address, which older versions of the program
 * don't tell, nobody when two users can be meant. On macOS other users are nobody too. Throws when the system fails.
 */
export async function findCaller(
  sharedPort: number,
  { address, port }: Partial<End>,
): Promise<SocketOwner | undefined> {
  const callers = (await listCallers(sharedPort)).filter(
    ({ near }) => near.port === port && (address === undefined || near.address === plain(address)),
  );
  const [owner, ...others] = await Promise.all(callers.map(({ findOwner }) => findOwner()));
  return others.every(({ user }) => user === owner?.user) ? owner : undefined;
}

let next: Promise<Socket[]> | undefined;
let last: Promise<unknown> = Promise.resolve();

/**
 * The shared port is always the same one. Whoever asks while the system's tool runs shares its next run with all
 * others: many callers take hardly longer than one.
 */
function listCallers(sharedPort: number): Promise<Socket[]> {
  next ??= last.then(async () => {
    next = undefined;
    const sockets = await listSockets('Established', [sharedPort]);
    if (sockets.length === 0) throw new Error(`The system names no connection to port ${sharedPort}`);
    return sockets.filter(({ near, far }) => far.port === sharedPort && far.address === near.address);
  });
  last = next.catch(() => {});
  return next;
}

/** Whether it is this program, by its name in the system's list of processes. */
export function isOwnProgram(name: string): boolean {
  if (Misc.isLin()) return false;
  // So `lsof` writes a blank.
  const plain = name.replaceAll('\\x20', ' ');
  if (Misc.isDev()) return plain === basename(appPaths.executable);
  return plain === (Misc.isWin() ? 'Halvern Keyward.exe' : 'Halvern Keyward');
}

/** The same ports at any other address are another user's to take, or another computer's. */
const LOOPBACK = ['127.0.0.1', '::1'];

/** Without the brackets, and without the form that an IPv4 address has in a socket for both kinds. */
const plain = (address: string) => address.replace(/^\[|\]$/g, '').replace(/^::ffff:/, '');

function toEnd(address: string, port: string): End {
  return { address: plain(address), port: Number(port) };
}

/** Those that listen at these ports or are connected to them, and maybe others. */
async function listSockets(state: State, ports: readonly number[]): Promise<Socket[]> {
  const list = Misc.isWin() ? listOnWindows : Misc.isMac() ? listOnMac : listOnLinux;
  const sockets = await list(state, ports);
  return sockets.filter((socket) => socket.state === state && LOOPBACK.includes(socket.near.address));
}

const lines = (output: string) => output.trim().split(/\r?\n/).filter(Boolean);
const fieldsOf = (line: string) => line.trim().split(/\s+/);

async function listOnMac(_state: State, ports: readonly number[]): Promise<Socket[]> {
  // It fails when it finds nothing.
  const command = `lsof -l -n -P +c0 -i TCP:${ports.join()} || true`;
  const { stdout } = await ShellExec.getInstance().runCmd(command, OPTIONS);
  const states: Record<string, State> = { '(LISTEN)': 'Listen', '(ESTABLISHED)': 'Established' };
  return lines(stdout).map((line) => {
    const [program = '', pid = '', user = '', , , , , , name = '', state = ''] = fieldsOf(line);
    const [near, far] = name.split('->').map((end) => {
      const colon = end.lastIndexOf(':');
      return toEnd(end.slice(0, colon), end.slice(colon + 1));
    });
    const findOwner = async () => ({ program, pid, user });
    return { state: states[state] ?? state, near: near!, far: far ?? near!, findOwner };
  });
}

async function listOnWindows(state: State, ports: readonly number[]): Promise<Socket[]> {
  const command = [
    `Get-NetTCPConnection -State ${state} -LocalAddress 127.0.0.1, ::1 ${
      state === 'Listen' ? '-LocalPort' : '-RemotePort'
    } ${ports.join()}`,
    'Select-Object LocalAddress,LocalPort,RemoteAddress,RemotePort,State,OwningProcess',
    'Format-Table',
    `findstr ${state}`,
  ].join(' | ');
  const shell = { ...OPTIONS, shellType: 'powershell' as const };
  const { stdout } = await ShellExec.getInstance().runCmd(command, shell);
  // All who share this list share the answers, too.
  const owners = new Map<string, Promise<SocketOwner>>();
  return lines(stdout).map((line) => {
    const [address = '', port = '', farAddress = '', farPort = '', itsState = '', pid = ''] = fieldsOf(line);
    const findOwner = () => {
      const owner = owners.get(pid) ?? findWindowsProcess(pid);
      owners.set(pid, owner);
      return owner;
    };
    return { state: itsState, near: toEnd(address, port), far: toEnd(farAddress, farPort), findOwner };
  });
}

/** The tool compares the users itself. What it says about a process of somebody else is in the language of Windows. */
async function findWindowsProcess(pid: string): Promise<SocketOwner> {
  const user = ownUser();
  const filters = ['/fi', `PID eq ${pid}`, '/fi', `USERNAME eq ${user}`] as const;
  const command = ['tasklist', ...filters, '/fo', 'csv', '/nh'] as const;
  const { success, error, stdout } = await ShellExec.getInstance().runCmd(command, OPTIONS);
  if (!success) throw new Error(`The system doesn't tell whose process ${pid} is: ${error}`);
  const [, program, itsPid] = /^"([^"]*)","(\d+)"/.exec(stdout) ?? [];
  return itsPid === pid ? { pid, program: program!, user } : { pid, program: '', user: '' };
}

/** As the kernel writes them. */
const ADDRESSES: Record<string, string> = {
  '0100007F': '127.0.0.1',
  '0000000000000000FFFF00000100007F': '127.0.0.1',
  '00000000000000000000000001000000': '::1',
};

async function listOnLinux(): Promise<Socket[]> {
  // A system without IPv6 has only one of them.
  const read = (name: string) => readFile(`/proc/net/${name}`, 'utf8').catch(() => '');
  const tables = await Promise.all(['tcp', 'tcp6'].map(read));
  const states: Record<string, State> = { '0A': 'Listen', '01': 'Established' };
  return tables.flatMap(lines).map((line) => {
    const [, near = '', far = '', state = '', , , , user = ''] = fieldsOf(line);
    const [nearEnd, farEnd] = [near, far].map((end) => {
      const [address = '', port = ''] = end.split(':');
      return toEnd(ADDRESSES[address] ?? address, `0x${port}`);
    });
    return {
      state: states[state] ?? state,
      near: nearEnd!,
      far: farEnd!,
      findOwner: async () => ({ pid: '', program: '', user }),
    };
  });
}
