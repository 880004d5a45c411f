import { cpSync, mkdtempSync, rmSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest';
import type { DeviceSetting } from '../../../common/device-setting';
import type { Notice } from '../../../common/notice';
import type { DeviceRegistration } from '../../../common/web-service';
import { softwareKeyStore } from '../../../companions/hvswkeystore/settings';
import type { Cryptoki } from '../../../platform/cryptoki/types';
import { LIBRARY_FOLDER, signInAs, startComputer, startService } from '../../../testbed/harness/computer';
import type { RunningWorld } from '../../../testbed/world';
import { type Identity, issue, toDer } from '../../../testbed/world/certificates';
import type { Device } from '../../../testbed/world/state';
import { registerActions } from '../../automation/actions';
import { ActionFactory } from '../../automation/actions/action-factory';
import { connectNotices } from '../../core/notices';
import { connectDeviceRegistrations } from '../../shell/connect-registrations';
import type { DeviceToken } from '../../token/kinds/device-token';
import { deviceHooks } from './device-hooks';
import { DeviceManager } from './device-manager';

vi.mock(import('../../core/library-paths'), () => ({
  libraryFolder: () => LIBRARY_FOLDER,
  developmentLibraryFolder: () => LIBRARY_FOLDER,
}));
vi.stubEnv('NODE_ENV', 'development');
vi.stubEnv('HKW_PLATFORM', 'mac');

const DAY_MS = 86_400_000;
const { folder } = softwareKeyStore();

let world: RunningWorld;
let token: DeviceToken;
let manager: DeviceManager;
const posted: Notice[] = [];

beforeAll(async () => {
  world = await startService();
  connectDeviceRegistrations();
  registerActions();
  connectNotices({
    post: (notice) => void posted.push(notice),
    createAction: ActionFactory.create,
    removeUnique() {},
  });
  return () => world.stop();
});

beforeEach(async () => {
  rmSync(folder, { recursive: true, force: true });
  await restart();
  posted.length = 0;
  world.overrides = [];
  world.state.devices = [];
  world.state.settings = { certType: 'PKCS7', deviceCertDays: 365, revivesDevices: false };
});

afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/** Nobody reads records here unless a test says so. */
async function restart(...parameters: Parameters<typeof startComputer>): Promise<void> {
  token?.module?.finalize();
  token = await startComputer(...parameters);
  manager = DeviceManager.getInstance();
  vi.spyOn(manager, 'triggerCacheRefresh').mockResolvedValue();
  // A key of the true size takes seconds.
  const generate = token.generate.bind(token);
  vi.spyOn(token, 'generate').mockImplementation((format, type, _size, ...others) =>
    generate(format, type, '2048', ...others),
  );
}

async function register(userName: string, previousDeviceId?: string): Promise<DeviceSetting> {
  const result = await manager.register({ ...signInAs(world, userName), previousDeviceId });
  expect(result).toMatchObject({ success: true, error: '' });
  return result.deviceSetting!;
}

const idsOf = (settings: Map<string, DeviceSetting>) => [...settings.keys()];

const turnClock = (days: number) => vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + days * DAY_MS });

const toBase64 = ({ certificate }: Pick<Identity, 'certificate'>) =>
  Buffer.from(toDer(certificate)).toString('base64');

/** For a key that isn't this computer's. */
const foreignCertificate = async () => toBase64(await issue({ subject: [['CN', 'somebody else']] }));

