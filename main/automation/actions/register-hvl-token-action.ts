import { ActionType } from '../../../common/enums';
import { Action } from '../../../common/notice';
import type { Result } from '../../../common/result';
import { t } from '../../locales';
import { TokenMgmtService } from '../../token/token-mgmt-service';

/** Registers the software key store's token application with macOS. */
export class RegisterHVLTokenAction extends Action {
  override readonly titleId = 'action.title.hvltoken-register-required';
  override readonly messageId = 'action.msg.hvltoken-register-required';
  override readonly actionTitleId = 'action.actionTitle.hvltoken-register-required';
  override actionName = ActionType.RegisterHVLTokenAction;
  /** Of what the user is to do about the application, one notice stands at a time. */
  override uniqueId = ActionType.UpdateHVLTokenAction;
  override os = true;

  async execute(): Promise<Result> {
    const { success, error } = await TokenMgmtService.getInstance().registerToken('register');
    if (success) return { success, error: '' };
    return { success, error: error.trim() === '' ? t('action.reg-token.error.reg-fail') : error };
  }
}
