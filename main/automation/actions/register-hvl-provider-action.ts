import { ActionType, NoticeType, TokenRegStatus } from '../../../common/enums';
import { Action } from '../../../common/notice';
import type { Result } from '../../../common/result';
import { t } from '../../locales';
import { TokenManager } from '../../token/token-manager';
import { TokenMgmtService } from '../../token/token-mgmt-service';
import { noticeSurface } from '../notices/notice-surface';
import { NotifyManager } from '../notices/notify-manager';

/** Registers the software key store's provider with Windows. */
export class RegisterHVLProviderAction extends Action {
  override readonly titleId = 'action.title.hvlprovider-register-required';
  override readonly messageId = 'action.msg.hvlprovider-register-required';
  override readonly actionTitleId = 'action.actionTitle.hvlprovider-register-required';
  override actionName = ActionType.RegisterHVLProviderAction;
  /** Of what the user is to do about the provider, one notice stands at a time. */
  override uniqueId = ActionType.UpdateHVLProviderAction;
  override os = true;

  async execute(): Promise<Result> {
    const status = await readStatus();
    if (status === TokenRegStatus.INSTALLED_LATEST) return { success: true, error: '' };
    const { success, error } = await TokenMgmtService.getInstance().registerProvider('register');
    if (success) return { success, error: '' };
    return { success, error: error.trim() === '' ? await this.explain(status) : error };
  }

  private async explain(earlier: TokenRegStatus | undefined): Promise<string> {
    if (earlier === TokenRegStatus.OUTDATED_REQ_CLEAN) {
      if ((await readStatus()) === earlier) return t('action.upg-provider.error.unreg-fail');
      const version = await noticeSurface.getPackagedVersion('hvlprovider');
      // The old provider is gone: from now on the token's page is the place to go.
      NotifyManager.notifyMessage({
        type: NoticeType.Notification,
        titleId: 'notice.title.prov-reg-failed',
        messageId: 'notice.msg.prov-reg-failed',
        messageParm: { version },
        uniqueId: this.uniqueId,
      });
    }
    return t('action.reg-provider.error.reg-fail');
  }
}

async function readStatus(): Promise<TokenRegStatus | undefined> {
  return TokenManager.getInstance().getHVLToken()?.getRegistrationStatus();
}
