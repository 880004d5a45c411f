import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { KeyStoreIds, UserType } from '../../../common/enums';
import type { PinPolicyRecord } from '../../../common/token';
import { useDesktop } from '../../../platform/desktop';
import { RecordingDesktop } from '../../../platform/desktop/fixture/recording';
import {
  initializeToken,
  loadToken,
  openModule,
  PIN,
  softwareLibrary,
  typePins,
} from '../../../testbed/harness/tokens';
import { issue, toDer } from '../../../testbed/world/certificates';
import { HKW_HOME, TOKEN_DIR, USER_HOME } from '../../core/context-utils';
import { type CmdResponse, shellExec } from '../../core/shell-exec';
import { HVLToken } from './hvl-token';
import { PINQuality } from './pin-quality';
import { findPinStatusFile, removePinStatusFile } from './pin-status';

const succeeded = { success: true, error: '' };
const failed = (error: string) => ({ success: false, error });

let token: HVLToken;

beforeEach(async () => {
  const lib = Object.create(softwareLibrary());
  const module = openModule(lib, { id: KeyStoreIds.HVSWKS, type: 'SWToken' });
  token = (await loadToken(module, initializeToken(module, HVLToken.LABEL))) as HVLToken;
  mkdirSync(TOKEN_DIR, { recursive: true });
});

afterEach(() => {
  removePinStatusFile(HVLToken.LABEL);
  vi.useRealTimers();
  vi.restoreAllMocks();
  vi.unstubAllEnvs();
});

const statusFile = join(TOKEN_DIR, 'HVL-Halvern-Vaultline.txt');

describe('After an upgrade of the key store', () => {
  const DATED = '\n\nBy: upgrade\r\nDate: 2025-03-01 \r\nDate: 2020-01-01\n';

  it.each([
    { name: 'half a day into the period', now: '2025-03-15T12:00Z', text: DATED, days: 16, blocked: false },
    { name: 'at its last moment', now: '2025-03-31T00:00Z', text: DATED, days: 0, blocked: false },
    { name: 'right after it', now: '2025-03-31T00:00:00.001Z', text: DATED, days: 0, blocked: true },
    { name: 'before the date', now: '2025-02-27T00:00Z', text: DATED, days: 32, blocked: false },
    { name: 'without a date', now: '2026-01-01', text: 'x\n Date: 2025-03-01', days: 30, blocked: false },
    { name: 'with no real day', now: '2026-01-01', text: 'Date: 2025-02-30', days: 30, blocked: false },
  ])('the PINs must be changed, $name', async ({ now, text, days, blocked }) => {
    vi.useFakeTimers({ toFake: ['Date'], now: new Date(now) });
    const calm = { isChangePinRequired: false, isTokenPinBlock: false, remainingDays: 30 };
    expect(await token.getTokenPinStatus()).toEqual(calm);
    writeFileSync(statusFile, text);
    expect(await token.getTokenPinStatus()).toEqual({
      isChangePinRequired: true,
      isTokenPinBlock: blocked,
      remainingDays: days,
    });
    token.status = 'UNINITIALIZED';
    expect(await token.getTokenPinStatus()).toEqual(calm);
  });

  it('a locked token opens only to a given PIN', async () => {
    const desktop = new RecordingDesktop();
    useDesktop(desktop);
    const asked = typePins(PIN);
    writeFileSync(statusFile, 'Date: 2020-01-01');
    // Nobody is there to read the second box.
    desktop.answers.push(0, -1);
    await expect(token.login(UserType.USER, '')).rejects.toThrow('Failed to log on the token.');
    expect((await token.importCert({ format: 'X509', datab64: '' })).error).toBe(
      'Failed to log on the token.',
    );
    const title = 'Halvern Keyward - Token locked';
    expect(desktop.boxes).toMatchObject([{ type: 'error', title }, { title }]);
    expect(asked.userTypes).toEqual([]);
    expect(await token.login(UserType.USER, PIN)).toEqual(succeeded);
  });

  it('a label never leads out of the folder of the tokens', () => {
    const outside = join(HKW_HOME, 'notes.txt');
    mkdirSync(join(TOKEN_DIR, 'HVL-x'));
    writeFileSync(outside, '');
    expect(findPinStatusFile('x/../../notes')).toBeUndefined();
    writeFileSync(join(TOKEN_DIR, 'HVL-My--keys.txt'), '');
    expect(findPinStatusFile('My  keys')).toBeDefined();
  });
});

