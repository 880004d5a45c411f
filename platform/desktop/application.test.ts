/*
 * Runs the built program as a process of its own and judges it from outside: by the JSON lines it
 * prints, its exit code and the processes listed in /proc. The setup starts the machine and builds
 * the bridge and the program into one folder. Each test then starts the program, waits until it
 * tells that it has loaded, and sends it a signal or starts it once more. The tests share the
 * machine's home, so what one run leaves there is found by the next.
 */
import { type ChildProcess, execFile, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { createInterface } from 'node:readline';
import puppeteer from 'puppeteer-core';
import { build } from 'vite';
import { afterAll, afterEach, beforeAll, describe, expect, it, vi } from 'vitest';
import { type Machine, startMachine } from './fixture/machine';

const root = join(import.meta.dirname, '../..');
/** Inside the project, so that the program finds its packages. */
const built = join(root, 'dist', `desktop-test-${process.pid}`);

// Starting a browser takes long on a busy machine.
vi.setConfig({ testTimeout: 180_000 });

let machine: Machine;
const running: ChildProcess[] = [];

beforeAll(async () => {
  machine = await startMachine();
  await build({
    logLevel: 'warn',
    configFile: join(root, 'bridge/vite.config.ts'),
    build: { outDir: join(built, 'bridge') },
  });
  // Builds into the folder that holds the bridge already, which is why this build must not empty
  // it.
  await build({
    logLevel: 'warn',
    configFile: false,
    root,
    build: {
      ssr: join(import.meta.dirname, 'fixture/program.ts'),
      outDir: built,
      emptyOutDir: false,
      target: 'node20',
    },
  });
  process.env['TEST_PAGES'] = join(import.meta.dirname, 'fixture');
  process.env['TEST_BRIDGE'] = join(built, 'bridge/bridge.js');
});

afterEach(() => {
  for (const program of running.splice(0)) program.kill('SIGKILL');
});

afterAll(async () => {
  rmSync(built, { recursive: true, force: true });
  await machine.stop();
});

/** Starts the program and collects what it tells. */
function start(...args: string[]) {
  const program = spawn(process.execPath, [join(built, 'program.js'), ...args], {
    stdio: ['ignore', 'pipe', 'inherit'],
    cwd: machine.home,
  });
  running.push(program);
  const told: unknown[][] = [];
  createInterface(program.stdout).on('line', (line) => told.push(JSON.parse(line)));
  // The wait for the end begins with the start, so an early exit isn't missed. Its code is null
  // when a signal has ended the program.
  return {
    program,
    told,
    exit: once(program, 'exit').then(([code]) => code as number | null),
    hears: (event: string) =>
      vi.waitFor(() => expect(told.map(([name]) => name)).toContain(event), {
        timeout: 90_000,
        interval: 50,
      }),
  };
}

/** The processes of this test's browser. */
function browserProcesses(): string[] {
  // A browser is known by its profile's folder on the command line. A process can end between the
  // listing and the reading, and then counts as gone.
  return readdirSync('/proc').filter((id) => {
    try {
      return (
        /^\d+$/.test(id) &&
        readFileSync(`/proc/${id}/cmdline`, 'utf8').includes(`${machine.home}/application`)
      );
    } catch {
      return false;
    }
  });
}

const expectNoBrowser = () => vi.waitFor(() => expect(browserProcesses()).toEqual([]), { timeout: 30_000 });

describe('the end of the program', () => {
  it('comes in order at SIGTERM: windows, awaited work, exit code, and no browser left', async () => {
    const { program, told, exit, hears } = start();
    await hears('loaded');
    // Shows that the search finds a running browser. Without this the empty list at the end would
    // prove nothing.
    expect(browserProcesses()).not.toEqual([]);
    // Emptied in place, because the listener goes on pushing into this same array. What it holds
    // later is the end alone.
    told.length = 0;
    program.kill('SIGTERM');
    expect(await exit).toBe(1);
    expect(told).toEqual([['before-quit'], ['closed'], ['will-quit'], ['quit']]);
    await expectNoBrowser();
  });

  it('comes at once with `exit`, and leaves no browser either', async () => {
    const { exit, hears } = start();
    await hears('loaded');
    // This second start hands its argument to the first one, whose exit code is the one awaited.
    start('exit');
    expect(await exit).toBe(3);
    await expectNoBrowser();
  });

  it('takes the browser along even when the program is killed, and the next start runs', async () => {
    const { program, exit, hears } = start();
    await hears('loaded');
    // No handler runs after SIGKILL, so the browser has to notice by itself that its pipe has
    // closed.
    program.kill('SIGKILL');
    await exit;
    await expectNoBrowser();
    // As it looks when the computer has got another name since.
    const lock = join(machine.home, 'application/browser/SingletonLock');
    rmSync(lock, { force: true });
    // The number is cut off before the comparison: `elsewhere` is not this computer's name, so the
    // next start removes the lock.
    symlinkSync('elsewhere-1', lock);
    await start().hears('loaded');
  });

  it('takes it along also when the program is killed while it opens another window', async () => {
    const { program, exit, hears } = start();
    await hears('loaded');
    const findBrowsers = () =>
      browserProcesses().filter((id) => !readFileSync(`/proc/${id}/cmdline`, 'utf8').includes('--type='));
    const [browser] = findBrowsers();
    // Halted, it can't take over the new window, so the second browser process stays long enough
    // to be counted.
    process.kill(Number(browser), 'SIGSTOP');
    start('window');
    await vi.waitFor(() => expect(findBrowsers()).toHaveLength(2), { timeout: 30_000 });
    program.kill('SIGKILL');
    await exit;
    // A halted process can't react to its closed pipe, so the test ends it. The other one has to
    // go by itself.
    process.kill(Number(browser), 'SIGKILL');
    await expectNoBrowser();
  });
});

it('begins with the browser that has shown its windows the last time', async () => {
  const forbidden = mkdtempSync(join(machine.home, 'forbidden-'));
  writeFileSync(join(forbidden, 'chromium'), '#!/bin/sh\nexit 1\n', { mode: 0o755 });
  rmSync(join(machine.home, 'application'), { recursive: true, force: true });
  vi.stubEnv('PATH', `${forbidden}${delimiter}${process.env['PATH']}`);
  // In the first round the forbidden browser fails and gives one warning, as a second try is
  // logged at a lower level; the browser that works is remembered. In the second round that one is
  // tried first, so there is no warning.
  for (const failures of [1, 0]) {
    const { program, told, exit, hears } = start();
    await hears('loaded');
    expect(told.filter(([event]) => event === 'warn')).toHaveLength(failures);
    program.kill('SIGTERM');
    await exit;
  }
  vi.unstubAllEnvs();
});

describe('a second start', () => {
  it('is refused and hands its command line to the first', async () => {
    const first = start();
    await first.hears('loaded');
    const second = start('hvkeyward://dashboard');
    expect(await second.exit).toBe(1);
    expect(second.told).toEqual([['refused']]);
    await first.hears('second-instance');
    expect(first.told.at(-1)).toEqual([
      'second-instance',
      'hvkeyward://dashboard',
      machine.home,
      { extra: 1 },
    ]);
  });

  it('takes the place of one that is ending, with the address that came along', async () => {
    const first = start();
    await first.hears('loaded');
    first.program.kill('SIGTERM');
    // By now the first one is ending but may not have gone, which is the moment the second start
    // must get through.
    await first.hears('before-quit');
    const second = start('hvkeyward://dashboard');
    await second.hears('loaded');
    expect(second.told.map(([event]) => event)).not.toContain('refused');
    expect(first.told.map(([event]) => event)).not.toContain('second-instance');
  });

  it('ends after its message box, without a second one and without a trace of its browser', async () => {
    await start().hears('loaded');
    // Systems cut the address of the browser's socket, which lies in there.
    const scratch = mkdtempSync(join(tmpdir(), 's-'));
    vi.stubEnv('TMPDIR', scratch);
    // The first instance uses the profile, so this browser gets a temporary one. The environment
    // is copied at the spawn and can be restored right after it.
    const second = start('box');
    vi.unstubAllEnvs();
    const [port] = await vi.waitFor(() => {
      const profile = readdirSync(scratch).find((name) => name.startsWith('keyward-'));
      // The browser creates the file before it writes, and opens its port before its first window.
      const port = /^\d+(?=\n)/.exec(readFileSync(join(scratch, profile!, 'DevToolsActivePort'), 'utf8'));
      // Digits without a line break may be half a number: `412` gives null and another try,
      // `41234` with a break is taken.
      expect(port).not.toBeNull();
      return port!;
    }, 30_000);
    const browser = await puppeteer.connect({ browserURL: `http://127.0.0.1:${port}` });
    const target = await browser.waitForTarget((one) => one.type() === 'page');
    const page = await target.page();
    const button = await page!.waitForSelector('button');
    await button!.click().catch(() => undefined);
    expect(await second.exit).toBe(1);
    expect(second.told).toEqual([['refused']]);
    expect(readdirSync(scratch)).toEqual([]);
  });

  it('comes from the system when somebody opens an address of the scheme', async () => {
    const { told, hears } = start();
    await hears('loaded');
    expect(told).toContainEqual(['registered', true]);
    const address = 'hvkeyward:/oauth2/callback?code=a%20b&state=$HOME;c';
    // A messenger that failed would make the opener try the address in web browsers.
    expect(await new Promise((resolve) => execFile('/usr/bin/xdg-open', [address], resolve))).toBeNull();
    await hears('second-instance');
    // The address has to arrive unchanged: `%20` not decoded, `$HOME` not expanded, nothing cut at
    // `;`.
    expect(told.at(-1)?.[1]).toBe(address);
  });
});
