import { UserType } from '../../common/enums';
import type { PinMessage, Sender } from '../../common/ipc-message';
import { isRecord } from '../../common/is-record';
import type { Unchecked } from '../../common/unchecked';
import { CKF, CKR } from '../../platform/cryptoki/constants';
import { Pkcs11Error } from '../../platform/cryptoki/error';
import { isBusy, waitForCalls } from '../../platform/cryptoki/running-calls';
import type { Session } from '../../platform/cryptoki/session';
import { desktop } from '../../platform/desktop';
import type { DesktopWindow } from '../../platform/desktop/types';
import { type Caller, currentCaller, currentTurn, latestTurn } from '../core/caller';
import { ConfigManager } from '../core/config/config-manager';
import { toLogText } from '../core/log-text';
import { Logger } from '../core/logger';
import { Misc } from '../core/misc';
import { asksAgain, forgetWindows, mayOpenWindow } from '../core/page-rests';
import { waitForEnd } from '../core/program';
import { onLanguageChange, t } from '../locales';
import type { Slot } from '../pkcs11/slot';
import type { TokenInfo } from '../pkcs11/token-info';
import type { BaseToken } from '../token/base-token';
import { endRefusedLogin } from '../token/ops/login';
import { isPinRefusal } from '../token/pin-pad';
import { assertSameCard } from '../token/same-card';
import { sendUpdate } from '../token/send-update';
import { tokenOfSlot } from '../token/token-of-slot';
import { AppContext } from './app-context';
import { leaveOpen } from './left-windows';
import { PinState } from './pin-state';

const log = Logger.getLogger('PINDialog');

const WIDTH = 580;
const HEIGHT = 360;
const HEIGHT_WITH_INFO = 430;

/** The window holds up all other work on its token. */
const LONGEST_SILENCE_MS = 600_000;
const LOOK_MS = 1000;
/** By then the second click of a double click has fallen, and given the keyboard back to the page. */
const SECOND_CLICK_MS = 700;

const LOGGED_IN_ALREADY: unknown[] = [CKR.USER_ALREADY_LOGGED_IN, CKR.USER_ANOTHER_ALREADY_LOGGED_IN];

const SENDER: Sender = 'PinPad';

/** How it has ended that somebody was asked for his PIN. */
type End =
  | 'logged in'
  /** Nobody waits for the login any more. */
  | 'page gone'
  /** By the user, or by the end of the program. */
  | 'closed'
  /** Nobody has answered. */
  | 'silent';

/** Asks for a token's PIN in a window of its own, as often as it takes. The PIN goes straight into the login. */
export class PINDialog {
  private static info: { text: string; caller: Caller } | undefined;
  /** Those that are open: tokens don't wait for each other. */
  static readonly windows = new Set<DesktopWindow>();
  /** With their windows, those that wait for a login. */
  private static readonly waiting = new Map<PINDialog, DesktopWindow>();
  /** By token hash, the latest request that had come when the user refused, or when nobody answered. */
  private static readonly refusals = new Map<string, { turn: number; silence?: Error }>();

  private loginSuccess = false;
  private failure: unknown;
  /** The token has refused a PIN. */
  private isRefused = false;
  /** The user has pressed "Close" or Escape. */
  private isCanceled = false;
  /** Nobody has answered. */
  private silence: Error | undefined;
  /** The latest PIN on its way. */
  private checking: Promise<void> | undefined;
  private lastAnswerMs = performance.now();
  private readonly caller = currentCaller();
  private readonly state: PinState;
  private infoMsg = '';

  private constructor(
    private readonly session: Session<Slot>,
    private readonly userType: UserType,
    private readonly token: TokenInfo,
    private readonly tokenId: string,
  ) {
    this.state = new PinState(token, tokenId, userType, this.caller);
  }

  /** True when the user gave up, false after a login. */
  static loginPinPad(
    session: Session<Slot>,
    userType: UserType,
    tokenInfo: TokenInfo,
    tokenId: string,
  ): Promise<boolean> {
    return new PINDialog(session, userType, tokenInfo, tokenId).login();
  }

  /** A line above the token's data, in the next window of this caller only. */
  static setInfoMsg(text: string): void {
    PINDialog.info = { text, caller: currentCaller() };
  }

  static clearInfoMsg(): void {
    PINDialog.info = undefined;
  }