describe('The system follows changes of the certificates', () => {
  const sync = [`${USER_HOME}/Applications/HVLToken.app/Contents/MacOS/HVLToken`, 'sync'];

  it.each([
    {
      system: 'win',
      runs: [['certutil -csplist', { lockName: 'hvlproviderSync' }]],
      result: failed('no provider'),
    },
    { system: 'mac', runs: [[sync, { lockName: 'hvltokenSync' }]], result: succeeded },
    { system: 'mac', isUnregistered: true, runs: [], result: succeeded },
    { system: 'lin', runs: [], result: failed('') },
  ])('on $system by $runs', async ({ system, isUnregistered, runs, result }) => {
    mkdirSync(dirname(sync[0]!), { recursive: true });
    if (isUnregistered) rmSync(sync[0]!);
    else writeFileSync(sync[0]!, '');
    vi.stubEnv('NODE_ENV', 'development');
    vi.stubEnv('HKW_PLATFORM', system);
    const answer: CmdResponse = { success: false, error: 'no provider', stdout: '', code: 1 };
    // On macOS nobody waits for the command.
    const run = vi
      .spyOn(shellExec, 'runCmd')
      .mockImplementation(() => (system === 'mac' ? new Promise(() => {}) : Promise.resolve(answer)));
    const { certificate } = await issue({ subject: [['CN', 'Alice']] });
    const file = Buffer.from(toDer(certificate)).toString('base64');
    await token.login(UserType.USER, PIN);

    expect((await token.importCert({ format: 'X509', datab64: 'AAAA' })).success).toBe(false);
    expect((await token.deleteCert('x509-00-00')).success).toBe(false);
    expect(run).not.toHaveBeenCalled();
    expect(await token.importCert({ format: 'X509', datab64: file })).toMatchObject(succeeded);
    expect(run.mock.calls).toEqual(runs);
    const [id] = [...(await token.loadCertificates()).keys()];
    expect(await token.deleteCert(id!)).toEqual(succeeded);
    expect(run.mock.calls).toEqual([...runs, ...runs]);
    expect(await token.postActions()).toEqual(result);
  });
});

describe('PIN rules', () => {
  const passwordPolicy = {
    minLength: 6,
    maxLength: 64,
    expiration: 90,
    characters: ['NUMBER', 'UPPER_LETTER', 'RUNE'],
    complexity: ['Atleast1CharacterFromSelectedCharacterTypes'],
    history: 0,
    lockout: 5,
  };
  const setPolicy = (policy: object | null) => {
    token.pinPolicy = { passwordPolicy: policy } as PinPolicyRecord;
  };

  it('of a policy are enforced by the token from then on', async () => {
    const before = await token.getPINQuality();
    expect(before).toMatchObject({ version: 0, minimumLength: 4, maximumAttempts: 10, user: { failed: 0 } });
    setPolicy(passwordPolicy);
    expect(await token.applyPINPolicy()).toBe(true);
    expect(await token.getPINQuality()).toMatchObject({
      version: 1,
      minimumLength: 6,
      maximumLength: 64,
      validity: 90,
      format: 5,
      option: 2,
      history: before.history,
      maximumAttempts: 5,
    });
    expect(await token.changePIN(PIN, 'only-lower', UserType.USER)).toEqual({
      success: false,
      error:
        'The specified PIN is invalid. Length: 6 to 64 characters. At least one character of each kind: 0-9 A-Z.',
    });
    expect(await token.changePIN(PIN, 'Upper-1', UserType.USER)).toEqual(succeeded);
  });

  it.each([
    { current: 9, next: 10 },
    { current: 100, next: 101 },
    { current: 101, next: 1 },
    { current: undefined, next: 1 },
  ])('have version $next after $current', async ({ current, next }) => {
    const quality = new PINQuality();
    quality.version = current?.toString(16) ?? '';
    await token.setPINQuality(quality);
    setPolicy(passwordPolicy);
    await token.applyPINPolicy();
    expect((await token.getPINQuality()).version).toBe(next);
  });

  it('count as applied only when the token took them, and never rest', async () => {
    setPolicy({ ...passwordPolicy, minLength: 80 });
    expect(await token.applyPINPolicy()).toBe(false);
    setPolicy({ ...passwordPolicy, lockout: 2 ** 70 });
    expect(await token.applyPINPolicy()).toBe(false);
    const [object] = token.crypto!.session.find({ objectId: Buffer.from('0000000000008001', 'hex') });
    expect(object!.getAttribute(0x80005352)[0]).toBe(1);
    setPolicy(null);
    expect(await token.applyPINPolicy()).toBe(false);
  });

  it('are unknown where the token tells none', async () => {
    vi.spyOn(token.crypto!.session, 'find').mockImplementation(() => {
      throw new Error('gone');
    });
    expect(await token.getPINQuality()).toEqual(new PINQuality());
    token.crypto = undefined;
    expect(await token.getPINQuality()).toEqual(new PINQuality());
  });

  it('are read from numbers and from digits, but only whole', () => {
    const pin = { status: '1', lsetup: 'a', llogin: 'b', failed: '2 times', update: 0 };
    const json = { idvers: '7', minLen: '8', maxLen: 64, so: pin, user: pin };
    expect(PINQuality.create(json)).toMatchObject({
      version: '7',
      minimumLength: 8,
      maximumLength: 64,
      history: Number.NaN,
      so: { status: 1, lastSetup: 'a', lastLogin: 'b', failed: 2, update: 0 },
    });
    expect(() => PINQuality.create({ ...json, user: undefined })).toThrow();
  });
});
