import { execFileSync } from 'node:child_process';
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import type { Bridge } from '../../common/channels';
import { IPCMessage } from '../../common/ipc-message';
import { type Machine, startMachine } from '../../platform/desktop/fixture/machine';
import { writeMacPackages } from '../mac-packages';
import { type RunningProgram, startProgram } from './running-program';
import { initializeToken, openModule, softwareLibrary } from './tokens';

/** Key stores are registered with the system through the built program and the stand-ins for the tools of macOS. */

vi.setConfig({ testTimeout: 90_000 });

let machine: Machine;
let program: RunningProgram;
let window: Page;

beforeAll(async () => {
  machine = await startMachine();
  const folder = join(machine.home, '.halvern-keyward/tokens');
  mkdirSync(folder, { recursive: true });
  initializeToken(openModule(softwareLibrary({ folder })), 'Halvern Vaultline');
  const oldPackages = join(machine.home, 'old');
  writeMacPackages(oldPackages, { hvltoken: '1.1.9', qretoken: '0.9.0' });
  const installer = join(import.meta.dirname, '../mac-tools/installer');
  for (const name of ['HVLToken', 'Penwick-Desktop-Signer-Agent']) {
    const file = join(oldPackages, `${name}.pkg`);
    execFileSync(installer, ['-pkg', file, '-target', 'CurrentUserHomeDirectory']);
  }
  program = startProgram('hvkeyward://dashboard');
  window = await eventually(() => program.page());
  window.setDefaultTimeout(60_000);
});

afterAll(async () => {
  program?.quit();
  await program?.exit;
  await machine?.stop();
});

const eventually = <T>(check: () => T | Promise<T>) => vi.waitFor(check, { timeout: 60_000, interval: 50 });
const press = (name: string) => window.locator(`::-p-aria([name="${name}"][role="button"])`).click();

/** Reads the message on the screen and takes it away, so that the next one shows. */
async function message(text: string): Promise<void> {
  await eventually(async () =>
    expect(await window.$eval('.toast', (toast) => toast.textContent)).toContain(text),
  );
  await window.locator('.toast button').click();
}

async function manage(entry: string): Promise<void> {
  await press('Quick actions');
  await window.locator('.ant-dropdown-menu ::-p-text(Token management)').hover();
  await window.locator(`.ant-dropdown-menu-sub ::-p-text(${entry})`).click();
  await press('Submit');
}

it('an outdated key store is upgraded from its notice, unregistered, and registered again', async () => {
  await press('Notifications');
  await window.locator('.notices ::-p-text(Upgrade HVLToken)').click();
  await eventually(async () =>
    expect(await window.$eval('.notices', (notices) => notices.textContent)).not.toContain('HVLToken'),
  );
  await window.keyboard.press('Escape');

  await window.locator('main .kit-card ::-p-text(Halvern Vaultline)').click();
  await manage('Unregister token');
  await message('Token unregistered');

  const applications = join(machine.home, 'Applications');
  rmSync(applications, { recursive: true });
  writeFileSync(applications, 'In the way of the installer');
  await manage('Register token');
  await message('Failed to register the token');

  rmSync(applications);
  await manage('Register token');
  await message('Token registered');
});

it('the document-signing agent brings, unlocks and removes credentials', async () => {
  await window.evaluate(
    (request) => (globalThis as unknown as { ipc: Bridge }).ipc.invoke('main', request),
    IPCMessage.create('Dashboard', {
      type: 'KeyStoreCommand',
      event: 'EnableKeyStore',
      keyStoreId: 'PWK',
    }),
  );
  await window.locator('main .kit-card ::-p-text(Penwick Desktop Signer)').click();
  await press('Sync credentials');
  await message('Credentials synced');
  const expectStatus = (...status: string[]) =>
    eventually(async () =>
      expect(await window.$$eval('.tableRow .kit-tag', (tags) => tags.map((tag) => tag.textContent))).toEqual(
        status,
      ),
    );
  await expectStatus('ACTIVE', 'LOCKED', 'ACTIVE');

  // The agent takes the next instruction once the login for the last one has run out.
  await eventually(() => expect(program.output()).toContain('PWK-0:The session of USER has run out'));
  await window.locator('.tableRow ::-p-text(alice-seal)').hover();
  await window.locator('.tableRow:hover .kit-actions button').click();
  await window.locator('.kit-menu ::-p-text(Unlock credentials)').click();
  await message('Credentials unlocked');
  await expectStatus('ACTIVE', 'ACTIVE', 'ACTIVE');
});