  private async login(): Promise<boolean> {
    const { caller, state } = this;
    const token = tokenOfSlot(this.session.slot);
    await waitForCalls(token.lib);
    if (caller.gone?.aborted) return true;
    const refusal = PINDialog.refusals.get(token.hash);
    // Whoever refuses once has refused all that had come by then, but for what he asked for himself.
    if (refusal && caller.kind !== 'user' && currentTurn() <= refusal.turn) return giveUp(refusal.silence);
    assertSameCard(token);
    // Since the token was loaded, wrong PINs may have locked it.
    this.token.update();
    if (caller.kind === 'schedule' && (state.isLocked || state.isSpared)) throw new Error(state.lockedText);
    if (!mayOpenWindow(caller)) throw new Error(t('error.asked-too-often'));
    const end = await this.ask(token);
    if (end !== 'logged in' && this.isRefused && this.userType === UserType.CONTEXT_SPECIFIC) {
      await endRefusedLogin(token);
    }
    switch (end) {
      case 'logged in':
        forgetWindows(caller);
        return false;
      case 'page gone':
        return true;
      case 'closed':
      case 'silent':
        PINDialog.refusals.set(token.hash, { turn: latestTurn(), silence: this.silence });
        // A check takes a refusal for an answer until the next day.
        if (caller.kind === 'schedule' && end === 'closed' && !this.isCanceled) await waitForEnd();
        if (state.isLocked || state.isSpared) throw new Error(state.lockedText);
        return giveUp(this.silence);
    }
  }

  /** Throws when the login can't succeed, whatever the PIN. */
  private async ask(token: BaseToken): Promise<End> {
    const { caller, tokenId } = this;
    if (PINDialog.info?.caller === caller) {
      this.infoMsg = PINDialog.info.text;
      PINDialog.clearInfoMsg();
    }
    const { infoMsg } = this;
    const { label, manufacturerID } = this.token;
    log.debug(`ask():${JSON.stringify({ label, manufacturerID, tokenId, infoMsg })}`);

    const window = desktop().openWindow({
      title: 'Token Logon',
      width: WIDTH,
      height: infoMsg === '' ? HEIGHT : HEIGHT_WITH_INFO,
      dialog: true,
      devTools: AppContext.getInstance().showDevToolsOnPinPad,
    });
    PINDialog.windows.add(window);
    PINDialog.waiting.set(this, window);
    AppContext.getInstance().setOverlay(true);
    const stopListening = desktop().listen('pin', (message, sender) =>
      sender === window ? this.answer(message, window) : undefined,
    );
    window.on(
      'closed',
      onLanguageChange(() => void this.load(window)),
    );
    window.on('closed', stopListening);
    const stopWatching = this.watch(window, token);
    const isOver = new Promise<void>((resolve) => {
      window.on('closed', resolve);
      caller.gone?.addEventListener('abort', () => resolve());
    });
    let isShown = false;
    let secondLook: NodeJS.Timeout | undefined;
    void this.load(window).then(() => {
      if (window.isDestroyed) return;
      isShown = true;
      window.focus();
      // Once only, and not for a page that asks again: it must not keep the keyboard from everything else.
      if (asksAgain(caller)) return;
      secondLook = setTimeout(() => {
        if (!desktop().isDialogFocused) window.focus();
      }, SECOND_CLICK_MS);
    });
    await isOver;
    clearTimeout(secondLook);
    stopWatching();
    PINDialog.windows.delete(window);
    PINDialog.waiting.delete(this);
    AppContext.getInstance().setOverlay(false);
    // The user may have closed it while the right PIN was on its way.
    await this.checking;
    if (this.failure) throw this.failure;
    if (this.loginSuccess) return 'logged in';
    if (window.isDestroyed) return this.silence ? 'silent' : 'closed';
    if (isShown) {
      leaveOpen(window, PINDialog.windows);
      // Without its field.
      void this.load(window);
    } else {
      window.close();
    }
    return 'page gone';
  }

  private load(window: DesktopWindow): Promise<void> {
    const { label, manufacturerID } = this.token;
    const { flags, isSpared, lockedText } = this.state;
    const takesPin = this.isAwaited && !isSpared;
    return window.load({
      target: 'pinpad',
      locale: ConfigManager.getInstance().getConfig().setting.locale,
      tokenId: this.tokenId,
      tokenLabel: label,
      manufacturerID,
      tokenState: String(takesPin ? flags : flags | CKF.USER_PIN_LOCKED),
      lockedMsg: this.isAwaited ? lockedText : t('pin-pad.asker-gone'),
      infoMsg: this.infoMsg,
    });
  }

