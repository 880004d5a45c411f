import { TokenRegStatus, UserType } from '../../common/enums';
import type { Result } from '../../common/result';
import type { RegistrationOption, ResetPinResult, RestoreResult } from '../../common/token-results';
import { Logger } from '../core/logger';
import { Misc } from '../core/misc';
import { t } from '../locales';
import type { BaseToken } from './base-token';
import { HVLToken } from './kinds/hvl-token';
import { failed, succeeded } from './outcome';
import type { RestoreRequest } from './requests';
import { assertSameCard } from './same-card';
import { tokenHooks } from './token-hooks';
import type { TokenManager } from './token-manager';

/** The operations of the token manager that do more than call the token. What they throw becomes the result. */

const log = Logger.getLogger('TokenManager');

export async function verifyPIN(manager: TokenManager, tokenId: string, pin: string): Promise<Result> {
  const token = manager.getToken(tokenId);
  // No other work can take this login for its own and lose it. So none has to wait, nor does the check.
  if (pin) {
    const isRight = await token.provePin(UserType.USER, pin);
    return isRight ? succeeded() : failed(t('error.token-already-logged-in'));
  }
  // The PIN window logs in for everybody.
  return token.withLock(async () => {
    const result = await token.login(UserType.USER, pin);
    if (!result.success) return result;
    await token.logout(UserType.USER);
    return succeeded();
  });
}

export async function initToken(
  manager: TokenManager,
  tokenId: string,
  sopin: string,
  pin: string,
  label: string,
): Promise<RestoreResult> {
  const token = manager.getToken(tokenId);
  if (token.status !== 'UNINITIALIZED') throw new Error(t('error.token-already-initialized'));
  const newLabel = chooseLabel(token, label);
  const result = await token.initToken(sopin, pin, newLabel);
  return { ...result, ...(await findReloaded(manager, token, newLabel, result.error)) };
}

export async function resetPIN(
  manager: TokenManager,
  tokenId: string,
  sopin: string,
  pin: string,
  label: string,
  keyAlgo?: string,
): Promise<ResetPinResult & RestoreResult> {
  const token = manager.getToken(tokenId);
  // Already here: another card of this label would be found below, and its owner told of certificates that he lost.
  assertSameCard(token);
  const newLabel = chooseLabel(token, label);
  const result = await token.resetPIN(sopin, pin, newLabel, keyAlgo);
  return { ...result, ...(await findReloaded(manager, token, newLabel, result.error)) };
}

/**
 * The program tells the tokens of the software key store apart by their labels, so they keep them. So does a token that
 * is called as the program shows it: it may have no label.
 */
function chooseLabel(token: BaseToken, wanted: string): string {
  return token instanceof HVLToken || wanted === token.tokenInfo.label ? token.label : wanted;
}

/** The token has changed whatever its operation answered, so `success` stays as it was. */
async function findReloaded(
  manager: TokenManager,
  { keyStoreId, hash }: BaseToken,
  label: string,
  error: string,
): Promise<{ tokenId: string; error: string }> {
  try {
    const keyStore = manager.getKeyStore(keyStoreId);
    if (!keyStore) throw new Error(t('error.keystore-not-found'));
    await manager.load(keyStore);
    // Tokens of other key stores may bear the same label.
    const tokens = manager.findTokenByKeyStoreId(keyStoreId);
    const found =
      tokens.find((each) => each.hash === hash) ?? tokens.findLast((each) => each.label === label);
    if (!found) throw new Error(t('error.updated-token-not-found'));
    return { tokenId: found.id, error };
  } catch (failure) {
    log.error(`findReloaded():Caught Exception = ${failure}`);
    return { tokenId: '', error: error || Misc.getErrMsg(failure) };
  }
}

export async function restoreToken(
  manager: TokenManager,
  tokenId: string,
  request: RestoreRequest,
): Promise<RestoreResult> {
  const token = manager.getToken(tokenId);
  if (!(token instanceof HVLToken)) return { success: false, error: '', tokenId: '' };
  const result = await token.restoreToken(request);
  if (result.success) {
    await manager.postActions();
    await tokenHooks.reloadCertificates(token.hash);
    log.info('restoreToken():Success to restore');
  }
  return result;
}

export async function register(
  manager: TokenManager,
  what: 'registerProvider' | 'registerToken',
  option: RegistrationOption,
): Promise<Result> {
  const token = manager.getHVLToken();
  if (!token) return failed(what === 'registerToken' ? t('error.token-not-found') : '');
  const result = await token[what](option);
  if (result.success && (await token.getRegistrationStatus()) !== TokenRegStatus.NOT_INSTALLED) {
    await token.postActions();
  }
  return result;
}
