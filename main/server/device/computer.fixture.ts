/*
 * Tests of the device code get a started computer, a web service and helpers from here. The
 * service starts once per test file, while its device records, settings and overrides are reset
 * before each test, after the key store folder has been emptied and the computer restarted.
 * `restart` can also be called within a test, to bring the program up again on files that are
 * already there.
 */
import { rmSync } from 'node:fs';
import { afterEach, beforeAll, beforeEach, expect, vi } from 'vitest';
import type { DeviceSetting } from '../../../common/device-setting';
import type { Notice } from '../../../common/notice';
import { softwareKeyStore } from '../../../companions/hvswkeystore/settings';
import { ObjectClass } from '../../../platform/cryptoki/constants';
import { signInAs, startComputer, startService } from '../../../testbed/harness/computer';
import type { RunningWorld } from '../../../testbed/world';
import { type Identity, issue, toDer } from '../../../testbed/world/certificates';
import { registerActions } from '../../automation/actions';
import { ActionFactory } from '../../automation/actions/action-factory';
import { connectNotices } from '../../core/notices';
import { connectDeviceRegistrations } from '../../shell/connect-registrations';
import type { DeviceToken } from '../../token/kinds/device-token';
import { DeviceManager } from './device-manager';

/** A computer beside a running web service, new for each test. */
export let world: RunningWorld;
/**
 * `restart` assigns this and `manager` anew. Importers see the new values through the live
 * binding, but a copy taken earlier still points to the old token.
 */
export let token: DeviceToken;
export let manager: DeviceManager;
/**
 * Emptied in place before each test, because importers hold this same array.
 */
export const posted: Notice[] = [];

export const { folder } = softwareKeyStore();

vi.stubEnv('NODE_ENV', 'development');
vi.stubEnv('HKW_PLATFORM', 'mac');

beforeAll(async () => {
  world = await startService();
  connectDeviceRegistrations();
  registerActions();
  connectNotices({
    post: (notice) => void posted.push(notice),
    createAction: ActionFactory.create,
    // Does nothing, so `posted` also keeps notices that the program has since withdrawn.
    removeUnique() {},
  });
  // Vitest runs a function returned from `beforeAll` as the teardown after the last test.
  return () => world.stop();
});

beforeEach(async () => {
  rmSync(folder, { recursive: true, force: true });
  await restart();
  // Comes after the restart, so that notices posted during startup don't count towards the test.
  posted.length = 0;
  world.overrides = [];
  world.state.devices = [];
  world.state.settings = { certType: 'PKCS7', deviceCertDays: 365, revivesDevices: false };
});

afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/** Nobody reads the web service's records meanwhile. */
export async function restart(...parameters: Parameters<typeof startComputer>): Promise<void> {
  // The previous library is closed before the next one starts. On the first call there is no token
  // yet.
  token?.module?.finalize();
  token = await startComputer(...parameters);
  manager = DeviceManager.getInstance();
  vi.spyOn(manager, 'triggerCacheRefresh').mockResolvedValue();
  // A key of the true size takes seconds.
  const generate = token.generate.bind(token);
  // Overrides the '4096' that `generateCsr` asks for. The original was bound beforehand, as
  // calling `token.generate` in here would reach this mock again without end.
  vi.spyOn(token, 'generate').mockImplementation((request) => generate({ ...request, keySize: '2048' }));
}

export async function register(userName: string, previousDeviceId?: string): Promise<DeviceSetting> {
  const result = await manager.register({ ...signInAs(world, userName), previousDeviceId });
  expect(result).toMatchObject({ success: true, error: '' });
  return result.deviceSetting!;
}

/**
 * Counts only private keys stored on the token, not those of a session.
 */
export const countKeys = () =>
  token.withLogin(
    async () => [...token.crypto!.session.find({ class: ObjectClass.PRIVATE_KEY, token: true })].length,
  );

export const idsOf = (settings: Map<string, DeviceSetting>) => [...settings.keys()];

/**
 * Only `Date` is faked, so real timeouts still fire and awaited work goes on. `turnClock(11)`
 * moves the clock ahead by 950,400,000 ms.
 */
export const turnClock = (days: number) =>
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + days * 86_400_000 });

export const toBase64 = ({ certificate }: Pick<Identity, 'certificate'>) =>
  Buffer.from(toDer(certificate)).toString('base64');

/** For a key that isn't this computer's. */
export const foreignCertificate = async () => toBase64(await issue({ subject: [['CN', 'somebody else']] }));