  /** Somebody waits for the login. */
  private get isAwaited(): boolean {
    return !this.caller.gone?.aborted;
  }

  /** Closes the window once nobody gives an answer, or none helps. */
  private watch(window: DesktopWindow, token: BaseToken): () => void {
    const close = () => window.close();
    const look = setInterval(() => {
      if (performance.now() - this.lastAnswerMs > LONGEST_SILENCE_MS) {
        this.silence = new Error(t('error.pin-not-entered', { label: this.token.label }));
        return close();
      }
      if (isBusy(token.lib)) return;
      try {
        assertSameCard(token);
      } catch (error) {
        // The card may be busy: the next look tells.
        if (error instanceof Pkcs11Error) return;
        this.failure = error;
        close();
      }
    }, LOOK_MS);
    return () => clearInterval(look);
  }

  private async answer(message: unknown, window: DesktopWindow): Promise<void> {
    log.debug(`answer():${toLogText(message)}`);
    this.lastAnswerMs = performance.now();
    const { event, from, parameter } = isRecord(message) ? message : {};
    if (event !== 'authentication' || from !== SENDER || !isRecord(parameter)) {
      log.error(`answer():Ignoring a message of the PIN window, event=${event}, from=${from}`);
      return;
    }
    const { cancel, pin }: Unchecked<PinMessage> = parameter;
    if (cancel === true || typeof pin !== 'string' || pin === '') {
      this.isCanceled = true;
      window.close();
      return;
    }
    if (!this.isAwaited) return;
    this.checking = this.check(pin, window);
    await this.checking;
  }

  private async check(pin: string, window: DesktopWindow): Promise<void> {
    const token = tokenOfSlot(this.session.slot);
    // Others may have tried meanwhile.
    await waitForCalls(token.lib);
    this.state.refresh();
    if (this.state.isSpared) return this.load(window);
    try {
      // Beside somebody else the library lets nobody in. A key that asks for the PIN once more needs his login.
      const { loginUser } = token;
      const isOther = loginUser !== UserType.UNKNOWN && loginUser !== this.userType;
      if (isOther && this.userType !== UserType.CONTEXT_SPECIFIC) await token.logout(loginUser);
      const { success, error } = await token.login(this.userType, pin, true);
      // A token that another caller has logged in meanwhile is what this window was opened for.
      if (!success && token.loginUser !== this.userType) throw new Error(error);
    } catch (error) {
      if (!LOGGED_IN_ALREADY.includes((error as { code?: unknown } | undefined)?.code)) {
        log.info(`answer():login failed: ${Misc.getErrMsg(error)}`);
        this.state.learnFrom(error);
        if (isPinRefusal(error)) {
          this.isRefused = true;
          if (this.state.isSpared) await this.load(window);
          else window.send('recvpin', failureText(error), this.state.flags);
        } else {
          this.failure = error;
          window.close();
          // A token that wants a new PIN first is offered one.
          sendUpdate();
        }
        return;
      }
    }
    this.loginSuccess = true;
    this.shareLogin(token.loginSessionValidity);
    window.close();
    // The operation that needed the login may come from elsewhere, or fail: the windows would go on showing a lock.
    sendUpdate();
  }

  /** Other work may wait for the same login. Its windows close before the keyboard comes to them. */
  private shareLogin(validity: number): void {
    // Some tokens, and some keys, want the PIN each time.
    if (validity === 0 || this.userType === UserType.CONTEXT_SPECIFIC) return;
    for (const [other, window] of PINDialog.waiting) {
      if (other.tokenId !== this.tokenId || other.userType !== this.userType) continue;
      other.loginSuccess = true;
      window.close();
    }
  }
}

/** Nobody has refused what nobody has answered. */
function giveUp(silence: Error | undefined): true {
  if (silence) throw silence;
  return true;
}

/** The window reads the PKCS#11 name in the message, which an error alone keeps out of its JSON text. */
function failureText(error: unknown): string {
  const message = error instanceof Error ? error.message : String(error);
  return JSON.stringify({ ...(error as object), message });
}
