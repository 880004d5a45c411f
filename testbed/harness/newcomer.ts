import { execFileSync } from 'node:child_process';
import { join } from 'node:path';
import { type Machine, startMachine } from '../../platform/desktop/fixture/machine';
import { type RunningWorld, startWorld } from '../world';
import { signInThroughBrowser } from './browser-sign-in';
import { type RunningProgram, startProgram } from './running-program';
import { until } from './until';
import { WindowUser } from './window-user';

export const USER_PIN = 'user-1234';
export const ADMIN_PIN = 'admin-1234';

/** Somebody who has just started the built program on a new machine, with the test service beside it. */
export interface Newcomer {
  machine: Machine;
  world: RunningWorld;
  program: RunningProgram;
  /** In front of the dashboard. */
  user: WindowUser;
  stop(): Promise<void>;
}

export async function welcomeNewcomer(): Promise<Newcomer> {
  const endings: (() => unknown)[] = [];
  const stop = async () => {
    for (const end of endings.splice(0).reverse()) await end();
  };
  try {
    const machine = await startMachine();
    endings.push(() => machine.stop());
    const world = await startWorld({ folder: join(machine.home, 'world') });
    endings.push(() => world.stop());
    Object.assign(process.env, {
      HVTLSCLIENT_PORT: String(world.tlsPort),
      HKW_OVERRIDE_CUSTOM_PP_SIGNER_ROOT: world.caFile,
      NODE_EXTRA_CA_CERTS: world.caFile,
    });
    const program = startProgram('hvkeyward://dashboard');
    endings.push(() => {
      program.quit();
      return program.exit;
    });
    return { machine, world, program, user: new WindowUser(await until(() => program.page())), stop };
  } catch (error) {
    await stop();
    throw error;
  }
}

/** Gives the software key store its PINs, logs in and opens its page. */
export async function setUpKeyStore({ user, program }: Newcomer): Promise<void> {
  await user.openKeyStore();
  await user.quickAction('Initialize token');
  await user.type({ 'New token administrator password *': ADMIN_PIN, 'New PIN for user *': USER_PIN });
  await user.press('Initialize');
  await user.readMessage('Token initialized');
  await user.sees('Locked');
  await user.quickAction('Login token');
  const pinPad = new WindowUser(await until(() => program.page('pinpad')));
  await pinPad.page.locator('input').fill(USER_PIN);
  await pinPad.press('Submit');
  await user.readMessage('Logged into token');
  await user.sees('Unlocked');
}

/** Sends the form of the window that enrolls or renews a certificate as it is, and waits for the result. */
export async function submitRequest(program: RunningProgram, result: string): Promise<void> {
  const form = new WindowUser(await until(() => program.page('enroll')));
  await form.press('Submit');
  await form.sees(result);
  await form.press('Close');
}

/** Signs in at the test service, where the program sends the system's browser. */
export async function signIn({ user, world, machine }: Newcomer, userName: string): Promise<void> {
  await user.openMenu('Menu', 'Sign in');
  await user.type({ 'Sign in host URL *': world.address, 'Account ID *': 'example' });
  await user.press('Submit');
  await user.readMessage('Opening default browser');
  const address = await until(() => {
    const [link] = machine.openedLinks();
    if (!link) throw new Error('The program has opened no browser');
    return link;
  });
  // The browser hands the answer to the system.
  execFileSync('gio', ['open', await signInThroughBrowser(address, userName)]);
  await user.readMessage('Sign in success');
}
