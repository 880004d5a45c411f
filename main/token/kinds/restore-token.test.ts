/*
 * Tests backup and restore of the software key store's token through TokenManager, with companions
 * that are built first. Each test begins with a newly initialised token on 1 March 2025. The
 * helpers back it up, restore it and sign with its certified keys, so the list of key ids shows
 * which token is in use. After each test the folder for temporary files must be empty, and neither
 * the log nor the started commands may contain a PIN or the password. The tests of a killed
 * program call the file steps directly and stop between them.
 */
import type { spawn as nodeSpawn } from 'node:child_process';
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join, relative } from 'node:path';
import { Uint8ArrayReader, ZipReader } from '@zip.js/zip.js';
import { afterEach, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest';
import { KeyTypeStr, UserType } from '../../../common/enums';
import { TokenFolder } from '../../../companions/hvswkeystore/token-folder';
import { buildCompanions } from '../../../testbed/harness/companions';
import { withHeldFiles } from '../../../testbed/harness/held-files';
import { configure, keyStore } from '../../../testbed/harness/key-stores';
import { PIN, SO_PIN, typePins } from '../../../testbed/harness/tokens';
import { BKUP_DIR, TEMP_DIR, TOKEN_DIR } from '../../core/context-utils';
import { Misc } from '../../core/misc';
import { type CmdResponse, shellExec } from '../../core/shell-exec';
import { watchLog } from '../log.fixture';
import { makeCertified } from '../ops/certificates.fixture';
import { tokenHooks } from '../token-hooks';
import { TokenManager } from '../token-manager';
import { HVLToken } from './hvl-token';
import { runUtility } from './key-store-utility';
import { PINQuality } from './pin-quality';
import { keepReplacement, OUTPUT, placeToken, saveTokens, undoReplacement } from './token-files';

vi.mock(import('../../../platform/cryptoki/load'), async (original) =>
  (await import('../../../testbed/harness/load-from-sources')).loadFromSources(original),
);
// Both modules of the file system are wrapped, since code may reach a file through either.
vi.mock(import('node:fs'), async (original) =>
  (await import('../../../testbed/harness/held-files')).holdable(original),
);
vi.mock(import('node:fs/promises'), async (original) =>
  (await import('../../../testbed/harness/held-files')).holdable(original),
);
vi.mock(import('../../core/library-paths'), () => import('../../../testbed/harness/library-folder'));
vi.stubEnv('NODE_ENV', 'development');
vi.stubEnv('HKW_PLATFORM', 'mac');

const PASSWORD = 'for the backup';
/**
 * The day comes from the clock that is set before each test.
 */
const NAME = 'HVL-20250301';
const lines = watchLog();
/** What other users of the computer see in the list of processes. */
const started: unknown[] = [];

let manager: TokenManager;

beforeAll(buildCompanions);
beforeEach(async () => {
  // Months count from 0, so this is 1 March, half past midnight local time. East of Greenwich it
  // is still 28 February in UTC, so the name of the backup has to come from the local day. Timers
  // stay real, because the utility runs in real time.
  vi.useFakeTimers({ toFake: ['Date'], now: new Date(2025, 2, 1, 0, 30) });
  configure(keyStore('HVSWKS', '', { type: 'SWToken', removable: false }));
  await startProgram();
  await manager.initToken('HVSWKS-1', SO_PIN, PIN, HVLToken.LABEL);
  // Fetched before the spy takes its place, so that the wrapper can start the real program. The
  // token was initialised earlier, so those commands aren't recorded.
  const spawn: typeof nodeSpawn = Reflect.get(shellExec, 'spawn');
  vi.spyOn(shellExec as unknown as { spawn: typeof nodeSpawn }, 'spawn').mockImplementation((...how) => {
    started.push(how);
    return spawn(...how);
  });
});
afterEach(() => {
  vi.restoreAllMocks();
  vi.useRealTimers();
  // Without force, so each test has to leave this folder in place; the one for archives exists
  // just where a test made it.
  rmSync(TOKEN_DIR, { recursive: true });
  rmSync(BKUP_DIR, { recursive: true, force: true });
  expect(existsSync(TEMP_DIR) ? readdirSync(TEMP_DIR) : []).toEqual([]);
  expect(lines.join('\n') + JSON.stringify(started)).not.toMatch(
    new RegExp([PIN, SO_PIN, PASSWORD].join('|')),
  );
});

async function startProgram(): Promise<void> {
  // There is no manager before the first test. Later the old one has to stop before another opens
  // the same tokens.
  await manager?.stop();
  manager = new TokenManager();
  // Set anew at each start, or the hook would still lead to the manager that was stopped.
  tokenHooks.reloadKeyStoreOf = (token) => manager.reloadKeyStoreOf(token);
  await manager.start();
}

/**
 * Asked for at each use, because a restore puts another object in the token's place.
 */
const token = () => manager.getHVLToken()!;
const backUp = () => manager.backupToken(token().id, SO_PIN, PIN, PASSWORD);
const restore = (base64: string, { pswd = PASSWORD, soPin = SO_PIN, pin = PIN, archive = false } = {}) =>
  manager.restoreToken(token().id, { base64, sopin: soPin, pin, pswd, archive });

/** Gives the CKA_IDs of the keys that sign. */
async function signWithAll(pin = PIN): Promise<string[]> {
  typePins(pin);
  const signers: string[] = [];
  // Goes by certificates, so a key without one isn't counted. That is why the tests make their
  // keys with makeCertified.
  for (const { id, ckaId } of (await token().loadCertificates()).values()) {
    const { success } = await token().sign({
      certId: id,
      sigAlgo: 'ecdsaWithSHA256',
      format: 'ECDSA',
      datab64: 'AAAA',
    });
    // A key that fails to sign is left out and raises no error, so comparing the list also shows
    // which keys were lost.
    if (success) signers.push(ckaId);
  }
  return signers;
}

const folderOf = (label: string) =>
  TokenFolder.list(TOKEN_DIR).find(({ header }) => header.label === label)!.path;

/** The utility answers these calls as told, all others as ever. */
function spoil(option: string, answer: (run: () => Promise<CmdResponse>) => Promise<CmdResponse>): void {
  // Bound before the spy is installed; otherwise run would end up in the replacement again.
  const runCmd = shellExec.runCmd.bind(shellExec);
  vi.spyOn(shellExec, 'runCmd').mockImplementation(async (cmd, options) => {
    const run = () => runCmd(cmd, options);
    // For a command given as an array the option must equal a whole argument, while in a string it
    // may be any part.
    return cmd.includes(option) ? answer(run) : run();
  });
}

it('brings a token with its keys and PINs to another computer', async () => {
  for (const keyId of ['0a', '0b']) await makeCertified(token(), KeyTypeStr.ECDSA, '256', keyId);
  const { serialNumber } = token().tokenInfo;
  const backup = await backUp();
  expect(backup).toEqual({ success: true, error: '', filename: `${NAME}.bkup`, base64: expect.any(String) });

  // An empty folder and a new start make the other computer: it offers an uninitialised token,
  // which the restore then replaces.
  rmSync(TOKEN_DIR, { recursive: true });
  await startProgram();
  const offered = token();
  expect(offered.status).toBe('UNINITIALIZED');
  const restored = await restore(backup.base64);
  expect(restored).toEqual({ success: true, error: '', tokenId: token().id });
  expect(token()).not.toBe(offered);
  expect(token().tokenInfo.serialNumber).toBe(serialNumber);
  expect(await signWithAll()).toEqual(['0a', '0b']);
  // No archive was asked for, so not even its folder may appear.
  expect(existsSync(BKUP_DIR)).toBe(false);
});

it('is backed up and restored while a virus scanner on Windows holds each file for a moment', async () => {
  await makeCertified(token(), KeyTypeStr.ECDSA, '256', '0a');
  await withHeldFiles(async () => {
    const backup = await backUp();
    expect(backup).toMatchObject({ success: true, error: '' });
    expect(await restore(backup.base64)).toMatchObject({ success: true, error: '' });
  });
  expect(await signWithAll()).toEqual(['0a']);
});

it('keeps the replaced keys in an archive when asked, and takes the token back to the backup', async () => {
  await makeCertified(token(), KeyTypeStr.ECDSA, '256', '0a');
  const { base64 } = await backUp();
  // Made after the backup, so it must be missing once the token is restored.
  await makeCertified(token(), KeyTypeStr.ECDSA, '256', '0b');
  // Listed while both keys are there and before the status file is written, which is why that file
  // is added to the expected names below.
  const files = readdirSync(TOKEN_DIR, { recursive: true, withFileTypes: true }).filter((each) =>
    each.isFile(),
  );
  const status = join(TOKEN_DIR, 'HVL-Halvern-Vaultline.txt');
  writeFileSync(status, 'Date: 2025-02-28');
  expect(await restore(base64, { archive: true })).toMatchObject({ success: true });
  // The restore sets new PINs, so the demand to change them has to go as well.
  expect(existsSync(status)).toBe(false);
  expect(await signWithAll()).toEqual(['0a']);
  expect(await restore(base64, { archive: true })).toMatchObject({ success: true });
  expect(readdirSync(BKUP_DIR).sort()).toEqual([`${NAME}-1.zip`, `${NAME}.zip`]);
  // The numbered archive is the older one: it contains the status file, which was already gone at
  // the second restore.
  const archive = new ZipReader(new Uint8ArrayReader(readFileSync(join(BKUP_DIR, `${NAME}-1.zip`))));
  const names = (await archive.getEntries()).map(({ filename }) => filename);
  const paths = files.map(({ parentPath, name }) => relative(TOKEN_DIR, join(parentPath, name)));
  expect(names.sort()).toEqual([...paths, 'HVL-Halvern-Vaultline.txt'].sort());
});

describe('The PINs of a restored token', () => {
  const NEW_PINS = { soPin: 'new-officer', pin: 'new-user' };

  it('are those that were typed', async () => {
    await makeCertified(token(), KeyTypeStr.ECDSA, '256', '0a');
    const { base64 } = await backUp();
    expect(await restore(base64, NEW_PINS)).toMatchObject({ success: true });
    // The backup was made under this PIN, yet it no longer opens the token.
    expect(await manager.verifyPIN(token().id, PIN)).toMatchObject({ success: false });
    expect(await manager.login(token().id, UserType.SO, NEW_PINS.soPin)).toMatchObject({ success: true });
    await manager.logout(token().id, UserType.SO);
    expect(await signWithAll(NEW_PINS.pin)).toEqual(['0a']);
  });

  it('keep the rules of the token, which are told otherwise', async () => {
    // Format 5 is 1 for digits plus 4 for capitals, and option 2 demands each of these kinds.
    // 'new-officer' has neither and is refused; 'User-1' has both and, with 6 characters, just
    // reaches the minimum.
    const rules = Object.assign(new PINQuality(), {
      minimumLength: 6,
      maximumLength: 64,
      format: 5,
      option: 2,
    });
    await token().setPINQuality(rules);
    const { base64 } = await backUp();
    expect(await restore(base64, NEW_PINS)).toMatchObject({
      error:
        'The specified PIN is invalid. Length: 6 to 64 characters. At least one character of each kind: 0-9 A-Z.',
    });
    expect(await restore(base64, { soPin: 'Officer-1', pin: 'User-1' })).toMatchObject({ success: true });
  });

  it('are its own after a backup of an earlier version, which asks for them, also on a new computer', async () => {
    const sample = readFileSync(join(import.meta.dirname, 'sample.bkup'), 'base64');
    rmSync(TOKEN_DIR, { recursive: true });
    await startProgram();
    // The sample was made under the usual PINs of the tests. Other ones are refused here, and the
    // same file is accepted with the right ones right after.
    expect(await restore(sample, NEW_PINS)).toEqual({
      success: false,
      error: 'This backup was made by an earlier version. Enter the PINs that the token had at that time.',
      tokenId: '',
    });
    expect(await restore(sample)).toMatchObject({ success: true });
    expect(await signWithAll()).toEqual(['0a']);
  });
});

it('says why there is no backup', async () => {
  const error = (who: string) => ({ success: false, error: `Current PIN validation failed for ${who}` });
  const { id } = token();
  expect(await manager.backupToken(id, 'wrong-pin', PIN, PASSWORD)).toMatchObject(error('administrator'));
  expect(await manager.backupToken(id, SO_PIN, 'wrong-pin', PASSWORD)).toMatchObject(error('user'));
  const stderr = 'ENOSPC: no space left on device, write';
  // The utility really runs and just its answer is turned into a failure, so whatever it wrote has
  // to be cleared away all the same.
  spoil('--backup', async (run) => ({ ...(await run()), success: false, error: stderr }));
  expect(await backUp()).toMatchObject({ success: false, error: 'The disk is full.' });
});

it.each([
  { name: 'that is in use beside this one', isThere: true },
  { name: 'of another computer', isThere: false },
])('loses nothing over the backup of another token $name', async ({ isThere }) => {
  // Waiting through this function ends at once, which keeps the test short.
  vi.spyOn(Misc, 'sleep').mockResolvedValue();
  await makeCertified(token(), KeyTypeStr.ECDSA, '256', '0a');
  const other = new TokenFolder(join(TOKEN_DIR, 'other'));
  // Its own serial number lets the utility pick this token for the backup, although both lie in
  // the same folder.
  other.initialize(SO_PIN, 'Other', { serial: '77', pin: PIN });
  const file = join(homedir(), 'other.bkup');
  const secrets = [`--so-pin=${SO_PIN}`, `--pin=${PIN}`, `--bkpswd=${PASSWORD}`];
  expect(await runUtility(['--backup', '--serial=77', ...secrets, `--bkfile=${file}`])).toMatchObject({
    success: true,
  });
  // The backup still has the former PIN. If the new one opens the token at the end, the backup did
  // not overwrite it.
  if (isThere) other.setPin('user', 'changed-since', other.unlock('user', PIN), other.header);
  else other.remove();

  expect(await restore(readFileSync(file, 'base64'))).toEqual({
    success: false,
    error: 'The backup is of another token. Nothing was changed.',
    tokenId: '',
  });
  expect(await signWithAll()).toEqual(['0a']);
  if (isThere) expect(other.unlock('user', 'changed-since')).toHaveLength(32);
  else expect(existsSync(other.path)).toBe(false);
});

describe('The old token works on after a restore', () => {
  it.each<{ name: string; error: string; prepare?(): void; options?: object; base64?: string }>([
    {
      name: 'with the wrong password',
      options: { pswd: 'wrong-password' },
      error: 'Failed to restore due to wrong password',
    },
    {
      name: 'of a file that is no backup',
      base64: 'AAAA',
      error: 'The file is not a backup of this key store.',
    },
    {
      name: 'whose archive finds no place',
      options: { archive: true },
      // A file in the place of the folder makes it impossible to put an archive there.
      prepare: () => writeFileSync(BKUP_DIR, ''),
      error: BKUP_DIR,
    },
    {
      name: 'that fails once the old files are gone',
      // The token is really deleted and only the answer says otherwise, so its files have to be
      // brought back.
      prepare: () => spoil('--delete-token', async (run) => ({ ...(await run()), success: false })),
      error: 'Failed to delete the token.',
    },
  ])('$name', async ({ error, prepare, options, base64 }) => {
    await makeCertified(token(), KeyTypeStr.ECDSA, '256', '0a');
    const backup = await backUp();
    // The backup lacks this key. If both keys sign at the end, the old token is in use and not the
    // restored one.
    await makeCertified(token(), KeyTypeStr.ECDSA, '256', '0b');
    prepare?.();
    const result = await restore(base64 ?? backup.base64, options);
    expect(result).toEqual({ success: false, error: expect.stringContaining(error), tokenId: '' });
    expect(await signWithAll()).toEqual(['0a', '0b']);
  });

  it.each([
    { name: 'before the old files go', remove: () => {} },
    { name: 'while they go', remove: (folder: string) => rmSync(join(folder, 'token.json')) },
    { name: 'before the new ones come', remove: (folder: string) => rmSync(folder, { recursive: true }) },
    {
      name: 'before the key store has shown the new ones',
      remove(folder: string) {
        rmSync(folder, { recursive: true });
        // The new token is in place but keepReplacement wasn't called, so the replacement still
        // counts as unfinished and is undone.
        placeToken('new');
      },
    },
  ])('during which the program was killed, $name', async ({ remove }) => {
    await makeCertified(token(), KeyTypeStr.ECDSA, '256', '0a');
    // The key store is let go first, as the files are changed behind its back from here on.
    await manager.stop();
    saveTokens();
    // Stands for a file whose writing was cut off. It has to disappear too, as the check after
    // each test demands an empty folder.
    writeFileSync(join(TEMP_DIR, `${NAME}.bkup.cut-off.tmp`), '');
    // Needs the output folder to be there, so it comes after saveTokens. An empty folder is enough
    // to play the new token.
    mkdirSync(join(OUTPUT, 'new'));
    remove(folderOf(HVLToken.LABEL));
    undoReplacement();
    expect(readdirSync(TOKEN_DIR)).not.toContain('new');
    await startProgram();
    expect(await signWithAll()).toEqual(['0a']);
  });
});

it('keeps the new token when the program is killed as soon as the key store has shown it', () => {
  const old = folderOf(HVLToken.LABEL);
  saveTokens();
  mkdirSync(join(OUTPUT, 'new'));
  rmSync(old, { recursive: true });
  placeToken('new');
  // From here on the new token counts. Without this call undoReplacement would remove it and bring
  // back the old one, as in the last case above.
  keepReplacement('new');
  undoReplacement();
  expect(readdirSync(TOKEN_DIR)).toContain('new');
  expect(existsSync(old)).toBe(false);
});
