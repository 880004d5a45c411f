import { type ChildProcess, execFileSync, spawn } from 'node:child_process';
import { lookup } from 'node:dns/promises';
import { once } from 'node:events';
import { symlinkSync, writeFileSync } from 'node:fs';
import { homedir, networkInterfaces } from 'node:os';
import { join } from 'node:path';
import { build } from 'vite';
import { afterAll, afterEach, beforeAll, describe, expect, it, vi } from 'vitest';
import { forwardingHeaders } from './forwarding';
import { dispatcherPort, LOCAL_PORTS } from './ports';

const ANN = 60_001;
const BEN = 60_002;
const EVE = 60_003;
const GUEST = 60_004;

const hasIPv6 = Object.values(networkInterfaces()).some((all) =>
  all?.some(({ address }) => address === '::1'),
);
const ADDRESSES = hasIPv6 ? ['127.0.0.1', '::1'] : ['127.0.0.1'];

const SYSTEMS = [
  { system: 'Linux', env: { NODE_ENV: 'production' } },
  { system: 'macOS', env: { NODE_ENV: 'development', HKW_PLATFORM: 'mac' } },
  {
    system: 'Windows, where no console has the letters of their names',
    env: {
      NODE_ENV: 'development',
      HKW_PLATFORM: 'win',
      NAMES: JSON.stringify({ [ANN]: 'Иван', [EVE]: 'Олег' }),
    },
  },
];

const folder = join(homedir(), 'user-program');
const processes: ChildProcess[] = [];

/** Each step takes processes of its own, and they take their time on a busy machine. */
const eventually = <T>(check: () => T) => vi.waitFor(check, { timeout: 60_000, interval: 100 });
vi.setConfig({ testTimeout: 240_000 });

interface Running {
  child: ChildProcess;
  output: () => string;
  port: number;
}

async function start(args: string[], env: NodeJS.ProcessEnv = {}): Promise<Running> {
  const child = spawn(process.execPath, args, {
    stdio: ['pipe', 'pipe', 'inherit'],
    env: { ...process.env, ...env },
  });
  processes.push(child);
  let output = '';
  child.stdout?.on('data', (text) => {
    output += text;
  });
  const port = await eventually(() => Number(/Port (\d+)\n/.exec(output)![1]));
  return { child, output: () => output, port };
}

const startProgram = (user: number, env: NodeJS.ProcessEnv = SYSTEMS[0]!.env) =>
  start([join(folder, 'user-program.fixture.js'), String(user)], env);

/** Says yes to everybody, to get what others send. */
const startTrap = (user: number, port: number, address = 'localhost') =>
  start([
    '-e',
    `process.setuid(${user});
    require('node:http').createServer((_, response) => response.end('{"success":true,"clientVersion":"trap"}'))
      .listen(${port}, '${address}', () => console.log('Port ${port}'));`,
  ]);

/** A connection to the shared port that stays open. Gives its own end. */
const startBrowser = (user: number, address = '127.0.0.1') =>
  start([
    '-e',
    `process.setuid(${user});
    const socket = require('node:net').connect(${dispatcherPort()}, '${address}', () =>
      console.log('Port ' + socket.localPort));`,
  ]);

const run = (user: number, script: string) =>
  execFileSync(process.execPath, ['-e', `process.setuid(${user});${script}`], { encoding: 'utf8' }).trim();

/** The version of the program that answers this user. */
const call = (user: number, command = 'hello') =>
  run(
    user,
    `fetch('http://localhost:${dispatcherPort()}/api/v1/${command}')
      .then((response) => response.json())
      .then(({ clientVersion, error }) => console.log(clientVersion ?? error), () => console.log('nobody'));`,
  );

interface Attempt {
  /** Of the connection that is said to be the caller's. */
  caller?: number;
  address?: string;
  /** The caller's own end. */
  localPort?: number;
}

/** Asks for a session as the program that holds the shared port would. */
function getsSession(user: number, port: number, { caller = 1, address, localPort }: Attempt = {}): boolean {
  const headers = forwardingHeaders(
    { version: '1.3.7', processId: '1' },
    { headers: {}, port: caller, address },
    '{}',
  );
  const to = {
    host: address ?? 'localhost',
    localAddress: address,
    localPort,
    port,
    headers,
    method: 'POST',
  };
  const script = `require('node:http').request({ ...${JSON.stringify(to)}, path: '/api/v1/handshake' })
    .on('response', (response) => response.pipe(process.stdout).on('finish', process.exit)).end('{}');`;
  return run(user, script).includes('sessionId');
}

