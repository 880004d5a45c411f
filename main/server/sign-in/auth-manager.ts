import { IPCMessage } from '../../../common/ipc-message';
import type { Result } from '../../../common/result';
import { goOn } from '../../core/caller';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { once } from '../../core/once';
import { t } from '../../locales';
import { DeviceManager } from '../device/device-manager';
import { OAuth2Authenticator, type SignInStart } from './oauth2-authenticator';
import { signInHooks } from './sign-in-hooks';
import type { SignInParameter, UseCase } from './sign-in-parameter';

const log = Logger.getLogger('AuthManager');

const prepareKey = () =>
  DeviceManager.getInstance()
    .prepareKey()
    .catch((error) => log.warn(`prepareKey():${Misc.getErrMsg(error)}`));

/** Holds the one sign-in that waits for the browser's answer. Without a lock: see `AuthMgmtService`. */
export class AuthManager {
  static readonly getInstance = once(() => new AuthManager());
  private pending: OAuth2Authenticator | undefined;
  /** The latest that has succeeded. */
  private finished: OAuth2Authenticator | undefined;

  get isPending(): boolean {
    return this.pending !== undefined;
  }

  async showPage(): Promise<void> {
    await this.pending?.openPage();
  }

  /**
   * Takes the place of a sign-in that still waits. The answer has a `url` when the browser didn't open.
   * @param stop ends the wait for hosts that don't answer
   */
  async signin(parameter: SignInParameter, stop?: AbortSignal): Promise<SignInStart> {
    if (await isRejected(parameter.useCase)) return alreadySignedIn();
    let authenticator: OAuth2Authenticator;
    let start: SignInStart;
    try {
      authenticator = new OAuth2Authenticator(parameter);
      start = await goOn({ stop }, () => authenticator.signin());
    } catch (error) {
      return { success: false, error: Misc.getErrMsg(error) };
    }
    this.pending = authenticator;
    if (parameter.useCase !== 'SYNCUSER') void prepareKey();
    const { url, error } = start;
    if (!url) return { success: true, error: '' };
    await signInHooks.openDashboard();
    await signInHooks.tellLink(
      IPCMessage.create('AuthManager', { type: 'OpenLink', event: 'Failed', url, error }),
    );
    return { success: true, error, url };
  }

  /** Without a `useCase`, the answer had come before: people click twice in the browser. */
  async callback(url: URL): Promise<Result & { useCase?: UseCase }> {
    const { pending } = this;
    if (await isRejected(pending?.parameter.useCase)) {
      return this.finished?.isAnsweredBy(url) ? { success: true, error: '' } : alreadySignedIn();
    }
    if (!pending) return { success: false, error: t('error.auth.authenticator-not-found') };
    // Any page can send an answer. One that doesn't belong to the sign-in must not end it either.
    if (!pending.isAnsweredBy(url)) return { success: false, error: t('error.auth.state-mismatch') };
    signInHooks.setOverlay(true);
    try {
      const result = await pending.callback(url);
      if (result.success) this.finished = pending;
      return { ...result, useCase: pending.parameter.useCase ?? 'NEW' };
    } catch (error) {
      return { success: false, error: Misc.getErrMsg(error) };
    } finally {
      this.pending = undefined;
      signInHooks.setOverlay(false);
      await signInHooks.tellLink(IPCMessage.create('AuthManager', { type: 'OpenLink', event: 'Finish' }));
    }
  }
}

const alreadySignedIn = () => ({ success: false, error: t('error.user-already-signed-in') });

/** Nobody signs in beside a registration that holds. Throws the text for the user when one has expired. */
async function isRejected(useCase: UseCase = 'NEW'): Promise<boolean> {
  if (useCase !== 'NEW') return false;
  return (await DeviceManager.getInstance().getDeviceSetting()) !== undefined;
}
