import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest';
import { type Machine, startMachine } from '../../platform/desktop/fixture/machine';
import { type MacScreen, startMacScreen } from '../mac-screen';
import { type RunningWorld, startWorld } from '../world';
import { type RunningProgram, startProgram } from './running-program';

/** The built program on a machine that it takes for a Mac: menu bar, notices, dock, and what the system opens. */

let machine: Machine;
let world: RunningWorld;
let screen: MacScreen;
let program: RunningProgram;
const eventually = <T>(check: () => T | Promise<T>) => vi.waitFor(check, { timeout: 50_000, interval: 50 });

beforeAll(async () => {
  machine = await startMachine();
  world = await startWorld({ folder: join(machine.home, 'world') });
  screen = await startMacScreen(join(machine.home, 'programs'));
  const application = join(machine.home, '.halvern-keyward');
  mkdirSync(application);
  const signIn = [{ hostUrl: world.address, accountId: world.state.authConfigs[0]!.extAcctId }];
  writeFileSync(join(application, 'extra-conf.json'), JSON.stringify({ signIn }));
  process.env['NODE_OPTIONS'] = `--import=${join(import.meta.dirname, '../mac-screen/pose-as-mac.mjs')}`;
  program = startProgram();
});

afterAll(async () => {
  program?.quit();
  await program?.exit;
  screen?.close();
  await world?.stop();
  await machine?.stop();
});

beforeEach(({ onTestFailed }) => {
  onTestFailed(() => console.log(program.output().slice(-8_000)));
});

it('offers to sign in with a notice, whose button opens the browser', async () => {
  const title = 'Sign in required';
  await eventually(async () => expect((await screen.look()).notices).toMatchObject([{ title }]));
  await screen.does('answerNotice', { title, part: 'button' });
  await eventually(() => expect(machine.openedLinks()).toEqual([expect.stringContaining(world.address)]));
});

/** The system starts the program's bundle for it. */
async function open(bundle: string, address: string): Promise<void> {
  const folder = join(machine.home, 'Library/Application Support/halvern-keyward');
  const opener = spawn(join(folder, bundle, 'Contents/MacOS/opener'), { stdio: 'ignore' });
  const hasEnded = once(opener, 'exit');
  await eventually(() => screen.does('open', [address]));
  expect(await hasEnded).toEqual([0, null]);
}

it('opens the dashboard for an address, and shows it in the dock', async () => {
  expect((await screen.look()).dock.isVisible).toBe(false);
  await open('hvkeyward.app', 'hvkeyward://dashboard');
  await eventually(() => program.page());
  await eventually(async () => expect((await screen.look()).dock.isVisible).toBe(true));
});

it.each(['https://example.org/news?a=1&b=2', 'file:///tmp/manual.html'])(
  'leaves %s to the user’s own browser while its windows are open',
  async (link) => {
    spawn(join(import.meta.dirname, '../mac-tools/open'), [link], { stdio: 'ignore' });
    await eventually(() => expect(machine.openedLinks()).toContain(link));
  },
);

it('takes a file, and only of its own kind', async () => {
  await open('halvern-keyward-smpb.app', 'file:///some%20folder/$(id).txt');
  await eventually(() =>
    expect(program.output()).toContain('Unsupported file type, ignoring /some folder/$(id).txt'),
  );
});

it('says in a box of the system that no browser can show its windows', async () => {
  await (await program.page()).close();
  await eventually(async () => expect((await screen.look()).dock.isVisible).toBe(false));
  rmSync(join(machine.home, 'Applications/Browser.app'), { recursive: true });
  await screen.choose('Dashboard');
  await eventually(async () =>
    expect(await screen.readBox()).toMatchObject({ title: 'Halvern Keyward - No Window Can Open' }),
  );
  await screen.does('closeBox').catch(() => undefined);
});

it('ends with "Exit" in the menu, and so does what it has started', async () => {
  await screen.choose('Exit');
  expect(await program.exit).toBe(1);
  await eventually(() => expect(screen.isInUse).toBe(false));
});
