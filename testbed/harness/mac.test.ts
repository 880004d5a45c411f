/*
 * Runs one program through its life on a pretended Mac, from the first sign-in to a machine
 * without a browser. The tests build on each other and need their order: the first leaves the
 * dashboard open for the second to close, "Exit" ends the program, and the links after it start it
 * again. What the program does is read from outside, through the screen, the links that were
 * opened, its output and the test service's state.
 */
import { spawn } from 'node:child_process';
import { existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest';
import { type Machine, startMachine } from '../../platform/desktop/fixture/machine';
import { type MacScreen, startMacScreen } from '../mac-screen';
import { type MacSession, startMacSession } from '../mac-session';
import { type RunningWorld, startWorld } from '../world';
import { signInThroughBrowser } from './browser-sign-in';
import { type RunningProgram, startProgram } from './running-program';
import { WindowUser } from './window-user';

/** The built program on a machine that it takes for a Mac: menu bar, notices, dock, and what the system opens. */

let machine: Machine;
let world: RunningWorld;
let screen: MacScreen;
let session: MacSession;
let program: RunningProgram;
/** The program's own folder. */
let home: string;
/**
 * Hands back what the check returned, so it can also wait for a page and give it to the caller.
 */
const eventually = <T>(check: () => T | Promise<T>) => vi.waitFor(check, { timeout: 50_000, interval: 50 });

// The variables and the sign-in entry must be in place before `startProgram`. The first test gives
// no address itself and just waits for the notice.
beforeAll(async () => {
  machine = await startMachine();
  world = await startWorld({ folder: join(machine.home, 'world') });
  screen = await startMacScreen(join(machine.home, 'programs'));
  session = startMacSession(join(machine.home, 'programs'));
  process.env.HVTLSCLIENT_PORT = String(world.tlsPort);
  process.env.NODE_EXTRA_CA_CERTS = world.caFile;
  home = join(machine.home, '.halvern-keyward');
  mkdirSync(home);
  const signIn = [{ hostUrl: world.address, accountId: world.state.authConfigs[0]!.extAcctId }];
  writeFileSync(join(home, 'extra-conf.json'), JSON.stringify({ signIn }));
  process.env['NODE_OPTIONS'] = `--import=${join(import.meta.dirname, '../mac-screen/pose-as-mac.mjs')}`;
  program = startProgram();
});

// The machine goes last, because the world's folder and the program's own lie in its home.
afterAll(async () => {
  program?.quit();
  await program?.exit;
  await session?.stop();
  screen?.close();
  await world?.stop();
  await machine?.stop();
});

beforeEach(({ onTestFailed }) => {
  onTestFailed(() => console.log(program.output().slice(-8_000)));
});

it('offers to sign in with a notice, and gets the answer from the browser', async () => {
  const title = 'Sign in required';
  // An array must match in length too, so a second notice would fail this.
  await eventually(async () => expect((await screen.look()).notices).toMatchObject([{ title }]));
  await screen.does('answerNotice', { title, part: 'button' });
  await eventually(() => expect(machine.openedLinks()).toEqual([expect.stringContaining(world.address)]));
  const [address] = machine.openedLinks();
  await session.open(await signInThroughBrowser(address!, 'mara'));
  await new WindowUser(await eventually(() => program.page())).readMessage('Sign in success');
  expect(world.state.devices).toHaveLength(1);
});

/** The dock tells of it too. */
async function closeDashboard(): Promise<void> {
  const page = await eventually(() => program.page());
  // Seeing the icon first makes its absence below a change, and not merely a dock that hadn't
  // shown it yet.
  await eventually(async () => expect((await screen.look()).dock.isVisible).toBe(true));
  await page.close();
  await eventually(async () => expect((await screen.look()).dock.isVisible).toBe(false));
}

it('opens the dashboard when its application is started', async () => {
  await closeDashboard();
  await session.open(join(machine.home, 'Applications/Halvern Keyward.app'));
  await eventually(() => program.page());
});

it.each(['https://example.org/news?a=1&b=2', 'file:///tmp/manual.html'])(
  'leaves %s to the user’s own browser while its windows are open',
  async (link) => {
    // The dashboard is still open from the test before. The `&` in the first link would cut it
    // short if a shell got it unquoted.
    spawn(join(import.meta.dirname, '../mac-tools/open'), [link], { stdio: 'ignore' });
    await eventually(() => expect(machine.openedLinks()).toContain(link));
  },
);

it('takes a file, and only of its own kind', async () => {
  // Space, apostrophe and `$(id)` would each come out changed if the path went through a shell
  // without quotes.
  const file = join(machine.home, "some folder/it's $(id).smpb");
  await session.open(file);
  await eventually(() => expect(program.output()).toContain(`${file}`));
  await expect(session.open(join(machine.home, 'notes.txt'))).rejects.toThrow('No application');
});

it('ends with "Exit" in the menu, and so does what it has started', async () => {
  await screen.choose('Exit');
  // Leaving by the menu gives exit code 1, not 0.
  expect(await program.exit).toBe(1);
  await eventually(() => expect(screen.isInUse).toBe(false));
});

it('is started by a link where it doesn’t run or is just ending, and gets the next one too', async () => {
  // In the first round nothing runs after "Exit", in the second the program runs without a window,
  // and in the third it has just been told to end.
  for (const isEnding of [false, false, true]) {
    if (isEnding) {
      await screen.choose('Exit');
      // Waits for the socket to go, not for the process, so the link may arrive while the old one
      // is still ending.
      await eventually(() => expect(existsSync(join(home, 'instance.sock'))).toBe(false));
    }
    await session.open('hvkeyward://dashboard');
    await closeDashboard();
  }
});

it('says in a box of the system that no browser can show its windows', async () => {
  // Nothing puts the browser back, so this test has to stay the last.
  rmSync(join(machine.home, 'Applications/Browser.app'), { recursive: true });
  await screen.choose('Dashboard');
  await eventually(async () =>
    expect(await screen.readBox()).toMatchObject({ title: 'Halvern Keyward - No Window Can Open' }),
  );
  await screen.does('closeBox').catch(() => undefined);
});
