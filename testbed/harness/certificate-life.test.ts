/*
 * Takes one person through the life of a certificate in a single long test, from setting up the
 * key store to signing out. Each stage builds on what the one before left in the program and in
 * the web service, so the steps cannot be reordered or run alone. The person's actions go through
 * `user`, while the test reads and changes the service's records directly in `world.state`.
 */
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { setCertificateStatus } from '../world/control';
import {
  ADMIN_PIN,
  type Newcomer,
  setUpKeyStore,
  signFile,
  signIn,
  submitRequest,
  USER_PIN,
  welcomeNewcomer,
} from './newcomer';
import { until } from './until';

vi.setConfig({ testTimeout: 180_000 });

let newcomer: Newcomer;
beforeAll(async () => {
  newcomer = await welcomeNewcomer();
});
afterAll(() => newcomer?.stop());

const OWNER = 'Mara Lindqvist';

it('a certificate comes with the sign-in, signs, is renewed and revoked, and stays in the backup', async ({
  onTestFailed,
}) => {
  const { user, world, machine, program } = newcomer;
  onTestFailed(() => console.log(program.output().slice(-10_000)));
  const issued = () => world.state.certificates.map(({ record }) => record);

  await setUpKeyStore(newcomer);
  await signIn(newcomer, 'mara');
  await user.openKeyStore();
  await user.sees(OWNER);

  await signFile(newcomer, OWNER);

  // From now on a certificate can be renewed on its first day. The program's own check would do so, and its first run
  // comes at any moment of the first hour.
  const { policy } = world.state.profiles.find(({ name }) => name === 'Sign-in')!;
  // This changes the service's own record in place, so the program has to sync its profiles before
  // the renewal.
  Object.assign(policy, { renewalWindowDays: 400, autoEnroll: false });
  await user.navigate('Certificate profiles');
  await user.press('Sync profiles');
  await user.readMessage('synced');
  await user.rowAction('Sign-in', 'View issued certificates');
  await user.rowAction(OWNER, 'Renew');
  await submitRequest(program, 'Certificate renewed');
  // One came with the sign-in and one with the renewal: the service keeps the replaced record.
  expect(issued()).toHaveLength(2);

  // The table shows the replaced certificate first.
  setCertificateStatus(world, issued()[0]!.id, 'REVOKED');
  await user.openKeyStore();
  await user.rowAction(OWNER, 'Certificate status');
  await user.sees('Revoked');
  await user.press('Cancel');

  await user.quickAction('Token management', 'Backup token');
  await user.type({
    'Token administrator password *': ADMIN_PIN,
    'PIN for user *': USER_PIN,
    'Password for backup file *': 'backup-1234',
  });
  await user.press('Backup');
  // The file may appear some time after the press, so the check repeats until the folder holds
  // exactly one entry.
  await until(() =>
    expect(readdirSync(join(machine.home, 'Downloads'))).toEqual([expect.stringMatching(/\.bkup$/)]),
  );

  await user.navigate('Certificate profiles');
  await user.rowAction('Email encryption', 'Enroll');
  // Nothing is submitted here: the window stays open so that the sign-out can be seen to close it.
  const request = await until(() => program.page('enroll'));
  await user.openMenu('Menu', 'Sign out');
  await user.press('Sign out');
  await user.readMessage('Logged out');
  await until(() => expect(request.isClosed()).toBe(true));
  await user.openMenu('Menu', 'Sign in');
});
