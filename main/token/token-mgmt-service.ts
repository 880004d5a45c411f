/*
 * Passes requests on to the token manager and adds what has to happen around some of them. A
 * refresh also reads the certificates again and tells the windows, an operation that replaces keys
 * is followed by an offer for the lost certificates, and the registration of the provider is
 * mirrored in the action status. No token is kept here: the manager is asked on each call, so a
 * token replaced meanwhile isn't used by mistake.
 */
import { ActionStatus, UserType } from '../../common/enums';
import type { Result } from '../../common/result';
import type { TokenRecord } from '../../common/token';
import type {
  BackupResult,
  RegistrationOption,
  ResetPinResult,
  RestoreResult,
} from '../../common/token-results';
import { ConfigManager } from '../core/config/config-manager';
import { Logger } from '../core/logger';
import { Misc } from '../core/misc';
import { once } from '../core/once';
import { Service } from '../core/service';
import type { BaseToken } from './base-token';
import { failed, succeeded } from './outcome';
import type { RestoreRequest } from './requests';
import { tokenHooks } from './token-hooks';
import { TokenManager } from './token-manager';

const log = Logger.getLogger('TokenMgmtService');

/** What the local API and the actions do with tokens. The token manager turns every failure into a result. */
export class TokenMgmtService extends Service {
  static override readonly getInstance = once(
    () => new TokenMgmtService(ConfigManager.getInstance().getServiceConfig('TokenMgmtService')),
  );

  getTokens(): TokenRecord[] {
    return this.manager.getTokens().map((token) => token.toJSON());
  }

  /** Throws when there is none. */
  getToken(tokenId: string): BaseToken {
    return this.manager.getToken(tokenId);
  }

  login(tokenId: string, userType: UserType, pin: string): Promise<Result> {
    return this.manager.login(tokenId, userType, pin);
  }

  logout(tokenId: string, userType: UserType): Promise<Result> {
    return this.manager.logout(tokenId, userType);
  }

  changePIN(tokenId: string, pin: string, newpin: string): Promise<Result> {
    // Always the user's own PIN, though the manager takes other user types too.
    return this.manager.changePIN(tokenId, pin, newpin, UserType.USER);
  }

  verifyPIN(tokenId: string, pin: string): Promise<Result> {
    return this.manager.verifyPIN(tokenId, pin);
  }

  resetPIN(
    tokenId: string,
    sopin: string,
    pin: string,
    label: string,
    keyAlgo?: string,
  ): Promise<ResetPinResult> {
    return this.replaceKeys(tokenId, () => this.manager.resetPIN(tokenId, sopin, pin, label, keyAlgo));
  }

  initToken(tokenId: string, sopin: string, pin: string, label: string): Promise<RestoreResult> {
    // Doesn't go through `replaceKeys`, unlike `resetPIN`: the operation refuses a token whose
    // status isn't UNINITIALIZED.
    return this.manager.initToken(tokenId, sopin, pin, label);
  }

  backupToken(tokenId: string, sopin: string, pin: string, pswd: string): Promise<BackupResult> {
    return this.manager.backupToken(tokenId, sopin, pin, pswd);
  }

  restoreToken(tokenId: string, request: RestoreRequest): Promise<RestoreResult> {
    return this.replaceKeys(tokenId, () => this.manager.restoreToken(tokenId, request));
  }

  async registerProvider(option: RegistrationOption): Promise<Result> {
    // Set before the wait, so that it can be seen while the installer runs. The manager answers
    // with a result even when the work throws, so the status doesn't stay at RUNNING.
    this.actionStatus = ActionStatus.RUNNING;
    const result = await this.manager.registerProvider(option);
    this.actionStatus = result.success ? ActionStatus.SUCCESS : ActionStatus.FAIL;
    return result;
  }

  registerToken(option: RegistrationOption): Promise<Result> {
    return this.manager.registerToken(option);
  }

  /** Everything anew, whether or not something was plugged in. */
  async refresh(): Promise<Result> {
    try {
      // Comes first, so that the refresh works on the tokens now present. If it throws, everything
      // below is skipped, the certificates included.
      await this.manager.checkRemovableTokens();
      log.info('refresh():Refresh Tokens');
      // A token that doesn't answer keeps nobody from reading the others.
      await this.manager.refresh().finally(async () => {
        // If this fails, no update is sent from here, and its error replaces one from the token
        // refresh.
        await tokenHooks.refreshCertificateService();
        this.manager.sendUpdate();
      });
      return succeeded();
    } catch (error) {
      log.error(`refresh():Caught Exception:${Misc.getErrMsg(error)}`);
      return failed(Misc.getErrMsg(error));
    }
  }

  /** What the token has lost is offered anew. */
  private async replaceKeys<T extends RestoreResult>(tokenId: string, work: () => Promise<T>): Promise<T> {
    const token = this.manager.tokens.get(tokenId);
    // Copied before the work starts, because afterwards the token may be another object or have
    // lost its certificates. An unknown id gives an empty list and an empty hash.
    const held = [...(token?.certificates.values() ?? [])];
    const hash = token?.hash ?? '';
    const result = await work();
    // A failure that leaves no token says nothing of its certificates.
    if (result.success || result.tokenId) {
      // A failure brings no keys. Those on the token can be of certificates that the user has deleted.
      const changed = result.success ? this.manager.tokens.get(result.tokenId) : undefined;
      // Not awaited, so the result doesn't wait for the offer, and an error in it is only logged.
      // After a success, `changed` is the token under the id in the result. A failure with
      // `tokenId` "CARDS-0" still makes the offer, but with `changed` undefined; one with an empty
      // `tokenId` makes none.
      tokenHooks
        .offerLost(held, hash, changed)
        .catch((error) => log.error(`replaceKeys():${Misc.getErrMsg(error)}`));
    }
    return result;
  }

  private get manager(): TokenManager {
    return TokenManager.getInstance();
  }
}
