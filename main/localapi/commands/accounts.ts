/*
 * Answers the account commands of the local API: signing in and out, syncing a user, and listing
 * users and device registrations. Members of a request arrive unchecked, so they are tested and
 * turned into text before the sign-in service gets them. Expected failures become replies with an
 * error text; an exception is caught in userInfo alone, and elsewhere it goes on to the caller.
 */
import { isRecord } from '../../../common/is-record';
import { CertManager } from '../../certops/cert-manager';
import { Misc } from '../../core/misc';
import { t } from '../../locales';
import { DeviceManager } from '../../server/device/device-manager';
import { UserInfoManager } from '../../server/records/user-info-manager';
import { AuthMgmtService } from '../../server/sign-in/auth-mgmt-service';
import { TokenManager } from '../../token/token-manager';
import { type Handlers, optional, text, withRecord } from './command';

/**
 * Fetched at each use, so loading this module doesn't touch the service yet.
 */
const service = () => AuthMgmtService.getInstance();

const invalidUserId = () => t('error.api.invalid-userId');

export const accountCommands: Handlers<'signin' | 'syncUser' | 'signOut' | 'userInfo' | 'deviceSetting'> = {
  signin: withRecord({ url: undefined }, async ({ type, hostUrl, systemType, accountId, domain }) => {
    // Another type, such as 'token', fails with an empty error and doesn't reach the service.
    if (type !== 'sso') return { success: false, error: '' };
    return service().signin({
      type,
      hostUrl: text(hostUrl),
      systemType: text(systemType) || undefined,
      accountId: text(accountId),
      domain: optional(domain, text),
    });
  }),

  syncUser: withRecord(
    { url: undefined },
    async ({ userId }) =>
      userId ? service().syncUser(text(userId)) : { success: false, error: invalidUserId() },
    invalidUserId,
  ),

  signOut: withRecord(
    {},
    async ({ userId }) => {
      if (!userId) return { success: false, error: invalidUserId() };
      const result = await service().signOut(text(userId));
      // An open request shows this user's data, and would go out in the name of whoever signs in next.
      if (result.success) CertManager.getInstance().closeDialog();
      return result;
    },
    invalidUserId,
  ),

  async userInfo(parameter) {
    // Only the value true asks for a refresh; 'true' or 1 gets the known users.
    const forceRefresh = isRecord(parameter) && parameter.forceRefresh === true;
    try {
      const users = UserInfoManager.getInstance();
      const userInfos = forceRefresh ? await users.getAll(true) : await users.getKnown();
      return { success: true, error: '', userInfos };
    } catch (error) {
      const reason = Misc.getErrMsg(error);
      // Its text is made for the user already.
      const isWhole = error instanceof Error && error.name === 'DeviceTokenLoadError';
      const text = isWhole ? reason : t('error.api.user-info-exception', { error: reason });
      return { success: false, error: text, userInfos: [] };
    }
  },

  async deviceSetting() {
    const settings = await DeviceManager.getInstance().getUsableDeviceSettings();
    // Having no usable registration counts as a failure, although nothing was thrown.
    if (settings.size === 0) {
      return { success: false, error: t('error.device-setting-not-found'), deviceSettings: [], tokenId: '' };
    }
    // Registrations can exist without a device token; the reply then succeeds with an empty
    // tokenId.
    const tokenId = TokenManager.getInstance().getDeviceToken()?.id ?? '';
    return { success: true, error: '', deviceSettings: [...settings.values()], tokenId };
  },
};
