import { execFileSync } from 'node:child_process';
import { createVerify, X509Certificate } from 'node:crypto';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect } from 'vitest';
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
  /** Ends the program and starts it again. */
  restart(meanwhile: () => void): Promise<void>;
  stop(): Promise<void>;
}

/** Starts the test service where the program finds it. */
async function enterWorld({ home }: Machine): Promise<RunningWorld> {
  const world = await startWorld({ folder: join(home, 'world') });
  process.env.HVTLSCLIENT_PORT = String(world.tlsPort);
  process.env.NODE_EXTRA_CA_CERTS = world.caFile;
  return world;
}

type Open = (address: string) => RunningProgram | Promise<RunningProgram>;

export async function welcomeNewcomer(enter = enterWorld, open: Open = startProgram): Promise<Newcomer> {
  const endings: (() => unknown)[] = [];
  const stop = async () => {
    for (const end of endings.splice(0).reverse()) await end();
  };
  try {
    const machine = await startMachine();
    endings.push(() => machine.stop());
    const world = await enter(machine);
    endings.push(() => world.stop());
    process.env.HKW_OVERRIDE_CUSTOM_PP_SIGNER_ROOT = world.caFile;
    const start = async () => {
      const program = await open('hvkeyward://dashboard');
      const end = () => {
        program.quit();
        return program.exit;
      };
      endings.push(end);
      return { program, end, user: new WindowUser(await until(() => program.page())) };
    };
    let { end, ...running } = await start();
    const newcomer: Newcomer = {
      ...{ machine, world, stop, ...running },
      async restart(meanwhile) {
        await end();
        meanwhile();
        ({ end, ...running } = await start());
        Object.assign(newcomer, running);
      },
    };
    return newcomer;
  } catch (error) {
    await stop();
    throw error;
  }
}

/** Gives the software key store its PINs, logs in and opens its page. */
export async function setUpKeyStore(newcomer: Newcomer): Promise<void> {
  const { user } = newcomer;
  await user.openKeyStore();
  await user.quickAction('Initialize token');
  await user.type({ 'New token administrator password *': ADMIN_PIN, 'New PIN for user *': USER_PIN });
  await user.press('Initialize');
  await user.readMessage('Token initialized');
  await logIn(newcomer);
}

/** Logs in to the software key store on its page. */
export async function logIn({ user, program }: Newcomer): Promise<void> {
  await user.sees('Locked');
  await user.quickAction('Login token');
  const pinPad = new WindowUser(await until(() => program.page('pinpad')));
  await pinPad.page.locator('input').fill(USER_PIN);
  await pinPad.press('Submit');
  await user.readMessage('Logged into token');
  await user.sees('Unlocked');
}

/** Signs a file with the certificate of this name, on the key store's page. */
export async function signFile({ user, machine, world }: Newcomer, owner: string): Promise<void> {
  const file = join(machine.home, 'contract.txt');
  writeFileSync(file, 'I promise.\n');
  await user.rowAction(owner, 'Generate signature');
  await user.chooseFile(file);
  await user.choose('Signature algorithm', 'sha256WithRsaEncryption');
  await user.press('Generate signature');
  await user.readMessage('Signature generated');
  const signature = await user.page.$eval('.hkw-modal textarea', (field) => field.value);
  await user.press('Close');
  const { publicKey } = new X509Certificate(world.state.certificates[0]!.record.cert);
  expect(createVerify('sha256').update('I promise.\n').verify(publicKey, signature, 'base64')).toBe(true);
}

/** Sends the form of the window that enrolls or renews a certificate as it is, and waits for the result. */
export async function submitRequest(program: RunningProgram, result: string): Promise<void> {
  const form = new WindowUser(await until(() => program.page('enroll')));
  await form.press('Submit');
  await form.sees(result);
  await form.press('Close');
}

/** As the browser does with an address that isn't its own. */
const handToSystem = (address: string) => void execFileSync('gio', ['open', address]);

/** Signs in at the test service, where the program sends the system's browser. */
export async function signIn(
  { user, world, machine }: Newcomer,
  userName: string,
  handOver: (address: string) => unknown = handToSystem,
): Promise<void> {
  await user.openMenu('Menu', 'Sign in');
  await user.type({ 'Sign in host URL *': world.address, 'Account ID *': 'example' });
  await user.press('Submit');
  await user.readMessage('Opening default browser');
  const address = await until(() => {
    const [link] = machine.openedLinks();
    if (!link) throw new Error('The program has opened no browser');
    return link;
  });
  const answer = await signInThroughBrowser(address.replace(world.address, world.localAddress), userName);
  await handOver(answer);
  await user.readMessage('Sign in success');
}
