import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { fromBER } from 'asn1js';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { DeviceSetting } from '../../../common/device-setting';
import { UserType } from '../../../common/enums';
import { ObjectClass } from '../../../platform/cryptoki/constants';
import type { Cryptoki } from '../../../platform/cryptoki/types';
import { openDeviceToken } from '../../../testbed/harness/device-token';
import { PIN, SO_PIN, softwareLibrary } from '../../../testbed/harness/tokens';
import { issue, toDer } from '../../../testbed/world/certificates';
import { TOKEN_DIR } from '../../core/context-utils';
import { Misc } from '../../core/misc';
import { watchLog } from '../log.fixture';
import { CertRecord } from './cert-record';
import { DeviceToken } from './device-token';
import { HVLToken } from './hvl-token';
import { findPinStatusFile } from './pin-status';

const succeeded = { success: true, error: '' };
const failed = (error: string) => ({ success: false, error });

const setting = (id: string, userId = 'alice') => ({ id, userId, valid: true }) as DeviceSetting;

let folder: string;
let lib: Cryptoki;
let token: DeviceToken;
const lines = watchLog();

async function open(): Promise<DeviceToken> {
  lib = Object.create(softwareLibrary({ folder }));
  return openDeviceToken(lib);
}

async function restart(): Promise<void> {
  token.module!.finalize();
  token = await open();
}

/** All private data objects of the token, in its order. */
async function readObjects() {
  return token.withLogin(async () =>
    [...token.crypto!.session.find({ class: ObjectClass.DATA, private: true })].map((object) =>
      object.getAttributes(['label', 'application', 'objectId', 'modifiable', 'value']),
    ),
  );
}

beforeEach(async () => {
  folder = mkdtempSync(join(homedir(), 'device-'));
  token = await open();
});

afterEach(async () => {
  expect([token.loginUser, token.crypto!.session.state]).toEqual([UserType.UNKNOWN, 2]);
  const text = lines.join('\n');
  expect(text).toContain('login():');
  for (const pin of [await token.userPin(), await token.soPin()]) expect(text).not.toContain(pin);
  token.module!.finalize();
  vi.restoreAllMocks();
  vi.unstubAllEnvs();
});

describe('Registrations', () => {
  it('come back after a restart, each id as it was stored last', async () => {
    expect([await token.getDeviceSettings(), await token.getDeviceSetting('a')]).toEqual([
      new Map(),
      undefined,
    ]);
    for (const each of [setting('a'), setting('b'), setting('a', 'bob')]) {
      expect(await token.setDeviceSetting(each)).toEqual(succeeded);
    }
    await restart();
    expect(await token.getDeviceSettings()).toEqual(
      new Map([
        ['b', setting('b')],
        ['a', setting('a', 'bob')],
      ]),
    );
    expect(await token.getDeviceSetting('a')).toEqual(setting('a', 'bob'));
  });

  it('lie in objects that other versions of the program find', async () => {
    await token.setDeviceSetting(setting('ä'));
    const { objectId, value, ...attributes } = (await readObjects())[0]!;
    expect(attributes).toEqual({ label: 'ä', application: 'Halvern Keyward', modifiable: false });
    const oid = fromBER(Buffer.concat([Buffer.from([6, objectId.length]), objectId])).result;
    expect(oid.valueBlock.toString()).toBe('2.16.840.1.662097.255.1');
    expect(JSON.parse(value.toString())).toEqual(setting('ä'));
  });

  it('stay when the new record cannot be written', async () => {
    await token.setDeviceSetting(setting('a'));
    vi.spyOn(lib, 'C_CreateObject').mockImplementation(() => {
      throw new Error('The disk is full');
    });
    expect(await token.setDeviceSetting(setting('a', 'bob'))).toEqual(failed('The disk is full'));
    expect(await token.getDeviceSetting('a')).toEqual(setting('a'));
  });

  it('are never older than the last success, whatever an interrupted change left behind', async () => {
    await token.setDeviceSetting(setting('a'));
    const destroy = vi.spyOn(lib, 'C_DestroyObject').mockImplementation(() => {
      throw new Error('interrupted');
    });
    expect(await token.setDeviceSetting(setting('a', 'bob'))).toEqual(succeeded);
    expect(await token.getDeviceSetting('a')).toEqual(setting('a', 'bob'));
    destroy.mockRestore();
    expect(await readObjects()).toHaveLength(2);
    expect(await token.setDeviceSetting(setting('a', 'carol'))).toEqual(succeeded);
    expect(await token.getDeviceSetting('a')).toEqual(setting('a', 'carol'));
    expect(await readObjects()).toHaveLength(1);
  });

  it('are all hidden by an unreadable one, until it is stored anew', async () => {
    await token.setDeviceSetting(setting('b'));
    const [stored] = await readObjects();
    const value = Buffer.from('{"id":');
    await token.withLogin(async () => {
      const template = { class: ObjectClass.DATA, token: true, private: true, ...stored };
      token.crypto!.session.create({ ...template, label: 'a', value });
    });
    expect([await token.getDeviceSettings(), await token.getDeviceSetting('a')]).toEqual([
      new Map(),
      undefined,
    ]);
    expect(await token.getDeviceSetting('b')).toEqual(setting('b'));
    await token.setDeviceSetting(setting('a'));
    expect([...(await token.getDeviceSettings()).keys()]).toEqual(['b', 'a']);
  });
});

