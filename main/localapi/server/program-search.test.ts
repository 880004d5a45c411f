import { once } from 'node:events';
import { createServer } from 'node:http';
import { connect, type Socket } from 'node:net';
import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest';
import { getNetTcpConnection } from '../../../testbed/harness/socket-lists';
import { listTasks } from '../../../testbed/windows/task-list';
import { LocalApiClient } from '../../../testbed/world/web-page/local-api-client';
import { ShellExec } from '../../core/shell-exec';
import { connectProgram } from '../program';
import { APIDispatcher } from './api-dispatcher';
import { APIService } from './api-service';
import { LOCAL_PORTS, listen } from './ports';

vi.stubEnv('NODE_ENV', 'development');
vi.stubEnv('HKW_PLATFORM', 'win');
vi.stubEnv('USERDOMAIN', 'DESK');
vi.stubEnv('USERNAME', 'ann');

const OWN_PROCESS = 1;
const { port } = APIDispatcher.getInstance();
const service = APIService.getInstance();
/** The callers' ports that belong to others. Each has a process of the same number. */
const foreignPorts = new Set<number>();
const tools: string[] = [];

const listConnections = (script: string) =>
  getNetTcpConnection(script, () => OWN_PROCESS).replace(/^(\S+ (\d+) .*) \d+$/gm, (line, start, caller) =>
    foreignPorts.has(Number(caller)) ? `${start} ${caller}` : line,
  );

const listProcesses = (args: readonly string[]) =>
  listTasks(args, [
    { pid: OWN_PROCESS, program: 'chrome.exe', user: 'DESK\\ann' },
    ...[...foreignPorts].map((pid) => ({ pid, program: 'chrome.exe', user: 'DESK\\ben' })),
  ]);

async function openConnection(localPort?: number): Promise<Socket> {
  const socket = connect({ port, host: '127.0.0.1', localPort });
  await once(socket, 'connect');
  return socket;
}

async function openForeignConnection(localPort?: number): Promise<Socket> {
  const socket = await openConnection(localPort);
  foreignPorts.add(socket.localPort!);
  return socket;
}

/** Gives the status of the answer. */
async function call(socket: Socket, command: string): Promise<number> {
  socket.write(`GET /api/v1/${command} HTTP/1.1\r\nhost: localhost\r\n\r\n`);
  let answer = '';
  while (!answer.endsWith('}')) answer += (await once(socket, 'data'))[0];
  return Number(answer.split(' ')[1]);
}

// The list of this machine's connections comes from its kernel.
describe.runIf(process.platform === 'linux')('on a terminal server, the holder of the shared port', () => {
  beforeAll(async () => {
    vi.spyOn(ShellExec.getInstance(), 'runCmd').mockImplementation(async (command) => {
      tools.push(String(command));
      const stdout = typeof command === 'string' ? listConnections(command) : listProcesses(command.slice(1));
      return { success: true, error: '', stdout };
    });
    const nothing = { reloadDashboard: async () => {}, askUser: async () => false };
    connectProgram({ version: '1.3.7', activated: true, ...nothing });
    await service.start();
  });
  afterAll(() => service.stop());

  it('starts a few tools for a session, however many users are connected', async () => {
    const others = await Promise.all(Array.from({ length: 20 }, () => openForeignConnection()));
    tools.length = 0;
    await LocalApiClient.open(`http://localhost:${port}`);
    expect(tools.length).toBeLessThan(10);
    for (const socket of others) socket.destroy();
  });

  it("knows its user's connection again, but nobody who gets the same port after him", async () => {
    // One that the system gives to no other connection meanwhile.
    const callerPort = LOCAL_PORTS.at(-1);
    const connection = await openConnection(callerPort);
    expect(await call(connection, 'hello')).toBe(200);
    tools.length = 0;
    expect(await call(connection, 'hello')).toBe(200);
    expect(tools).toEqual([]);

    await once(connection.resetAndDestroy(), 'close');
    const next = await openForeignConnection(callerPort);
    expect(await call(next, 'hello')).toBe(404);
    next.destroy();
  });

  it("leads others to their own programs, and asks as few as it can whether they are their users'", async () => {
    const asked: number[] = [];
    let userPort = LOCAL_PORTS[8];
    let silentPort: number | undefined;
    const programs = LOCAL_PORTS.slice(5, 10).map((own) => {
      const program = createServer(({ url }, response) => {
        const isQuery = url!.startsWith('/api/v1/connection/');
        if (isQuery) asked.push(own);
        if (own === silentPort) return;
        response.writeHead(isQuery && own !== userPort ? 404 : 200).end('{}');
      });
      return { program, own };
    });
    for (const { program, own } of programs) await listen(program, own, 'localhost');

    const caller = await openForeignConnection();
    expect(await call(caller, 'hello')).toBe(200);
    // The first yes counts, and the last question may still be on its way.
    await vi.waitFor(() => expect(asked).toHaveLength(programs.length), { timeout: 20_000 });
    asked.length = 0;
    tools.length = 0;
    expect(await call(caller, 'hello')).toBe(200);
    expect([...asked, ...tools]).toEqual([]);
    expect(await call(caller, 'handshake')).toBe(200);
    expect(asked).toEqual([userPort]);

    // His program moves, and somebody who never answers gets its port.
    [silentPort, userPort] = [userPort, LOCAL_PORTS[6]];
    const limits = vi.spyOn(AbortSignal, 'timeout');
    limits.mockImplementation((ms) => (ms < 20_000 ? AbortSignal.abort() : new AbortController().signal));
    expect(await call(caller, 'handshake')).toBe(200);
    limits.mockRestore();
    silentPort = undefined;

    // His program ends, and somebody else's gets its port.
    userPort = undefined;
    expect(await call(caller, 'handshake')).toBe(404);
    for (const { program } of programs) program.closeAllConnections();
    await vi.waitFor(async () => expect(await call(caller, 'hello')).toBe(404), { timeout: 20_000 });
    caller.destroy();
    for (const { program } of programs) program.close().closeAllConnections();
  });
});
