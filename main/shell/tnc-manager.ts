import { IPCMessage } from '../../common/ipc-message';
import { desktop } from '../../platform/desktop';
import type { DesktopWindow } from '../../platform/desktop/types';
import { Logger } from '../core/logger';
import { Manager } from '../core/manager';
import { Misc } from '../core/misc';
import { once } from '../core/once';
import { onLanguageChange, t } from '../locales';
import { ProfileManager } from '../server/records/profile-manager';
import { AppContext } from './app-context';
import { IPCClient } from './ipc-client';

const log = Logger.getLogger('TncManager');

const WINDOW_WIDTH = 600;
const WINDOW_HEIGHT = 410;

/** The one window with the terms and conditions of a profile. */
export class TncManager extends Manager {
  static readonly getInstance = once(() => new TncManager());

  dialog: DesktopWindow | undefined;
  /** What the user has chosen in the open window. Closing it without a choice declines. */
  acceptedTnc = false;

  /** An open window shows its page anew. Only who has opened it hears of its end. */
  async openDialog(
    profileId: string,
    type?: string,
    closeCallback?: (accepted: boolean) => void,
  ): Promise<boolean> {
    if (!profileId) throw new Error('Profile id is required to open TNC dialog.');
    const profile = await ProfileManager.getInstance().get(profileId);
    if (!profile) throw new Error(t('error.profile-not-found'));
    if (profile.policy.requireAdobeTnc !== true) {
      throw new Error('This profile does not require Terms and Conditions.');
    }
    const { showDevTools } = AppContext.getInstance();
    const window = this.dialog ?? this.create(showDevTools, closeCallback);
    await window.load({ target: 'termsAndConditions', ...(type && { type }) });
    if (showDevTools) window.openDevTools();
    this.reSizeDialog();
    window.focus();
    return true;
  }

  closeDialog(): boolean {
    if (!this.dialog) log.debug('closeDialog():No window is open');
    this.dialog?.close();
    return true;
  }

  reSizeDialog(width = WINDOW_WIDTH, height = WINDOW_HEIGHT): void {
    this.dialog?.setSize(width, height);
    this.dialog?.center();
  }

  private create(devTools: boolean, closeCallback?: (accepted: boolean) => void): DesktopWindow {
    const title = t('window.title.tnc');
    const size = { width: WINDOW_WIDTH, height: WINDOW_HEIGHT };
    const window = desktop().openWindow({ title, ...size, dialog: true, devTools });
    this.dialog = window;
    window.on(
      'closed',
      onLanguageChange(() => window.setTitle(t('window.title.tnc'))),
    );
    window.on('closed', () => {
      const tncAccepted = this.acceptedTnc;
      this.dialog = undefined;
      this.acceptedTnc = false;
      IPCClient.send(
        IPCMessage.create('TncManager', { type: 'Tnc', event: 'AcceptDecline', tncAccepted }),
      ).catch((error) => log.error(`create():${Misc.getErrMsg(error)}`));
      closeCallback?.(tncAccepted);
    });
    return window;
  }
}
