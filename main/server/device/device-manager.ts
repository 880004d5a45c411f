import type { DeviceSetting } from '../../../common/device-setting';
import type { ClientPolicyRecord } from '../../../common/web-service';
import { Lock } from '../../core/lock';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { once } from '../../core/once';
import { t } from '../../locales';
import { TokenManager } from '../../token/token-manager';
import { HkwWebClient } from '../client/hkw-web-client';
import * as policies from './client-policies';
import { deviceHooks } from './device-hooks';
import { generateCsr, importCert, prepareKey } from './device-key';
import { checkExpired, checkExpiredAndNotify } from './expiry';
import { hksHealthCheck } from './health';
import * as certificates from './reads/certificates';
import * as profiles from './reads/profiles';
import * as users from './reads/users';
import { type RegisterParameters, type RegistrationResult, register, registerCommon } from './registration';
import { findValid, readSettings, saveDeviceSetting } from './settings';
import { syncUser } from './sync-user';
import { deviceCertReissue, invalidateDeviceSetting } from './upkeep';

const log = Logger.getLogger('DeviceManager');

/** The software key store is switched off, or failed to load. */
class DeviceTokenLoadError extends Error {
  override readonly name = 'DeviceTokenLoadError';

  constructor() {
    super(t('error.failed-hvswks-load'));
  }
}

/**
 * The registrations of this computer with the web service, and what the web service says to those who are
 * registered. The registrations lie on the device token, and every question reads them there.
 */
export class DeviceManager {
  readonly LOCKNAME = 'DeviceManagerLock';
  /** Held by whoever changes registrations, also while the web service answers. Those who only read never wait for it. */
  readonly lock = new Lock();

  readonly checkExpired = checkExpired;
  readonly checkExpiredAndNotify = checkExpiredAndNotify;
  readonly hksHealthCheck = hksHealthCheck;

  readonly getAuthConfig = users.getAuthConfig;
  readonly getAllAuthConfigs = users.getAllAuthConfigs;
  readonly getAccount = users.getAccount;
  readonly getAllAccounts = users.getAllAccounts;
  readonly getUserInfo = users.getUserInfo;
  readonly getAllUserInfos = users.getAllUserInfos;
  readonly getCertProfile = profiles.getCertProfile;
  readonly getAllCertProfiles = profiles.getAllCertProfiles;
  readonly getProfileInstructions = profiles.getProfileInstructions;
  readonly getEnrollments = certificates.getEnrollments;
  readonly getCert = certificates.getCert;
  readonly getAllCerts = certificates.getAllCerts;
  readonly resumedCert = certificates.resumedCert;

  readonly saveDeviceSetting = saveDeviceSetting;
  readonly prepareKey = prepareKey;
  readonly generateCsr = generateCsr;
  readonly importCert = importCert;
  readonly registerCommon = registerCommon;
  readonly syncUser = syncUser;

  /** The job "DeviceCertReissue". */
  readonly deviceCertReissue = () => deviceCertReissue(this);

  /** Throws a `DeviceTokenLoadError` as long as there is no device token. */
  static readonly getInstance = once(() => new DeviceManager());

  private constructor() {
    if (!TokenManager.getInstance().getDeviceToken()) throw new DeviceTokenLoadError();
  }

  register(parameters: RegisterParameters): Promise<RegistrationResult> {
    return register(this, parameters);
  }

  /** Ends a registration. With `syncToHks` the web service is told, and a failure there leaves it in force. */
  invalidateDeviceSetting(deviceId: string, refreshCache = true, syncToHks = false): Promise<void> {
    return invalidateDeviceSetting(this, deviceId, refreshCache, syncToHks);
  }

  /** The first one in force, or the one of `deviceId`. Throws the text for the user when its certificate has expired. */
  async getDeviceSetting(deviceId?: string, includeExpired = false): Promise<DeviceSetting | undefined> {
    const setting = await findValid(({ id }) => !deviceId || id === deviceId);
    if (setting && !includeExpired && checkExpiredAndNotify(setting)) {
      throw new Error(t('error.device-expired'));
    }
    return setting;
  }

  /** By id: in force and not expired. */
  async getUsableDeviceSettings(): Promise<Map<string, DeviceSetting>> {
    const settings = [...(await readSettings())].filter(([, { valid }]) => valid);
    return new Map(
      settings.filter(([id, setting]) => {
        const expired = checkExpiredAndNotify(setting);
        if (expired) log.warn(`getUsableDeviceSettings():DeviceSetting ${id} has expired`);
        return !expired;
      }),
    );
  }

  /** By id, those that have ended too. */
  getAllDeviceSettings(): Promise<Map<string, DeviceSetting>> {
    return readSettings();
  }

  /** Only one in force, though maybe expired. */
  getDeviceSettingById(deviceId: string): Promise<DeviceSetting | undefined> {
    return findValid(({ id }) => id === deviceId);
  }

  /** Only one in force, though maybe expired. */
  getDeviceSettingByKeyId(keyId: string): Promise<DeviceSetting | undefined> {
    return findValid((setting) => setting.keyId === keyId);
  }

  /** Nobody in the program asks for client policies yet. */
  getClientPolicy(id: string, deviceId?: string): Promise<ClientPolicyRecord> {
    return policies.getClientPolicy(this, id, deviceId);
  }

  getAllClientPolicies(): Promise<ClientPolicyRecord[]> {
    return policies.getAllClientPolicies(this);
  }

  applyPINPolicy(clientPolicy: ClientPolicyRecord, deviceId: string): Promise<void> {
    return policies.applyPINPolicy(this, clientPolicy, deviceId);
  }

  /** Whatever the web service says of the registration; the web service client knows what it means. */
  async isValid(deviceId: string): Promise<unknown> {
    return (await HkwWebClient.fromDeviceId(deviceId))?.device.isValid(deviceId);
  }

  /** Reads all records of the web service anew. Never throws: what comes after a failure stays as it was. */
  async triggerCacheRefresh(): Promise<void> {
    log.info('triggerCacheRefresh():Refreshing all caches');
    try {
      for (const cache of deviceHooks.recordCaches()) await cache.getAll(true);
    } catch (error) {
      log.error(`triggerCacheRefresh():Caught error=${Misc.getErrMsg(error)}`);
    }
  }
}
