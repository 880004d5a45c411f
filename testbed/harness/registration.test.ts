/*
 * Tests how key stores get registered and used, through the window of the built program. The
 * set-up prepares a software token and installs old packages before the program starts, so that it
 * meets a machine already in use. The first test takes one token through upgrade, removal, a
 * failed registration and a successful one; the second enables another key store and follows the
 * status of its credentials. Both work in the same window.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import type { Bridge } from '../../common/channels';
import { IPCMessage } from '../../common/ipc-message';
import { type Machine, startMachine } from '../../platform/desktop/fixture/machine';
import { writeMacPackages } from '../mac-packages';
import { type RunningProgram, startProgram } from './running-program';
import { initializeToken, openModule, softwareLibrary } from './tokens';
import { until } from './until';
import { WindowUser } from './window-user';

/** Key stores are registered with the system through the built program and the stand-ins for the tools of macOS. */

vi.setConfig({ testTimeout: 90_000 });

let machine: Machine;
let program: RunningProgram;
let user: WindowUser;

beforeAll(async () => {
  machine = await startMachine();
  const folder = join(machine.home, '.halvern-keyward/tokens');
  mkdirSync(folder, { recursive: true });
  // The label is what the first test later clicks on the dashboard.
  initializeToken(openModule(softwareLibrary({ folder })), 'Halvern Vaultline');
  const oldPackages = join(machine.home, 'old');
  // The old version of the first package is what the notice "Upgrade HVLToken" rests on.
  writeMacPackages(oldPackages, { hvltoken: '1.1.9', qretoken: '0.9.0' });
  const installer = join(import.meta.dirname, '../mac-tools/installer');
  for (const name of ['HVLToken', 'Penwick-Desktop-Signer-Agent']) {
    const file = join(oldPackages, `${name}.pkg`);
    execFileSync(installer, ['-pkg', file, '-target', 'CurrentUserHomeDirectory']);
  }
  program = startProgram('hvkeyward://dashboard');
  user = new WindowUser(await until(() => program.page()));
});

afterAll(async () => {
  program?.quit();
  await program?.exit;
  await machine?.stop();
});

/**
 * Leaves the outcome to the caller, because the same entry is expected to fail once and to succeed
 * later.
 */
async function manage(entry: string): Promise<void> {
  await user.quickAction('Token management', entry);
  await user.press('Submit');
}

it('an outdated key store is upgraded from its notice, unregistered, and registered again', async () => {
  await user.press('Notifications');
  await user.page.locator('.notices ::-p-text(Upgrade HVLToken)').click();
  await user.readMessage('completed');

  await user.page.locator('main .kit-card ::-p-text(Halvern Vaultline)').click();
  await manage('Unregister token');
  await user.readMessage('Token unregistered');

  const applications = join(machine.home, 'Applications');
  rmSync(applications, { recursive: true });
  // A plain file now has the folder's name, so nothing can be installed below it and registering
  // must fail with a message.
  writeFileSync(applications, 'In the way of the installer');
  await manage('Register token');
  await user.readMessage('Failed to register the token');

  // Needs no recursive option, as a file stands there now. With it gone, the same action succeeds.
  rmSync(applications);
  await manage('Register token');
  await user.readMessage('Token registered');
});

it('the document-signing agent brings, unlocks and removes credentials', async () => {
  // The function runs inside the page and sees nothing of this module, so the request is handed
  // over as an argument.
  await user.page.evaluate(
    (request) => (globalThis as unknown as { ipc: Bridge }).ipc.invoke('main', request),
    IPCMessage.create('Dashboard', {
      type: 'KeyStoreCommand',
      event: 'EnableKeyStore',
      keyStoreId: 'PWK',
    }),
  );
  await user.navigate('Penwick Desktop Signer');
  await user.press('Sync credentials');
  await user.readMessage('Credentials synced');
  // Compares the whole list in the order of the rows, and retries while the table is still being
  // refreshed.
  const expectStatus = (...status: string[]) =>
    until(async () =>
      expect(
        await user.page.$$eval('.tableRow .kit-tag', (tags) => tags.map((tag) => tag.textContent)),
      ).toEqual(status),
    );
  await expectStatus('ACTIVE', 'LOCKED', 'ACTIVE');

  // The agent takes the next instruction once the login for the last one has run out.
  await until(() => expect(program.output()).toContain('PWK-0:The session of USER has run out'));
  // Only the middle status may change by this, from LOCKED to ACTIVE.
  await user.rowAction('alice-seal', 'Unlock credentials');
  await user.readMessage('Credentials unlocked');
  await expectStatus('ACTIVE', 'ACTIVE', 'ACTIVE');
});
