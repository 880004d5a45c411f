/*
 * Runs the modules against libraries simulated from settings files. makeModule() writes the slots
 * as JSON and has ModuleFactory build the module, then load() gives the tokens that the tests
 * check. HKW_PLATFORM decides which system the code believes it runs on, so a test must set it
 * before it makes a module.
 */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, expect, it, vi } from 'vitest';
import { UserType } from '../../../common/enums';
import type { SlotSettings } from '../../../companions/hvswkeystore/settings';
import { CKF } from '../../../platform/cryptoki/constants';
import { keyStore } from '../../../testbed/harness/key-stores';
import { settingsOf } from '../../../testbed/harness/load-from-sources';
import { PIN, SO_PIN } from '../../../testbed/harness/tokens';
import { KeyStore } from '../../core/key-store';
import type { Module } from '../../pkcs11/module';
import { ModuleFactory } from './module-factory';

// Vitest lifts vi.mock() above the imports, so the factory gets the replaced loader. That is also
// why the harness is imported inside the callback.
vi.mock(import('../../../platform/cryptoki/load'), async (original) =>
  (await import('../../../testbed/harness/load-from-sources')).loadFromSources(original),
);
vi.mock(import('../../core/library-paths'), () => ({
  libraryFolder: () => join(homedir(), 'libs'),
  developmentLibraryFolder: () => join(homedir(), 'libs'),
}));
vi.stubEnv('NODE_ENV', 'development');

// The variable outlives a test: without this, win or lin would carry over into the next one.
afterEach(() => {
  vi.stubEnv('HKW_PLATFORM', 'mac');
});

const slot = (description: string, manufacturer = 'Maker'): SlotSettings => ({
  description,
  manufacturer,
  token: { label: description, serial: description, soPin: SO_PIN, pin: PIN },
});

let libraries = 0;

/** Without slots there is no library. */
async function makeModule(id: string, slots?: SlotSettings[], modules: Module[] = []) {
  // A new number for each call keeps the slots of one test away from another. PWK has a fixed path
  // instead, in the folder whose config directory CopyEnvConfFile() reads.
  const library = join(
    homedir(),
    'libs',
    id === 'PWK' ? 'qre-pkcs11/lib/qre-pkcs11.dylib' : `${++libraries}.dylib`,
  );
  mkdirSync(dirname(library), { recursive: true });
  if (slots) writeFileSync(settingsOf(library), JSON.stringify({ slots }));
  const record = KeyStore.create(keyStore(id, library));
  record.library = library;
  // The assertion only quiets the type checker: create() does give undefined for WINOS on lin, and
  // a test below expects it.
  return { record, module: (await ModuleFactory.create(record, modules))! };
}

it('takes one slot for each of the Windows stores, from one library', async () => {
  vi.stubEnv('HKW_PLATFORM', 'win');
  const slots = ['Smart card', 'Trusted Platform Module', 'Windows CryptoAPI'].map((name) => slot(name));
  const windows = await makeModule('WINOS', slots);
  // TPM gets no slots and so no settings of its own. It can load only through the library taken
  // over from the first module.
  const tpm = await makeModule('TPM', undefined, [windows.module]);
  expect(tpm.module.lib).toBe(windows.module.lib);
  for (const { module, record } of [windows, tpm]) {
    const tokens = await module.load(record);
    // Of three slots, the one whose description fits the store is served, and on Windows it is
    // numbered 0 wherever it sits. Windows CryptoAPI is at index 2, yet its token is WINOS-0.
    expect(tokens).toHaveLength(1);
    expect(tokens[0]).toMatchObject({
      id: `${record.id}-0`,
      label: record.id === 'TPM' ? 'Trusted Platform Module' : 'Windows CryptoAPI',
      loginUser: UserType.USER,
      pinQuality: null,
    });
    expect(record).toMatchObject({ slotCount: 1, availableSlots: 1 });
  }
});

it('makes no module for the store of another system', async () => {
  vi.stubEnv('HKW_PLATFORM', 'lin');
  expect((await makeModule('WINOS', [])).module).toBeUndefined();
  await expect(makeModule('MACOS', [])).rejects.toThrow(
    'create():Unable to create module for KeyStoreId MACOS',
  );
});

it('finds the YubiKey beside the readers of others, and closes what was left open on it', async () => {
  const { module, record } = await makeModule('YUBIKEY', [slot('Reader'), slot('Key', 'Yubico AB')]);
  // Started by hand so that a session can be open before load() runs.
  module.initialize();
  const left = module.lib.C_GetSlotList(true)[1]!;
  module.lib.C_OpenSession(left, CKF.SERIAL_SESSION | CKF.RW_SESSION);
  const [token, ...others] = await module.load(record);
  expect(others).toEqual([]);
  // The skipped reader still takes up index 0, so the key is number 1.
  expect(token).toMatchObject({ id: 'YUBIKEY-1', slot: 1, pinQuality: { minimumLength: 4 } });
  // The session opened above is gone, and the one that load() opened is left.
  expect(module.lib.C_GetTokenInfo(left).sessionCount).toBe(1);

  // Every call fails now.
  module.lib.C_Finalize();
  // listHandles() turns the refusal into an empty list. If the error came through, listSlots()
  // would stop before it updates the record, and availableSlots would still be 2.
  expect(await module.load(record)).toEqual([]);
  expect(record.availableSlots).toBe(0);
});

it.each([
  { id: 'ETOKEN', labels: [] },
  { id: 'MACOS', labels: ['Good'] },
])('gives $labels of $id when the first token fails', async ({ id, labels }) => {
  // Blank has no token settings, so preparing it fails. The loop that eTokenModule inherits has no
  // catch, and load() gives up before it reaches Good. OSSWModule catches for each slot and goes
  // on.
  const { module, record } = await makeModule(id, [{ description: 'Blank', manufacturer: '' }, slot('Good')]);
  expect((await module.load(record)).map(({ label }) => label)).toEqual(labels);
  expect(record).toMatchObject({ slotCount: 2, availableSlots: 2 });
});

it('starts the library of the signing agent only with its files in place, and keeps edited ones', async () => {
  const { module, record } = await makeModule('PWK', [slot('Agent')]);
  const source = join(homedir(), 'libs/qre-pkcs11/config/env_config.json');
  const copy = join(homedir(), '.quiremanager/config/env_config.json');
  // Without the source file prepareLibrary() gives false, and load() returns before it initialises
  // the library.
  expect(await module.load(record)).toEqual([]);
  expect([module.isInitialized, existsSync(copy)]).toEqual([false, false]);

  mkdirSync(dirname(source), { recursive: true });
  writeFileSync(source, '{"region":"one"}');
  const [token] = await module.load(record);
  expect(token).toMatchObject({ id: 'PWK-0', pinQuality: undefined, loginUser: UserType.UNKNOWN });
  expect(token!.crypto!.isLoginRequired).toBe(true);
  expect(readFileSync(copy, 'utf8')).toBe('{"region":"one"}');

  writeFileSync(source, '{"region":"two"}');
  // load() prepares the files only while the library isn't initialised. Without this the copy step
  // wouldn't run again, and the check below would prove nothing.
  module.finalize();
  expect(await module.load(record)).toHaveLength(1);
  expect(readFileSync(copy, 'utf8')).toBe('{"region":"one"}');
});
