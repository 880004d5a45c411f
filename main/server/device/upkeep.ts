import { lt } from 'semver';
import type { DeviceSetting } from '../../../common/device-setting';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { HkwWebClient } from '../client/hkw-web-client';
import { isRefusal } from '../client/refusal-error';
import { deviceHooks } from './device-hooks';
import type { DeviceManager } from './device-manager';
import { checkExpired, checkExpiredAndNotify } from './expiry';
import { hksHealthCheck } from './health';
import { registerCommon } from './registration';
import { endWhile, finishReplacements, readSettings, store } from './settings';

const log = Logger.getLogger('DeviceManager');

const DEVICE_CERT_REISSUE_WINDOW_DAYS = 30;
/** The first version of the web service that takes the end of a registration. */
const INVALIDATION_VERSION = '1.4.0';

/** While the job waits for one web service, it runs again and again. What concerns another one has had its turn then. */
const RESTED_MS = 86_400_000;
/** When the user was asked to sign in again, or the web service has refused, by the registration's id. */
const settledAt = new Map<string, number>();

/** Each try makes a key, which costs the computer seconds. The job itself comes back sooner. */
const TRIED_EVERY_MS = 3_600_000;
/** When the web service was last asked to renew a registration, by its id. */
const triedAt = new Map<string, number>();

const isWithin = (periodMs: number, time: number | undefined) =>
  time !== undefined && performance.now() < time + periodMs;

/**
 * Moves each registration whose certificate ends soon to a new one. False when one of them has to wait for its web
 * service. Throws when it refused, once the others have had their turn.
 */
export async function deviceCertReissue(manager: DeviceManager): Promise<boolean> {
  return manager.lock.acquire(manager.LOCKNAME, async () => {
    await finishReplacements();
    let isAnswered = true;
    const failures: unknown[] = [];
    for (const setting of (await readSettings()).values()) {
      const isRepeated = isWithin(RESTED_MS, settledAt.get(setting.id));
      const isExpired = checkExpiredAndNotify(setting, !isRepeated);
      if (isExpired && !isRepeated) settledAt.set(setting.id, performance.now());
      if (isExpired || isRepeated || !setting.valid || !endsSoon(setting)) continue;
      try {
        if (await reissue(setting)) void manager.triggerCacheRefresh();
        else isAnswered = false;
      } catch (error) {
        log.error(`deviceCertReissue():${setting.id}: ${Misc.getErrMsg(error)}`);
        failures.push(error);
        settledAt.set(setting.id, performance.now());
      }
    }
    if (isAnswered && failures.length > 0) throw failures[0];
    return isAnswered;
  });
}

function endsSoon({ cert }: DeviceSetting): boolean {
  const windowEnd = new Date();
  windowEnd.setDate(windowEnd.getDate() + DEVICE_CERT_REISSUE_WINDOW_DAYS);
  return Date.parse(cert.notAfter) < windowEnd.getTime();
}

/** False when it has to wait for the web service. */
async function reissue(setting: DeviceSetting): Promise<boolean> {
  const { id, hostURL, authSetting } = setting;
  try {
    await hksHealthCheck(undefined, setting);
  } catch (error) {
    // Before a key is made, which would stay behind if the program ended while the web service is waited for. Until the
    // VPN is up, a gateway may answer in its place, and refuse all.
    log.warn(`deviceCertReissue():${id} has to wait: ${Misc.getErrMsg(error)}`);
    return false;
  }
  if (isWithin(TRIED_EVERY_MS, triedAt.get(id))) return false;
  triedAt.set(id, performance.now());
  const client = await HkwWebClient.fromDeviceId(id);
  if (!client) log.error(`deviceCertReissue():Unable to get the HKW WebClient by id ${id}`);
  let isAnswered = false;
  const issueCert = async (csr: string, deviceKeyId: string) => {
    const answer = await client?.device.reissue({ csr, deviceKeyId }).catch((error) => {
      isAnswered = isRefusal(error);
      throw error;
    });
    isAnswered = true;
    // The registration would go on with the certificate that is about to end.
    if (answer?.id === id) throw new Error('The web service has answered with the former registration');
    return answer;
  };
  const result = authSetting && (await registerCommon(hostURL, authSetting, issueCert, () => [id]));
  if (result?.success) return true;
  const failure = `Failed to reissue cert with error:${result?.error ?? ''}`;
  if (!authSetting || isAnswered) throw new Error(failure);
  log.warn(`deviceCertReissue():${failure}`);
  return false;
}

/** Ends a registration, with `syncToHks` on the side of the web service too. */
export async function invalidateDeviceSetting(
  manager: DeviceManager,
  deviceId: string,
  refreshCache: boolean,
  syncToHks: boolean,
): Promise<void> {
  const { userId } = await manager.lock.acquire(manager.LOCKNAME, async () => {
    const setting = await manager.getDeviceSettingById(deviceId);
    if (!setting) throw new Error(`Failed to get DeviceSetting by id ${deviceId}`);
    if (syncToHks && !setting.cert) throw new Error('DeviceSetting has no cert, cannot invalidate ');
    if (syncToHks && !checkExpired(setting)) {
      await endOnBothSides(setting);
      return setting;
    }
    if (syncToHks) log.info(`invalidateDeviceSetting():${deviceId} has expired, the web service is not told`);
    await store({ ...setting, valid: false });
    return setting;
  });
  deviceHooks.removeActions(userId);
  if (refreshCache) void manager.triggerCacheRefresh();
}

async function endOnBothSides(setting: DeviceSetting): Promise<void> {
  const client = await HkwWebClient.fromDeviceSetting(setting);
  if (!client) throw new Error(`Failed to get HKW-Web client by id ${setting.id}`);
  const { version = '' } = await hksHealthCheck(undefined, setting);
  if (lt(version, INVALIDATION_VERSION)) {
    throw new Error('HKW-Web version need to be 1.4.0 or above to use this functionality.');
  }
  await endWhile(setting, async () => {
    if (await client.device.invalidate(setting.id)) return;
    throw new Error('Failed to invalidate device setting, no response from HKW-Web');
  });
}
