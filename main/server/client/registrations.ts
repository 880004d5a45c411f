import type { CertProfileRecord } from '../../../common/cert-profile';
import type { DeviceSetting } from '../../../common/device-setting';

/**
 * What the web service client must know of this computer's registrations and of the profiles that came with
 * them. Both are read through the client, so that it can't import them. Questions are answered also while
 * somebody changes the registrations.
 */
export interface Registrations {
  /** Only one that is in force, as in the next two. Throws the text for the user when its certificate has expired. */
  getDeviceSetting(deviceId: string): Promise<DeviceSetting | undefined>;
  getDeviceSettingById(deviceId: string): Promise<DeviceSetting | undefined>;
  getDeviceSettingByKeyId(keyId: string): Promise<DeviceSetting | undefined>;
  /** By id, in the order of the device token: in force and not expired. */
  getUsableDeviceSettings(): Promise<Map<string, DeviceSetting>>;
  /** The web service's answer on whether the registration is valid. */
  isValid(deviceId: string): Promise<unknown>;
  /** Marks the registration as ended on this computer. The web service knows already. */
  invalidateDeviceSetting(deviceId: string): Promise<void>;
  /** With `isFresh` as the web service has it now. */
  getProfile(profileId: string, isFresh?: boolean): Promise<CertProfileRecord | undefined>;
}

export let registrations: Registrations;

/** Called once at start. */
export function connectRegistrations(source: Registrations): void {
  registrations = source;
}
