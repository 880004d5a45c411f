import { isDeepStrictEqual } from 'node:util';
import { desktop } from '../../platform/desktop';
import type { DesktopWindow } from '../../platform/desktop/types';
import { type Caller, currentCaller, currentTurn, latestTurn } from '../core/caller';
import { Logger } from '../core/logger';
import { Misc } from '../core/misc';
import { onLanguageChange, t } from '../locales';
import { ProfileManager } from '../server/records/profile-manager';
import { UserInfoManager } from '../server/records/user-info-manager';
import { certOpsHooks } from './certops-hooks';
import { OPERATION_TEXTS } from './operation-texts';
import type { OperationType } from './types';

const log = Logger.getLogger('CertManager');

const WIDTH = 480;
const HEIGHT = 400;

export interface OperationPage {
  type: OperationType;
  profileIds: readonly string[];
  /** The id of the web service's record of the certificate, or nothing. */
  hksCertId: string;
  onClosed?: () => void;
}

/** The one window in which the user enrolls, renews, recovers or resumes a certificate. */
export class OperationWindow {
  window: DesktopWindow | undefined;
  /** The window, while the operation works that the user has begun there. */
  busyWindow: DesktopWindow | undefined;
  /** Who has asked for what it shows. */
  opener: Caller | undefined;
  /** Its page, and the latest request that had come by the time it showed. */
  private shown: { query: object; turn: number } | undefined;

  /**
   * Shows the operation's page. A window that is open already changes its page alone: its title stays, and so does
   * who hears of its end.
   */
  async open({ type, profileIds, hksCertId, onClosed }: OperationPage): Promise<boolean> {
    const opener = currentCaller();
    const query = {
      target: 'enroll',
      type,
      profileIds: profileIds.join(','),
      ...(hksCertId && { hksCertId }),
      // A page that may not replace every key.
      ...(opener.replaceable !== undefined && { opener: 'page' }),
    };
    // He clicks again where nothing shows yet. Loaded anew, the page would lose what he has begun there by now.
    if (this.shown && currentTurn() <= this.shown.turn && isDeepStrictEqual(query, this.shown.query))
      return true;
    // The page shows what it finds in the caches.
    const profiles = ProfileManager.getInstance().getAll(true);
    if (type === 'enroll') void readUser(profileIds[0]);
    await profiles;
    // He may have begun something there meanwhile.
    if (this.focusBusy()) return true;
    this.opener = opener;
    const { showDevTools } = certOpsHooks;
    const window = this.window ?? this.create(type, showDevTools, onClosed);
    const shown = { query, turn: Number.POSITIVE_INFINITY };
    this.shown = shown;
    void window.load(query).then(() => {
      shown.turn = latestTurn();
    });
    if (showDevTools) window.openDevTools();
    this.resize();
    window.focus();
    return true;
  }

  /** False when the window is free. Another page would take the place of the result that the user waits for. */
  focusBusy(): boolean {
    const isBusy = this.window !== undefined && this.window === this.busyWindow;
    if (isBusy) this.window?.focus();
    return isBusy;
  }

  resize(width = WIDTH, height = HEIGHT): void {
    this.window?.setSize(width, height);
    this.window?.center();
  }

  close(): void {
    this.window?.close();
    this.forget();
  }

  private forget(): void {
    this.window = undefined;
    this.shown = undefined;
  }

  private create(type: OperationType, devTools: boolean, onClosed?: () => void): DesktopWindow {
    const title = t(OPERATION_TEXTS[type].windowTitle);
    const window = desktop().openWindow({ title, width: WIDTH, height: HEIGHT, dialog: true, devTools });
    this.window = window;
    window.on(
      'closed',
      onLanguageChange(() => window.setTitle(t(OPERATION_TEXTS[type].windowTitle))),
    );
    window.on('closed', () => {
      if (this.window === window) this.forget();
      onClosed?.();
    });
    return window;
  }
}

/**
 * The page asks for no certificate while the user's record lacks what belongs into it. But it doesn't wait for the record:
 * the windows hear of a new one.
 */
async function readUser(profileId = ''): Promise<void> {
  try {
    const profiles = await ProfileManager.getInstance().getAll(false, false);
    const profile = profiles.find(({ id }) => id === profileId);
    await UserInfoManager.getInstance().getCurrentByAccountId(profile?.accountId ?? '', true);
  } catch (error) {
    log.warn(`readUser():${Misc.getErrMsg(error)}`);
  }
}
