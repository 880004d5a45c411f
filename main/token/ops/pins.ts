import { UserType } from '../../../common/enums';
import type { Result } from '../../../common/result';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { t } from '../../locales';
import type { Crypto } from '../../pkcs11/crypto';
import type { BaseToken } from '../base-token';
import { failed } from '../outcome';
import { tokenHooks } from '../token-hooks';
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
  void crypto.session; // Throws for a container that was never opened.
  const { value: success = false, error } = await runLocked(token, 'changePIN', async () => {
    log.info(`changePIN():logged on as ${UserType[token.loginUser]}`);
    if (token.loginUser !== userType) {
      // The library changes the PIN of whoever is logged in.
      if (token.loginUser !== UserType.UNKNOWN) await token.logout(token.loginUser);
      const login = await token.login(userType, pin, true);
      if (!login.success) throw new Error(login.error);
    }
    crypto.session.setPin(pin, newpin);
    await token.logout(userType);
    tokenHooks.sendUpdate();
    return true;
  });
  return { success, error };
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

  const { value: success = false, error } = await runLocked(token, 'initToken', async () => {
    crypto.slot.closeAll();
    forgetLogin(token);
    crypto.slot.initToken(sopin, label);
    crypto.open(true);
    setUserPin(crypto, sopin, pin);
    return true;
  });
  return { success, error };
}

function checkLength({ tokenInfo }: BaseToken, pin: string, textId: string): string | undefined {
  const isFitting = pin.length >= tokenInfo.minPinLen && pin.length <= tokenInfo.maxPinLen;
  return isFitting ? undefined : `${t(textId)} ${pin.length}`;
}

function setUserPin({ session }: Crypto, sopin: string, pin: string): void {
  const endLogin = () => {
    try {
      session.logout();
    } catch (error) {
      log.debug(`initToken():${error}`);
    }
  };
  endLogin();
  session.login(sopin, UserType.SO);
  try {
    session.initPin(pin);
  } catch (error) {
    endLogin();
    throw error;
  }
  session.logout();
}