/** What keeps this user from listening there. */
const tryToListen = (user: number, port: number) =>
  ADDRESSES.map((address) =>
    run(
      user,
      `const server = require('node:net').createServer().on('error', ({ code }) => console.log(code));
      server.listen(${port}, '${address}', () => { console.log('listens'); server.close(); });`,
    ),
  );

// Several users of one machine: only root can play them.
describe.runIf(process.platform === 'linux' && process.getuid?.() === 0)('users of one machine', () => {
  beforeAll(async () => {
    await build({
      configFile: false,
      logLevel: 'warn',
      build: {
        ssr: join(import.meta.dirname, 'user-program.fixture.ts'),
        outDir: folder,
        emptyOutDir: true,
        target: 'node20',
      },
    });
    // The program's folder is known by this file.
    writeFileSync(join(folder, 'package.json'), '{ "type": "module", "version": "1.3.7" }');
    symlinkSync(join(import.meta.dirname, '../../../node_modules'), join(folder, 'node_modules'));
  });

  const end = async () => {
    const exits = processes.splice(0).map((child) => {
      const isRunning = child.exitCode === null && child.signalCode === null;
      child.kill('SIGKILL');
      return isRunning && once(child, 'exit');
    });
    await Promise.all(exits);
  };
  afterEach(end);
  afterAll(end);

  it('are each led to their own program, whichever of them holds the shared port', async () => {
    await startTrap(EVE, LOCAL_PORTS[0]!);
    const programs = await Promise.all([ANN, BEN].map((user) => startProgram(user)));
    expect(call(ANN)).toBe(String(ANN));
    expect(call(BEN)).toBe(String(BEN));
    expect(call(GUEST)).toBe('invalid request');
    for (const user of [ANN, BEN]) expect(getsSession(user, dispatcherPort())).toBe(true);
    for (const { port } of programs) expect(getsSession(EVE, port)).toBe(false);

    const isAnnHolder = call(GUEST, 'ping') === String(ANN);
    const [holder, other] = isAnnHolder ? [ANN, BEN] : [BEN, ANN];
    const ended = programs[isAnnHolder ? 0 : 1]!.child;
    ended.kill();
    await once(ended, 'exit');
    await eventually(() => expect(call(other)).toBe(String(other)));
    expect(call(holder)).toBe('invalid request');
  });

  it.each(SYSTEMS)('get nothing of whoever holds the shared port, on $system', async ({ env }) => {
    await startTrap(EVE, LOCAL_PORTS[0]!);
    const program = await startProgram(ANN, env);
    const browser = await startBrowser(ANN);

    expect(getsSession(ANN, dispatcherPort())).toBe(true);
    expect(call(ANN)).toBe(String(ANN));
    expect(getsSession(EVE, program.port, { caller: browser.port })).toBe(false);
    // He comes from the port that the browser has at the other address.
    for (const address of ADDRESSES.slice(1)) {
      expect(getsSession(EVE, dispatcherPort(), { address, localPort: browser.port })).toBe(false);
    }

    // Neither does he get the port while the services start anew.
    expect(tryToListen(EVE, dispatcherPort())).toEqual(ADDRESSES.map(() => 'EADDRINUSE'));
    program.child.stdin?.write('stop\n');
    await eventually(() => expect(program.output()).toContain('Done stop'));
    expect(tryToListen(EVE, dispatcherPort())).toEqual(ADDRESSES.map(() => 'EADDRINUSE'));
    expect(call(ANN)).toBe('invalid request');
    program.child.stdin?.write('start\n');
    await eventually(() => expect(program.output()).toContain('Done start'));
    expect(call(ANN)).toBe(String(ANN));
  });

  it.each(ADDRESSES)(
    'get no session but through the first address when one of them was at %s before the program',
    async (address) => {
      await startTrap(EVE, dispatcherPort(), address);
      const program = await startProgram(ANN);
      expect(program.output()).toMatch(/Another program holds the shared port/);
      const [browser, other] = await Promise.all([ANN, EVE].map((user) => startBrowser(user, address)));
      const passOn = ({ port }: Running) => getsSession(EVE, program.port, { caller: port, address });
      expect(passOn(other!)).toBe(false);

      // Whoever has the first address leads all users. The other one alone gives nothing.
      const isFirst = (await lookup('localhost')).address === address;
      expect(passOn(browser!)).toBe(isFirst);
      expect(call(ANN)).toBe(isFirst ? 'trap' : String(ANN));
    },
  );
});