it('keeps certificate records apart from registrations, and removes them', async () => {
  const record = CertRecord.fromJSON({ id: 'a', certSerial: '01', userInput: { mail: 'a@b.c' } });
  expect(await token.findCertRecords()).toMatchObject({ success: false, error: '' });
  expect(await token.setDeviceSetting(setting('a'))).toEqual(succeeded);
  expect(await token.setCertRecord(record)).toEqual(succeeded);
  await restart();
  expect(await token.getCertRecord('a')).toEqual({ ...succeeded, record });
  expect(await token.getCertRecords()).toEqual(new Map([['a', record]]));
  expect(await token.deleteCertRecord('b')).toEqual(succeeded);
  expect(await token.deleteCertRecord('a')).toEqual(succeeded);
  expect(await token.getCertRecord('a')).toEqual(failed(''));
  expect(await token.getDeviceSetting('a')).toEqual(setting('a'));
});

describe('Logins', () => {
  it('take turns, so that operations at the same time all do their work', async () => {
    const users: UserType[] = [];
    const results = await Promise.all([
      token.setDeviceSetting(setting('a')),
      token.withLogin(async (login) => {
        await Misc.sleep(20);
        users.push(token.loginUser);
        return login;
      }),
      token.setDeviceSetting(setting('b')),
      token.verifyLoginAndUpdatePin(),
      token.setCertRecord(CertRecord.fromJSON({ id: 'c' })),
      token.getDeviceSettings(),
    ]);
    const settings = new Map([
      ['a', setting('a')],
      ['b', setting('b')],
    ]);
    expect(results).toEqual([succeeded, succeeded, succeeded, failed(''), succeeded, settings]);
    expect(users).toEqual([UserType.USER]);
  });

  it('of someone else are neither used nor ended', async () => {
    await token.setDeviceSetting(setting('a'));
    await token.login(UserType.USER, await token.userPin());
    const refused = failed('Token is already logged in.');
    expect(await token.setDeviceSetting(setting('a', 'bob'))).toEqual(refused);
    expect(await token.deleteCertRecord('a')).toEqual(refused);
    expect(await token.getDeviceSettings()).toEqual(new Map());
    expect(token.loginUser).toBe(UserType.USER);
    expect((await token.findDeviceSetting('a')).value).toEqual(setting('a'));
    expect(await token.logout()).toEqual(succeeded);
    expect(await token.logout()).toEqual(failed('No active login session.'));
  });

  it('end when the work fails', async () => {
    const work = () => Promise.reject(new Error('no'));
    await expect(token.withLogin(work)).rejects.toThrow('no');
  });

  it('with a wrong PIN are refused without an exception', async () => {
    expect(await token.login(UserType.USER, PIN)).toEqual(failed('The specified PIN is not correct.'));
  });
});

it('finds the device certificate by its key, and takes none twice', async () => {
  const { certificate } = await issue({ subject: [['CN', 'Device']] });
  const file = Buffer.from(toDer(certificate)).toString('base64');
  const install = () => token.withLogin(() => token.importCert({ format: 'X509', datab64: file }));
  expect(await install()).toMatchObject(succeeded);
  await token.update();
  const [found] = [...token.certificates.values()];
  expect(await token.getDeviceCertByKeyId(found!.ckaId)).toEqual(found);
  expect(await token.getDeviceCertByKeyId('00')).toBeUndefined();
  expect((await install()).success).toBe(false);
});

describe('At the start', () => {
  beforeEach(() => {
    vi.stubEnv('NODE_ENV', 'development');
    mkdirSync(TOKEN_DIR, { recursive: true });
    writeFileSync(join(TOKEN_DIR, 'HVL-Halvern-Device-KeyStore.txt'), 'Date: 2025-03-01');
  });

  const isAsked = () => findPinStatusFile(DeviceToken.LABEL) !== undefined;

  it('sets both PINs again on Windows when the key store asks for it', async () => {
    vi.stubEnv('HKW_PLATFORM', 'win');
    const setPin = vi.spyOn(lib, 'C_SetPINAsync');
    expect(await token.verifyLoginAndUpdatePin()).toEqual(succeeded);
    expect([setPin.mock.calls.length, isAsked()]).toEqual([2, false]);
    expect(await token.verifyLoginAndUpdatePin()).toEqual(failed(''));
    expect(setPin).toHaveBeenCalledTimes(2);
  });

  it('goes on asking when one of the PINs could not be set', async () => {
    vi.stubEnv('HKW_PLATFORM', 'win');
    vi.spyOn(token, 'soPin').mockResolvedValue(SO_PIN);
    expect(await token.verifyLoginAndUpdatePin()).toEqual(failed('Failed to login as SO user'));
    expect(isAsked()).toBe(true);
  });

  it('only tries the login on macOS', async () => {
    vi.stubEnv('HKW_PLATFORM', 'mac');
    expect(await token.verifyLoginAndUpdatePin()).toEqual(failed(''));
    vi.spyOn(token, 'userPin').mockResolvedValueOnce(PIN);
    expect(await token.verifyLoginAndUpdatePin()).toEqual(failed('The specified PIN is not correct.'));
    expect(isAsked()).toBe(true);
  });
});

it('is backed up and restored with its own PINs', async () => {
  const backup = vi.spyOn(HVLToken.prototype, 'backupToken');
  const restore = vi.spyOn(HVLToken.prototype, 'restoreToken');
  await token.backupToken('', 'other', 'password');
  await token.restoreToken({ base64: '', sopin: '', pin: 'other', pswd: 'password', archive: true });
  const [sopin, pin] = [await token.soPin(), await token.userPin()];
  expect(backup).toHaveBeenCalledWith(sopin, pin, 'password');
  expect(restore).toHaveBeenCalledWith({ base64: '', sopin, pin, pswd: 'password', archive: true });
});
