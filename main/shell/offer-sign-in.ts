/*
 * Compares the first signIn entry of the configuration with the registrations on this computer and
 * posts or withdraws a notice accordingly. It can be called again after each change, because the
 * notice's unique id is derived from the account.
 */
import { ActionType } from '../../common/enums';
import { ActionFactory } from '../automation/actions/action-factory';
import { SignInAction } from '../automation/actions/sign-in-action';
import { ActionManager } from '../automation/notices/action-manager';
import { NotifyManager } from '../automation/notices/notify-manager';
import { ConfigManager } from '../core/config/config-manager';
import { DeviceManager } from '../server/device/device-manager';

/** Asks the user to sign in to the account that the administrator has named, as long as he hasn't. */
export async function offerSignIn(): Promise<void> {
  const { hostUrl, accountId, description } = ConfigManager.getInstance().getConfig().signIn?.[0] ?? {};
  if (!hostUrl || !accountId) {
    const store = NotifyManager.getInstance();
    // Found by prefix, since the entry that is gone can't tell for which account the notice was
    // made.
    for (const { uniqueId } of await store.getByUniquePrefix(ActionType.SignInAction)) {
      store.removeUnique(uniqueId!);
    }
    return;
  }
  const settings = [...(await DeviceManager.getInstance().getAllDeviceSettings()).values()];
  // Both must hold: a registration that is invalid, or valid for another account, still leads to
  // the notice.
  if (settings.some(({ valid, authSetting }) => valid && authSetting?.extAcctId === accountId)) return;
  const action = ActionFactory.create(ActionType.SignInAction);
  Object.assign(action, { actionParm: { accountId }, uniqueId: SignInAction.getUniqueId(accountId) });
  if (description) Object.assign(action, { messageId: '', message: description });
  // Not awaited, so the caller goes on before the notice is in the store.
  void ActionManager.getInstance().notify(action);
}
