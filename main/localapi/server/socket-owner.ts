import { readFile } from 'node:fs/promises';
import { basename } from 'node:path';
import { appPaths } from '../../../platform/host';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { type RunOptions, ShellExec } from '../../core/shell-exec';

const log = Logger.getLogger('APIService');

/** The process that holds a socket, with its names as the system's tools write them. */
export interface SocketOwner {
  /** Empty on Linux, like `program`: there the kernel tells of the user alone. */
  pid: string;
  program: string;
  user: string;
}

/** By the port at the socket's own end. */
type SocketOwners = Map<number, SocketOwner>;

type State = 'Listen' | 'Established';

interface Socket {
  state: string;
  port: number;
  /** Of the other end. Has no meaning for one that listens. */
  farPort: number;
  owner: SocketOwner;
}

/** Other commands may take minutes, and calls of the local API wait for these. */
const OPTIONS: RunOptions = { lockName: 'SocketOwner', options: { timeout: 120_000 } };

/** Who listens at these ports. */
export async function findListeners(ports: readonly number[]): Promise<SocketOwners> {
  const sockets = await listSockets('Listen', ports);
  return toOwners(sockets.filter(({ port }) => ports.includes(port)));
}

let next: Promise<SocketOwners> | undefined;
let last: Promise<unknown> = Promise.resolve();

/**
 * Who has the connections to the shared port of the local API, which is always the same one. Whoever asks while the
 * system's tool runs shares its next run with all others: many callers take hardly longer than one.
 */
export function findCallers(sharedPort: number): Promise<SocketOwners> {
  next ??= last.then(async () => {
    next = undefined;
    const sockets = await listSockets('Established', [sharedPort]);
    return toOwners(sockets.filter(({ farPort }) => farPort === sharedPort));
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

/** The same port at another address can be somebody else's, who would then pass for its owner. */
function toOwners(sockets: Socket[]): SocketOwners {
  const owners: SocketOwners = new Map(sockets.map(({ port, owner }) => [port, owner]));
  for (const { port, owner } of sockets) {
    if (owners.get(port)?.user !== owner.user) owners.delete(port);
  }
  return owners;
}

/** Those that listen at these ports or are connected to them, and maybe others. */
async function listSockets(state: State, ports: readonly number[]): Promise<Socket[]> {
  const list = Misc.isWin() ? listOnWindows : Misc.isMac() ? listOnMac : listOnLinux;
  return (await list(state, ports)).filter((socket) => socket.state === state);
}

const lines = (output: string) => output.trim().split(/\r?\n/).filter(Boolean);
const fieldsOf = (line: string) => line.trim().split(/\s+/);

async function listOnMac(_state: State, ports: readonly number[]): Promise<Socket[]> {
  // It fails when it finds nothing.
  const command = `lsof -n -P +c0 -i TCP:${ports.join()} || true`;
  const { stdout } = await ShellExec.getInstance().runCmd(command, OPTIONS);
  const states: Record<string, State> = { '(LISTEN)': 'Listen', '(ESTABLISHED)': 'Established' };
  return lines(stdout).map((line) => {
    const [program = '', pid = '', user = '', , , , , , name = '', state = ''] = fieldsOf(line);
    const [port = 0, farPort = 0] = name.split('->').map((end) => Number(end.split(':').at(-1)));
    return { state: states[state] ?? state, port, farPort, owner: { program, pid, user } };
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
  const sockets = lines(stdout).map(fieldsOf);
  const processes = new Map<string, SocketOwner>();
  for (const pid of new Set(sockets.map((fields) => fields[5] ?? ''))) {
    const owner = await findWindowsProcess(pid);
    if (owner) processes.set(pid, owner);
  }
  return sockets.flatMap(([, port, , farPort, itsState = '', pid = '']) => {
    const owner = processes.get(pid);
    return owner ? [{ state: itsState, port: Number(port), farPort: Number(farPort), owner }] : [];
  });
}

async function findWindowsProcess(pid: string): Promise<SocketOwner | undefined> {
  const command = ['tasklist', '/v', '/fi', `PID eq ${pid}`, '/fo', 'csv', '/nh'] as const;
  const { stdout } = await ShellExec.getInstance().runCmd(command, OPTIONS);
  const fields = [...stdout.matchAll(/"([^"]*)"/g)].map(([, field]) => field!);
  if (fields.length === 9) return { pid, program: fields[0]!, user: fields[6]! };
  log.error(`findWindowsProcess(): Unexpected number of fields = ${fields.length}`);
  return undefined;
}

async function listOnLinux(): Promise<Socket[]> {
  // A system without IPv6 has only one of them.
  const read = (name: string) => readFile(`/proc/net/${name}`, 'utf8').catch(() => '');
  const tables = await Promise.all(['tcp', 'tcp6'].map(read));
  const states: Record<string, State> = { '0A': 'Listen', '01': 'Established' };
  return tables.flatMap(lines).map((line) => {
    const [, near = '', far = '', state = '', , , , user = ''] = fieldsOf(line);
    const [port = 0, farPort = 0] = [near, far].map((end) => Number.parseInt(end.split(':')[1] ?? '', 16));
    return { state: states[state] ?? state, port, farPort, owner: { pid: '', program: '', user } };
  });
}
