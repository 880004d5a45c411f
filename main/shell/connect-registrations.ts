/*
 * Joins three parties by callbacks, so that none has to import another directly. Questions about
 * registrations go to the device manager and those about profiles to the profile manager. The
 * device code in turn gets the record caches, the notices and the windows. The certificate
 * registry is the certificate manager itself.
 */
import { NoticeType } from '../../common/enums';
import { NotifyManager } from '../automation/notices/notify-manager';
import { CertManager } from '../certops/cert-manager';
import { connectRegistrations } from '../server/client/registrations';
import { connectDeviceHooks } from '../server/device/device-hooks';
import { DeviceManager } from '../server/device/device-manager';
import { AccountManager } from '../server/records/account-manager';
import { connectCertificateRegistry } from '../server/records/certificate-registry';
import { HksCertManager } from '../server/records/hks-cert-manager';
import { HksEnrollManager } from '../server/records/hks-enroll-manager';
import { ProfileManager } from '../server/records/profile-manager';
import { UserInfoManager } from '../server/records/user-info-manager';
import { AppContext } from './app-context';
import { IPCClient } from './ipc-client';

/** Makes the registrations, the web service and the caches of its records known to one another. */
export function connectDeviceRegistrations(): void {
  // Looked up at each call, so connecting doesn't yet create the device manager.
  const manager = () => DeviceManager.getInstance();
  connectRegistrations({
    // `async` gives callers a promise even where the manager answers at once, and turns what it
    // throws into a rejection, so failures arrive in one way.
    getDeviceSetting: async (deviceId) => manager().getDeviceSetting(deviceId),
    getDeviceSettingById: async (deviceId) => manager().getDeviceSettingById(deviceId),
    getDeviceSettingByKeyId: async (keyId) => manager().getDeviceSettingByKeyId(keyId),
    getUsableDeviceSettings: async () => manager().getUsableDeviceSettings(),
    isValid: async (deviceId) => manager().isValid(deviceId),
    invalidateDeviceSetting: async (deviceId) => manager().invalidateDeviceSetting(deviceId),
    getProfile: (profileId, isFresh) => ProfileManager.getInstance().get(profileId, isFresh),
  });
  connectDeviceHooks({
    // The list is built when it is asked for, so the managers in it aren't fetched while the
    // program is still being connected.
    recordCaches: () => [
      UserInfoManager.getInstance(),
      AccountManager.getInstance(),
      ProfileManager.getInstance(),
      HksCertManager.getInstance(),
      HksEnrollManager.getInstance(),
    ],
    refreshUsers: () => UserInfoManager.getInstance().getAll(true),
    getCachedUser: (userId) => UserInfoManager.getInstance().get(userId, false),
    removeActions: (userId) => NotifyManager.getInstance().removeByUserId(userId, NoticeType.ActionRequired),
    // Asked afresh each time, because the dashboard comes and goes while the program runs.
    isDashboardOpen: () => AppContext.getInstance().dashboard !== undefined,
    sendToWindows: IPCClient.send,
  });
  connectCertificateRegistry(CertManager.getInstance());
}
