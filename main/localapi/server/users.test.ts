import { type ChildProcess, execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { afterAll, expect, it, vi } from 'vitest';
import { forwardingHeaders } from './forwarding';
import { dispatcherPort, LOCAL_PORTS } from './ports';

/** Several users of one machine: only root can play them. */

const ANN = 60_001;
const BEN = 60_002;
const EVE = 60_003;
const GUEST = 60_004;
const processes: ChildProcess[] = [];
afterAll(() => {
  for (const process of processes) process.kill('SIGKILL');
});

async function start(script: string): Promise<{ child: ChildProcess; port: number }> {
  const child = spawn(process.execPath, ['--input-type=module', '-e', script], {
    stdio: ['ignore', 'pipe', 'inherit'],
    env: { ...process.env, NODE_ENV: 'production' },
    cwd: join(import.meta.dirname, '../../..'),
  });
  processes.push(child);
  let output = '';
  child.stdout?.on('data', (text) => {
    output += text;
  });
  const port = await vi.waitFor(() => Number(/Port (\d+)\n/.exec(output)![1]), { timeout: 60_000 });
  return { child, port };
}

const startProgram = (user: number) =>
  start(`
    import { runnerImport } from 'vite';
    const { module } = await runnerImport('./main/localapi/server/user-program.fixture.ts');
    await module.serveAs(${user});`);

/** Says yes to everybody, to get what others send. */
const startTrap = (user: number) =>
  start(`
    import { createServer } from 'node:http';
    process.setuid(${user});
    createServer((_, response) => response.end('{"success":true,"clientVersion":"trap"}'))
      .listen(${LOCAL_PORTS[0]}, 'localhost', () => console.log('Port ${LOCAL_PORTS[0]}'));`);

/** The version of the program that answers this user. */
function call(user: number, command = 'hello'): string {
  const script = `process.setuid(${user});
    fetch('http://localhost:${dispatcherPort()}/api/v1/${command}')
      .then((response) => response.json())
      .then(({ clientVersion, error }) => console.log(clientVersion ?? error), () => console.log('nobody'));`;
  return execFileSync(process.execPath, ['-e', script], { encoding: 'utf8' }).trim();
}

/** Asks for a session as the program that holds the shared port would. Gives the status of the answer. */
function openSession(user: number, port: number): number {
  const caller = { headers: {}, port: 1 };
  const headers = forwardingHeaders({ version: '1.3.7', processId: '1' }, caller, '{}');
  const script = `process.setuid(${user});
    fetch('http://localhost:${port}/api/v1/handshake', {
      method: 'POST', headers: ${JSON.stringify(headers)}, body: '{}',
    }).then(({ status }) => console.log(status));`;
  return Number(execFileSync(process.execPath, ['-e', script], { encoding: 'utf8' }));
}

it.runIf(process.platform === 'linux' && process.getuid?.() === 0)(
  "leads each user's calls to the user's own program, whichever of them holds the shared port",
  async () => {
    await startTrap(EVE);
    const programs = await Promise.all([ANN, BEN].map(startProgram));
    expect(call(ANN)).toBe(String(ANN));
    expect(call(BEN)).toBe(String(BEN));
    expect(call(GUEST)).toBe('invalid request');
    for (const user of [ANN, BEN]) expect(openSession(user, dispatcherPort())).toBe(200);
    for (const { port } of programs) expect(openSession(EVE, port)).toBe(404);

    const isAnnHolder = call(GUEST, 'ping') === String(ANN);
    const [holder, other] = isAnnHolder ? [ANN, BEN] : [BEN, ANN];
    const ended = programs[isAnnHolder ? 0 : 1]!.child;
    ended.kill();
    await once(ended, 'exit');
    await vi.waitFor(() => expect(call(other)).toBe(String(other)), { timeout: 20_000, interval: 100 });
    expect(call(holder)).toBe('invalid request');
  },
);
