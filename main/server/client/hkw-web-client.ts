/*
 * Bundles the operations of the web service for one address and, if given, one device key. The
 * constructor makes a single `ApiCommon` that all groups of operations share. The static methods
 * lead from an id, a key or a profile to a registration and end in `fromDeviceSetting`, which adds
 * label and PIN of the device token and the file of authorities. A missing token or registration
 * gives undefined, whereas an unknown profile throws.
 */
import type { DeviceSetting } from '../../../common/device-setting';
import { ConfigManager } from '../../core/config/config-manager';
import { Logger } from '../../core/logger';
import { TokenManager } from '../../token/token-manager';
import { ApiCommon } from './api-common';
import { authorityFile } from './authority-file';
import { certOperations } from './cert-operations';
import type { DeviceKey } from './device-call';
import {
  accountOperations,
  authConfigOperations,
  certProfileOperations,
  clientPolicyOperations,
  deviceOperations,
  healthOperations,
  userInfoOperations,
} from './operations';
import { registrations } from './registrations';

const log = Logger.getLogger('hkwWebClient');

/**
 * The web service, as one registration of this computer reaches it. Made from an address alone it offers the
 * plain operations: health, authConfig, and create, syncUser and isValid of device.
 */
export class HkwWebClient {
  /**
   * These fields have no written types; TypeScript infers them from the assignments in the
   * constructor.
   */
  readonly health;
  readonly authConfig;
  readonly certProfile;
  readonly clientPolicy;
  readonly account;
  readonly cert;
  readonly device;
  readonly userInfo;

  constructor(
    readonly hostUrl: string,
    clientAuthHost?: string,
    certInfo?: DeviceKey,
    readonly deviceId?: string,
    readonly userId?: string,
  ) {
    const { hvTlsClient } = ConfigManager.getInstance().getConfig().setting;
    // Without a host of its own for certificate calls this stays empty, and `ApiCommon` gets no
    // second address.
    const clientAuthUrl = clientAuthHost && replaceHost(hostUrl, clientAuthHost);
    const api = new ApiCommon(hostUrl, clientAuthUrl, certInfo, hvTlsClient);
    this.health = healthOperations(api);
    this.authConfig = authConfigOperations(api);
    this.certProfile = certProfileOperations(api);
    this.clientPolicy = clientPolicyOperations(api);
    this.account = accountOperations(api);
    // The user goes along because certificates read through this client are marked with it.
    this.cert = certOperations(api, userId);
    this.device = deviceOperations(api);
    // Needs `this.health` to be set already, since the user is asked for only while the service is
    // healthy.
    this.userInfo = userInfoOperations(api, this.health, hostUrl);
  }

  /** The next five give nothing when this computer isn't registered. */
  static async fromDeviceSetting(setting: DeviceSetting): Promise<HkwWebClient | undefined> {
    const token = TokenManager.getInstance().getDeviceToken();
    if (!token) {
      log.error('fromDeviceSetting():devToken not found');
      return undefined;
    }
    const { hostURL, clientAuthHost, keyId: cid, id, userId } = setting;
    const caFilePath = await authorityFile();
    const certInfo = { tokenLabel: token.label, cid, caFilePath, pin: await token.userPin() };
    return new HkwWebClient(hostURL, clientAuthHost, certInfo, id, userId);
  }

  static async fromDeviceId(deviceId: string): Promise<HkwWebClient | undefined> {
    return fromFound('fromDeviceId', await registrations.getDeviceSettingById(deviceId));
  }

  static async fromDeviceKeyId(keyId: string): Promise<HkwWebClient | undefined> {
    return fromFound('fromDeviceKeyId', await registrations.getDeviceSettingByKeyId(keyId));
  }

  /** Through the first registration that offers the profile. */
  static async fromProfileId(profileId: string): Promise<HkwWebClient | undefined> {
    // Once a registration has been replaced, the known profiles still name the former one for a while.
    const setting = (await findOffering(profileId)) ?? (await findOffering(profileId, true));
    return fromFound('fromProfileId', setting);
  }

  /** One for each usable registration, in the order of the device token. */
  static async getAll(): Promise<HkwWebClient[]> {
    const settings = [...(await registrations.getUsableDeviceSettings()).values()];
    if (settings.length === 0) log.debug('getAll():devSettings not found, device not yet registered');
    // `Promise.all` keeps the order of the settings, and one rejection, such as a PIN that can't
    // be had, fails the whole list. `fromDeviceSetting` may be passed bare because it doesn't use
    // `this`.
    const clients = await Promise.all(settings.map(HkwWebClient.fromDeviceSetting));
    return clients.filter((client) => client !== undefined);
  }
}

async function findOffering(profileId: string, isFresh?: boolean): Promise<DeviceSetting | undefined> {
  const profile = await registrations.getProfile(profileId, isFresh);
  if (!profile) {
    const message = `profile not found, profileId=${profileId}`;
    log.error(`fromProfileId():${message}`);
    throw new Error(message);
  }
  // Only the first id counts. With `['a', 'b']` and 'a' unknown, the result is undefined and 'b'
  // isn't tried.
  const [deviceId] = profile.deviceIds ?? [];
  return deviceId ? registrations.getDeviceSettingById(deviceId) : undefined;
}

async function fromFound(
  method: string,
  setting: DeviceSetting | undefined,
): Promise<HkwWebClient | undefined> {
  if (setting) return HkwWebClient.fromDeviceSetting(setting);
  log.debug(`${method}():devSetting not found, device not yet registered`);
  return undefined;
}

function replaceHost(address: string, host: string): string {
  const url = new URL(address);
  url.hostname = host;
  return url.href;
}
