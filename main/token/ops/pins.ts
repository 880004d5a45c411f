import { UserType } from '../../../common/enums';
import type { Result } from '../../../common/result';
import type { TextKey } from '../../../common/text-key';
import { CKR } from '../../../platform/cryptoki/constants';
import { Pkcs11Error } from '../../../platform/cryptoki/error';
import type { Session } from '../../../platform/cryptoki/session';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { t } from '../../locales';
import type { Crypto } from '../../pkcs11/crypto';
import type { BaseToken } from '../base-token';
import { failed } from '../outcome';
import { assertSameCard } from '../same-card';
import { sendUpdate } from '../send-update';
import { withLoginTurn } from './check-pin';
import { runLocked } from './locked-work';
import { forgetLogin } from './login';

const log = Logger.getLogger('BaseToken');

export async function verifyPIN(token: BaseToken, pin: string): Promise<boolean> {
  // The library would not look at the PIN.
  if (token.loginUser !== UserType.UNKNOWN) return false;
  try {
    return (await token.login(UserType.USER, pin, true)).success;
  } catch (error) {
    log.error(`verifyPIN():Caught Exception = ${error}`);
    return false;
  }
}

/** A change that succeeds ends the login. */
export async function changePIN(
  token: BaseToken,
  pin: string,
  newpin: string,
  userType: UserType,
): Promise<Result> {
  const masked = [pin, newpin].map(Misc.toMaskedString);
  log.info(`changePIN():pin = ${masked[0]}, newpin = ${masked[1]}, userType = ${UserType[userType]}`);
  const { crypto } = token;
  if (!crypto) return failed('Session is not found');
  // The PIN window would ask for it and keep it to itself, and the change would spend a try on the empty one.
  if (!pin) return failed(pinValidationFailed(userType));
  void crypto.session; // Throws for a container that was never opened.
  const { value: success = false, error } = await runLocked(token, 'changePIN', async () => {
    log.info(`changePIN():logged on as ${UserType[token.loginUser]}`);
    // The library changes the PIN of whoever is logged in.
    await logOut(token);
    await logInForChange(token, userType, pin);
    try {
      await crypto.session.setPinAsync(pin, newpin);
    } catch (error) {
      if (!(await isPinChanged(token, userType, pin, newpin))) {
        // Beside the administrator nobody sees the user's keys or can log in.
        if (token.loginUser === UserType.SO) await token.logout(UserType.SO);
        throw error;
      }
    }
    const { success } = await token.logout(userType);
    // One that wanted a new PIN first had let nobody in, and wants none any more.
    if (!success) sendUpdate();
    return true;
  });
  return { success, error };
}

async function logOut(token: BaseToken): Promise<void> {
  if (token.loginUser === UserType.UNKNOWN) return;
  const { success, error } = await token.logout(token.loginUser);
  if (!success) throw new Error(error);
}

/** The card may have done the work although the call failed. Then it refuses the old PIN, which was right before. */
async function isPinChanged(
  token: BaseToken,
  userType: UserType,
  pin: string,
  newpin: string,
): Promise<boolean> {
  for (const each of [pin, newpin]) {
    try {
      await logOut(token);
      const { success } = await token.login(userType, each);
      sendUpdate();
      return success && each === newpin;
    } catch (error) {
      log.warn(`changePIN():${error}`);
      if (!(error instanceof Pkcs11Error && error.code === CKR.PIN_INCORRECT)) return false;
    }
  }
  return false;
}

export function pinValidationFailed(userType: UserType): string {
  return t('error.pin-validation-failed', { userType: userType === UserType.SO ? 'administrator' : 'user' });
}

/**
 * A token that wants a new PIN first refuses the login, and the change proves the old PIN itself. Without a login that
 * goes for the user's PIN alone.
 */
export async function logInForChange(token: BaseToken, userType: UserType, pin: string): Promise<void> {
  try {
    const { success, error } = await token.login(userType, pin, false);
    if (!success) throw new Error(error);
  } catch (error) {
    const isExpired = error instanceof Pkcs11Error && error.code === CKR.PIN_EXPIRED;
    if (!isExpired || userType !== UserType.USER) throw error;
  }
}

/** Destroys what is on the token. */
export async function initToken(
  token: BaseToken,
  sopin: string,
  pin: string,
  label: string,
): Promise<Result> {
  const masked = [sopin, pin].map(Misc.toMaskedString);
  log.info(`initToken():sopin = ${masked[0]}, pin = ${masked[1]}, label = ${label}`);
  const { crypto } = token;
  if (!crypto) return failed('Crypto is not set');
  const lengthError =
    checkLength(token, sopin, 'error.invalid-adminpin-length') ??
    checkLength(token, pin, 'error.invalid-userpin-length');
  if (lengthError) return failed(lengthError);

  const initialize = async () => {
    assertSameCard(token);
    crypto.slot.closeAll();
    forgetLogin(token);
    try {
      await crypto.slot.initToken(sopin, label);
    } catch (error) {
      const isLocked = error instanceof Pkcs11Error && error.code === CKR.PIN_LOCKED;
      throw isLocked ? new Error(t('error.admin-pin-locked')) : error;
    }
    crypto.open(true);
    await setUserPin(crypto, sopin, pin);
    return true;
  };
  const { value: success = false, error } = await runLocked(token, 'initToken', () =>
    withLoginTurn(token, initialize),
  );
  return { success, error };
}

function checkLength({ tokenInfo }: BaseToken, pin: string, textId: TextKey): string | undefined {
  const isFitting = pin.length >= tokenInfo.minPinLen && pin.length <= tokenInfo.maxPinLen;
  return isFitting ? undefined : `${t(textId)} ${pin.length}`;
}

async function setUserPin({ session }: Crypto, sopin: string, pin: string): Promise<void> {
  endLogin(session);
  await session.loginAsync(sopin, UserType.SO);
  try {
    await session.initPinAsync(pin);
  } catch (error) {
    endLogin(session);
    // The card may have done the work although the call failed.
    await session.loginAsync(pin, UserType.USER).catch(() => {
      throw error;
    });
  }
  endLogin(session);
}

/** The token is initialised by then, whatever becomes of this login. */
export function endLogin(session: Session): void {
  try {
    session.logout();
  } catch (error) {
    log.debug(`initToken():${error}`);
  }
}