describe('A registration', () => {
  it.each(['PKCS7', 'X509'] as const)('with a certificate as %s opens the web service', async (certType) => {
    world.state.settings.certType = certType;
    const { id, ...setting } = await register('mara');
    await restart();
    expect(idsOf(await manager.getUsableDeviceSettings())).toEqual([id]);
    expect(await manager.getUserInfo(id)).toMatchObject({ name: 'Mara Lindqvist', deviceId: id });
    expect(setting).toMatchObject({ hostURL: world.address, clientAuthHost: 'localhost', valid: true });
    expect((await manager.getDeviceSettingByKeyId(setting.keyId))?.id).toBe(id);
  });

  it('leaves that of another user as it is', async () => {
    const [mara, tomas] = [await register('mara'), await register('tomas')];
    expect(idsOf(await manager.getUsableDeviceSettings())).toEqual([mara.id, tomas.id]);
    expect((await manager.getDeviceSetting())?.id).toBe(mara.id);
    expect((await manager.getDeviceSetting(tomas.id))?.id).toBe(tomas.id);
  });

  it('takes the place of those of the same user that have expired', async () => {
    world.state.settings.deviceCertDays = 10;
    const [mara, tomas] = [await register('mara'), await register('tomas')];
    world.state.settings.deviceCertDays = 365;
    turnClock(11);
    const fresh = await register('mara', tomas.id);
    const settings = [...(await manager.getAllDeviceSettings()).values()];
    expect(new Map(settings.map(({ id, valid }) => [id, valid]))).toEqual(
      new Map([
        [mara.id, false],
        [tomas.id, true],
        [fresh.id, true],
      ]),
    );
  });

  it('can bring back an earlier one, with the key that it had', async () => {
    world.state.settings.revivesDevices = true;
    const { id, keyId } = await register('mara');
    await manager.invalidateDeviceSetting(id, false, true);
    expect(await register('mara')).toMatchObject({ id, keyId });
    expect(await manager.getUserInfo(id)).toMatchObject({ name: 'Mara Lindqvist' });
  });

  it.each<[name: string, error: string | RegExp, answer: () => Promise<object>]>([
    [
      'a certificate for somebody else’s key',
      /another key/,
      async () => ({ certType: 'X509', deviceCert: await foreignCertificate() }),
    ],
    [
      'authorities alone',
      'No EndEntity Cert found',
      async () => ({ deviceCert: toBase64(await world.authorities.get('root')) }),
    ],
    ['no certificate', 'There is no cert in the response', async () => ({ deviceCert: undefined })],
    [
      'an unknown form',
      'PKCS7 or X509 is supported for certType',
      async () => ({ certType: 'PEM', deviceCert: 'x' }),
    ],
    ['no id', 'No response from HKW-Web create device API', async () => ({ id: undefined })],
  ])('changes nothing when the web service answers with %s', async (_, error, answer) => {
    const mara = await register('mara');
    const before = await manager.getAllDeviceSettings();
    const certs = await token.getDeviceCerts();
    const body: Partial<DeviceRegistration> = { id: 'new', certType: 'X509', userId: mara.userId };
    world.overrides = [{ path: '/api/v1/device', method: 'POST', body: { ...body, ...(await answer()) } }];
    const result = await manager.register({ ...signInAs(world, 'mara'), previousDeviceId: mara.id });
    expect(result).toEqual({ success: false, error: expect.stringMatching(error) });
    expect(await manager.getAllDeviceSettings()).toEqual(before);
    expect(await token.getDeviceCerts()).toEqual(certs);
  });

  it('that can’t be stored is no success, and leaves the former one', async () => {
    const { id } = await register('mara');
    vi.spyOn(token, 'setDeviceSetting').mockResolvedValue({ success: false, error: 'The disk is full' });
    const result = await manager.register({ ...signInAs(world, 'mara'), previousDeviceId: id });
    expect(result).toEqual({ success: false, error: 'The disk is full' });
    expect(idsOf(await manager.getUsableDeviceSettings())).toEqual([id]);
  });

  it('keeps nobody waiting who only reads, however long the web service takes', async () => {
    const { id } = await register('mara');
    const issueNow = world.authorities.issue.bind(world.authorities);
    vi.spyOn(world.authorities, 'issue').mockImplementation(async (...request) => {
      // Here the web service answers only when the reader has got its own answer.
      expect(idsOf(await manager.getUsableDeviceSettings())).toEqual([id]);
      return issueNow(...request);
    });
    await register('tomas');
  });
});

