import type { CertProfileRecord } from '../../common/cert-profile';
import type { DeviceSetting } from '../../common/device-setting';
import { CertProfileCache } from '../core/cert-profile-cache';
import { t } from '../locales';
import { HkwWebClient } from '../server/client/hkw-web-client';
import { connectRegistrations } from '../server/client/registrations';
import { TokenManager } from '../token/token-manager';

/** Gives the web service client the registrations, as the device token has them. */
export function connectDeviceRegistrations(): void {
  connectRegistrations({
    async getDeviceSetting(deviceId) {
      const setting = await findValid(({ id }) => id === deviceId);
      if (setting && isExpired(setting)) throw new Error(t('error.device-expired'));
      return setting;
    },
    getDeviceSettingById: (deviceId) => findValid(({ id }) => id === deviceId),
    getDeviceSettingByKeyId: (keyId) => findValid((setting) => setting.keyId === keyId),
    async getUsableDeviceSettings() {
      return new Map(
        [...(await readSettings())].filter(([, setting]) => setting.valid && !isExpired(setting)),
      );
    },
    async isValid(deviceId) {
      const setting = await findValid(({ id }) => id === deviceId);
      return setting && new HkwWebClient(setting.hostURL).device.isValid(deviceId);
    },
    async invalidateDeviceSetting(deviceId) {
      const setting = await findValid(({ id }) => id === deviceId);
      if (!setting) return;
      const ended = { ...setting, valid: false, updatedAt: new Date().toISOString() };
      const { success, error } = await deviceToken().setDeviceSetting(ended);
      if (!success) throw new Error(error);
    },
    getProfile: async (profileId) =>
      (CertProfileCache.getInstance().get(profileId) as CertProfileRecord | null) ?? undefined,
  });
}

function deviceToken() {
  const token = TokenManager.getInstance().getDeviceToken();
  if (!token) throw new Error('Undefined device token');
  return token;
}

const readSettings = () => deviceToken().getDeviceSettings();

async function findValid(matches: (setting: DeviceSetting) => boolean): Promise<DeviceSetting | undefined> {
  return [...(await readSettings()).values()].find((setting) => setting.valid && matches(setting));
}

function isExpired({ cert }: DeviceSetting): boolean {
  return new Date() > new Date(cert.notAfter);
}
