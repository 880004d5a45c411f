/*
 * Writes the package into a folder below the home folder, starts its main script there as a
 * process of its own, and takes a new user through setup, sign-in and a first signature. The
 * costly work happens once in `beforeAll`, and both tests use the same running program.
 * `startAtLogin` is handed to `welcomeNewcomer` as the way to open the program, and fills the
 * shared variables on its way. The stamp file divides what was installed from what the program
 * writes later, which the last check relies on.
 */
import { execFileSync, spawn } from 'node:child_process';
import { copyFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { type MacScreen, startMacScreen } from '../mac-screen';
import { type MacSession, startMacSession } from '../mac-session';
import { buildInApiPorts } from './api-ports';
import { type Newcomer, setUpKeyStore, signFile, signIn, welcomeNewcomer } from './newcomer';
import { installBrowser, type RunningProgram, watchProgram } from './running-program';
import { until } from './until';

/** An installed copy, started as macOS does at login, on a machine that it takes for a Mac. */

vi.setConfig({ testTimeout: 180_000, hookTimeout: 180_000 });

const root = join(import.meta.dirname, '../..');
const folder = join(homedir(), 'Halvern Keyward');
/** Newer than all that has been installed. */
const stamp = join(homedir(), 'stamp');

let screen: MacScreen;
let session: MacSession;
let program: RunningProgram;
let newcomer: Newcomer;

/** A process of the program, with nothing of a developer's terminal but what web developers set for all that they start. */
function run() {
  // Read at the time of the call, so `NODE_OPTIONS` has to be set before. Names that aren't set
  // are undefined, and `spawn` leaves those out.
  const { HOME, DISPLAY, TMPDIR, HVTLSCLIENT_PORT, NODE_EXTRA_CA_CERTS, NODE_OPTIONS } = process.env;
  const tools = [join(homedir(), 'programs'), join(root, 'testbed/mac-tools')];
  return spawn(process.execPath, [join(folder, 'dist/main/main.js')], {
    cwd: '/',
    stdio: ['ignore', 'pipe', 'pipe'],
    env: {
      ...{ HOME, DISPLAY, TMPDIR, HVTLSCLIENT_PORT, NODE_EXTRA_CA_CERTS, NODE_OPTIONS },
      PATH: [...tools, '/usr/bin:/bin:/usr/sbin:/sbin'].join(':'),
      NODE_ENV: 'development',
    },
  });
}

async function startAtLogin(address: string): Promise<RunningProgram> {
  const programs = join(homedir(), 'programs');
  screen = await startMacScreen(programs);
  session = startMacSession(programs);
  // Node.js splits this variable at spaces, and the folder's name has one: as a URL it becomes
  // `%20`.
  process.env.NODE_OPTIONS = `--import=${pathToFileURL(join(folder, 'pose-as-mac.mjs'))}`;
  // No Mac has a Node.js there.
  writeFileSync(join(programs, 'node'), '#!/bin/sh\nexit 127\n', { mode: 0o755 });
  installBrowser('Chromium');
  program = watchProgram(run());
  await until(() => expect(program.output()).toContain('Now Application is ready'));
  await session.open(address);
  return program;
}

beforeAll(async () => {
  const { writePackage } = await import(pathToFileURL(join(root, 'scripts/package.mjs')).href);
  writePackage(folder);
  buildInApiPorts(folder, Number(process.env.HKW_API_PORT));
  copyFileSync(join(root, 'testbed/mac-screen/pose-as-mac.mjs'), join(folder, 'pose-as-mac.mjs'));
  // Comes after the last write into the folder and before the program starts; otherwise `find`
  // would list the installed files too.
  writeFileSync(stamp, '');
  // `undefined` keeps the default way to start the test service.
  newcomer = await welcomeNewcomer(undefined, startAtLogin);
});

afterAll(async () => {
  await newcomer?.stop();
  // Needed where the start failed after the process was there: then `newcomer` was never assigned.
  program?.quit();
  screen?.close();
});

it('opens the dashboard without the tools of developers', () => {
  const targets = newcomer.user.page.browser().targets();
  expect(targets.filter((target) => target.url().startsWith('devtools:'))).toEqual([]);
});

it('signs somebody in, brings his certificate and signs, and leaves its own folder alone', async ({
  onTestFailed,
}) => {
  onTestFailed(() => console.log(program.output().slice(-10_000)));
  await setUpKeyStore(newcomer);
  await signIn(newcomer, 'mara', session.open);
  await newcomer.user.openKeyStore();
  await newcomer.user.sees('Mara Lindqvist');
  await signFile(newcomer, 'Mara Lindqvist');
  const notices = await until(async () => {
    const titles = (await screen.look()).notices.map(({ title }) => title);
    expect(titles).toContain('Auto issuance success');
    return titles;
  });
  // What would register the key store isn't among the files.
  expect(notices).not.toContain('HVLToken registration required');
  // `find` looks at folders too, so a file that was added and removed again would still show by
  // its folder's time.
  expect(execFileSync('find', [folder, '-newer', stamp], { encoding: 'utf8' })).toBe('');
});