describe('An expired registration', () => {
  it('asks its user to sign in again, and tells the windows', async () => {
    const { id, userId } = await register('mara');
    const send = vi.spyOn(deviceHooks, 'sendToWindows').mockResolvedValue();
    vi.spyOn(deviceHooks, 'isDashboardOpen').mockReturnValue(true);
    vi.spyOn(deviceHooks, 'getCachedUser').mockResolvedValue({ name: 'Mara' } as never);
    turnClock(366);
    await expect(manager.getDeviceSetting()).rejects.toThrow('Your login session has expired');
    expect(posted).toEqual([
      expect.objectContaining({
        uniqueId: `ReauthenticateAction-${userId}`,
        actionParm: { deviceId: id },
        os: false,
      }),
    ]);
    await vi.waitFor(() =>
      expect(send.mock.lastCall?.[0].parameter).toMatchObject({ userName: 'Mara', deviceId: id }),
    );
    expect(await manager.getUsableDeviceSettings()).toEqual(new Map());
    expect((await manager.getDeviceSetting(id, true))?.id).toBe(id);
  });
});

describe('The job that renews device certificates', () => {
  it.each([
    { days: 29, isRenewed: true },
    { days: 31, isRenewed: false },
  ])('renews one that ends in $days days: $isRenewed', async ({ days, isRenewed }) => {
    world.state.settings.deviceCertDays = days;
    const { id } = await register('mara');
    await manager.deviceCertReissue();
    const [current, ...others] = idsOf(await manager.getUsableDeviceSettings());
    expect([current !== id, others]).toEqual([isRenewed, []]);
    expect(await manager.getUserInfo(current!)).toMatchObject({ name: 'Mara Lindqvist' });
  });

  it.each([
    {
      name: 'another certificate',
      answer: async () => ({ id: 'new', deviceCert: await foreignCertificate() }),
    },
    {
      name: 'the same registration',
      answer: async () => ({ id: [...(await manager.getAllDeviceSettings()).keys()][0] }),
    },
  ])('leaves the registration as it is when the web service answers with $name', async ({ answer }) => {
    world.state.settings.deviceCertDays = 29;
    await register('mara');
    const before = await manager.getAllDeviceSettings();
    const body = { certType: 'X509', deviceCert: 'x', ...(await answer()) };
    world.overrides = [{ path: '/api/v1/device/reissue', body }];
    await expect(manager.deviceCertReissue()).rejects.toThrow('Failed to reissue cert with error:');
    expect(await manager.getAllDeviceSettings()).toEqual(before);
  });
});

describe('Signing out', () => {
  it('ends the registration on both sides', async () => {
    const { id } = await register('mara');
    await manager.invalidateDeviceSetting(id, true, true);
    expect(world.state.devices.map(({ isValid }) => isValid)).toEqual([false]);
    expect(await manager.getUsableDeviceSettings()).toEqual(new Map());
    await expect(manager.invalidateDeviceSetting(id)).rejects.toThrow(
      `Failed to get DeviceSetting by id ${id}`,
    );
  });

  it.each([
    {
      name: 'is too old',
      override: { path: '/api/v1/health', body: { status: 'UP', version: '1.3.9' } },
      error: /1\.4\.0/,
    },
    {
      name: 'is down',
      override: { path: '/api/v1/health', body: { status: 'DOWN' } },
      error: /health check/,
    },
    { name: 'refuses', override: { path: '/api/v1/device/', status: 500 }, error: /status=500/ },
  ])('fails when the web service $name, and the user stays signed in', async ({ override, error }) => {
    const { id } = await register('mara');
    world.overrides = [override];
    await expect(manager.invalidateDeviceSetting(id, true, true)).rejects.toThrow(error);
    world.overrides = [];
    await restart();
    expect(await manager.getUserInfo(id)).toMatchObject({ name: 'Mara Lindqvist' });
  });

  it('fails when the end can’t be stored', async () => {
    const { id } = await register('mara');
    vi.spyOn(token, 'setDeviceSetting').mockResolvedValue({ success: false, error: 'The disk is full' });
    await expect(manager.invalidateDeviceSetting(id, true, true)).rejects.toThrow('The disk is full');
    expect(idsOf(await manager.getUsableDeviceSettings())).toEqual([id]);
    expect(world.state.devices[0]).toMatchObject({ isValid: true });
  });

  it('tells the web service nothing about an expired registration', async () => {
    const { id } = await register('mara');
    turnClock(366);
    const calls = world.calls.length;
    await manager.invalidateDeviceSetting(id, true, true);
    expect(world.calls).toHaveLength(calls);
    expect(await manager.getDeviceSettingById(id)).toBeUndefined();
  });

  it('by the web service shows with the next call', async () => {
    const { id } = await register('mara');
    world.state.devices[0]!.isValid = false;
    await expect(manager.getUserInfo(id)).rejects.toThrow(/^Unauthorized/);
    await vi.waitFor(async () => expect(await manager.getDeviceSettingById(id)).toBeUndefined());
  });
});

