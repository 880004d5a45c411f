import type { DeviceSetting } from '../../../common/device-setting';
import { ActionType } from '../../../common/enums';
import { IPCMessage } from '../../../common/ipc-message';
import { uniqueActionId } from '../../../common/notice';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { notices } from '../../core/notices';
import { t } from '../../locales';
import { deviceHooks } from './device-hooks';

const log = Logger.getLogger('DeviceManager');

/** A date that can't be read never expires. */
export function checkExpired({ cert }: DeviceSetting): boolean {
  if (!cert) throw new Error(t('error.device-cert-not-found'));
  return Date.now() > Date.parse(cert.notAfter);
}

/** Also asks the user to sign in again when a registration in force has expired. One notice stands for each user. */
export function checkExpiredAndNotify(setting: DeviceSetting, notifyToOs = false): boolean {
  const expired = checkExpired(setting);
  if (!setting.valid) return expired;
  if (!expired) {
    // It may have been the clock that was wrong.
    notices.removeUnique(uniqueActionId(ActionType.ReauthenticateAction, setting.userId));
    return false;
  }
  const action = notices.createAction(ActionType.ReauthenticateAction, setting.userId);
  notices.post(Object.assign(action, { actionParm: { deviceId: setting.id }, os: notifyToOs }));
  if (deviceHooks.isDashboardOpen()) {
    tellWindows(setting).catch((error) =>
      log.warn(`checkExpiredAndNotify():The windows were not told: ${Misc.getErrMsg(error)}`),
    );
  }
  return expired;
}

async function tellWindows({ id: deviceId, userId }: DeviceSetting): Promise<void> {
  const { name: userName } = await deviceHooks.getCachedUser(userId);
  const news = { type: 'Device', event: 'Expired', userName, deviceId } as const;
  await deviceHooks.sendToWindows(IPCMessage.create('DeviceManager', news));
}
