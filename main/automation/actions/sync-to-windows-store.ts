/*
 * Repeats the copy of a certificate from a YubiKey to the Windows store. The steps are in
 * `copyAgain`, which throws at the first one that fails; `execute` turns that error's text into
 * the result. A success may also bring a notification of the operating system.
 */
import { ActionType, NoticeType } from '../../../common/enums';
import { Action, Notice } from '../../../common/notice';
import type { Result } from '../../../common/result';
import { Misc } from '../../core/misc';
import { t } from '../../locales';
import { YubiKey } from '../../token/kinds/yubikey';
import { tokenHooks } from '../../token/token-hooks';
import { TokenManager } from '../../token/token-manager';
import { NotifyManager } from '../notices/notify-manager';

/** Copies a YubiKey's certificate into the Windows store once more. `actionParm` names the token and the certificate. */
export class SyncToWindowsStore extends Action {
  override readonly titleId = 'action.title.cert-sync-windowstore-failure';
  override readonly messageId = 'action.msg.cert-sync-windowstore-failure';
  override readonly actionTitleId = 'action.actionTitle.cert-sync-windowstore-failure';
  override actionName = ActionType.SyncToWindowsStore;
  /** Its poster names the place on the device too. */
  override uniqueId: string = ActionType.SyncToWindowsStore;
  override os = true;

  async execute(): Promise<Result> {
    try {
      await this.copyAgain();
      return { success: true, error: '' };
    } catch (error) {
      return { success: false, error: Misc.getErrMsg(error) };
    }
  }

  private async copyAgain(): Promise<void> {
    const { tokenId, certThumbPrint256 } = this.actionParm;
    if (!tokenId || !certThumbPrint256) throw new Error('tokenId and/or certThumbPrint256 is not set');
    const token = TokenManager.getInstance().getToken(String(tokenId));
    // A token of another kind gets the same text as an unavailable one. The `instanceof` also
    // narrows the type for the calls below.
    if (!token.available || !(token instanceof YubiKey)) {
      throw new Error(t('error.token-unavailable', { tokenId }));
    }
    const certificate = await token.findCertByThumbprint(String(certThumbPrint256));
    if (!certificate) throw new Error(t('error.cert-not-exist'));
    const { success, error } = await token.retrySync(certificate, certificate.ckaId, false);
    // A failure that comes back as a result becomes an error here, so that `execute` reports it
    // like a thrown one. An empty message is replaced by a general text.
    if (!success) throw new Error(error || t('sync-cert-os-store.sync-failed'));
    // The copy has succeeded by now: an open dashboard just means that no notification is sent.
    if (tokenHooks.isDashboardOpen()) return;
    NotifyManager.getInstance().sendOsNotification(
      Notice.create({
        type: NoticeType.Notification,
        titleId: 'notice.title.cert-sync-windowstore-success',
        messageId: 'notice.msg.cert-sync-windowstore-success',
        messageParm: { subject: certificate.getSubjectStr() },
      }),
    );
  }
}