/** What was there at some moment: the token's files, and what the web service knew. */
interface Moment {
  folder: string;
  devices: Device[];
}

const CHANGES = ['C_CreateObject', 'C_DestroyObject', 'C_GenerateKeyPair', 'C_SetAttributeValue'] as const;

/** Runs `work`, and keeps the moment after each change on either side. */
async function recordMoments(work: () => Promise<unknown>): Promise<Moment[]> {
  const moments: Moment[] = [];
  const keep = () => {
    const copy = mkdtempSync(join(homedir(), 'moment-'));
    cpSync(folder, copy, { recursive: true });
    moments.push({ folder: copy, devices: structuredClone(world.state.devices) });
  };
  await restart(folder, (library) => {
    const watched: Cryptoki = Object.create(library);
    for (const name of CHANGES) {
      const change = library[name].bind(library) as (...args: unknown[]) => unknown;
      const value = (...args: unknown[]) => {
        const result = change(...args);
        keep();
        return result;
      };
      Object.defineProperty(watched, name, { value });
    }
    return watched;
  });
  const save = world.save.bind(world);
  vi.spyOn(world, 'save').mockImplementation(() => {
    save();
    keep();
  });
  await work();
  return moments;
}

describe('Killed between any two steps', () => {
  it.each([
    {
      name: 'a first registration',
      prepare: async () => {},
      work: () => register('mara'),
      states: ['signed out', 'signed in'],
    },
    {
      name: 'signing in again',
      prepare: async () => {
        world.state.settings.deviceCertDays = 10;
        await register('mara');
        world.state.settings.deviceCertDays = 365;
        turnClock(11);
      },
      work: () => register('mara'),
      states: ['expired', 'signed in'],
    },
    {
      name: 'a renewal',
      prepare: async () => {
        world.state.settings.deviceCertDays = 20;
        await register('mara');
        world.state.settings.deviceCertDays = 365;
      },
      work: () => manager.deviceCertReissue(),
      states: ['signed in'],
    },
    {
      name: 'signing out',
      prepare: () => register('mara'),
      work: async () => {
        const [id] = idsOf(await manager.getUsableDeviceSettings());
        await manager.invalidateDeviceSetting(id!, true, true);
      },
      states: ['signed out'],
    },
  ])('of $name, the program comes up in one of: $states', async ({ prepare, work, states }) => {
    await prepare();
    const moments = await recordMoments(work);
    expect(moments.length).toBeGreaterThan(2);
    const found: string[] = [];
    for (const moment of moments) {
      await restart(moment.folder);
      found.push(await describeState(moment.devices));
    }
    // Each state once, in this order.
    expect(found.filter((state, index) => state !== found[index - 1])).toEqual(states);
  });
});

async function describeState(devices: Device[]): Promise<string> {
  const valid = [...(await manager.getAllDeviceSettings()).values()].filter((setting) => setting.valid);
  const [setting, ...others] = valid;
  if (!setting) return 'signed out';
  if (others.length > 0) return `${valid.length} registrations of one user`;
  const known = devices.find(({ id }) => id === setting.id);
  if (!known?.isValid || known.thumbprint !== setting.cert.thumbprintSha256) return 'refused by the service';
  return manager.checkExpired(setting) ? 'expired' : 'signed in';
}
