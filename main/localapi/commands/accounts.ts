import { isRecord } from '../../../common/is-record';
import { Misc } from '../../core/misc';
import { t } from '../../locales';
import { DeviceManager } from '../../server/device/device-manager';
import { UserInfoManager } from '../../server/records/user-info-manager';
import { TokenManager } from '../../token/token-manager';
import type { Handlers } from './command';

export const accountCommands: Handlers<'userInfo' | 'deviceSetting'> = {
  async userInfo(parameter) {
    const forceRefresh = isRecord(parameter) && parameter.forceRefresh === true;
    try {
      const userInfos = await UserInfoManager.getInstance().getAll(forceRefresh);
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
    if (settings.size === 0) {
      return { success: false, error: t('error.device-setting-not-found'), deviceSettings: [], tokenId: '' };
    }
    const tokenId = TokenManager.getInstance().getDeviceToken()?.id ?? '';
    return { success: true, error: '', deviceSettings: [...settings.values()], tokenId };
  },
};
