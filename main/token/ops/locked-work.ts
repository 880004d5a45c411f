import { CKR } from '../../../platform/cryptoki/constants';
import { Pkcs11Error } from '../../../platform/cryptoki/error';
import type { TokenObject } from '../../../platform/cryptoki/token-object';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { t } from '../../locales';
import type { Crypto } from '../../pkcs11/crypto';
import type { Certificate } from '../../pki/certificate';
import type { BaseToken } from '../base-token';
import { loseLogin } from './login';

const log = Logger.getLogger('BaseToken');

/** What came of the work, or the text to show. */
type Outcome<T> = { value: T; error: '' } | { value?: undefined; error: string };

/** Works alone on the token. Never throws. `method` appears in the log. */
export async function runLocked<T>(
  token: BaseToken,
  method: string,
  work: () => Promise<T>,
): Promise<Outcome<T>> {
  const start = performance.now();
  let outcome: Outcome<T>;
  try {
    outcome = { value: await token.withLock(work), error: '' };
  } catch (error) {
    log.error(`${method}():Caught Exception = ${error}`);
    // A wrong PIN for one use of a key ends a card's login, and its library doesn't tell. The next use asks for the PIN.
    const isEnded = error instanceof Pkcs11Error && error.code === CKR.USER_NOT_LOGGED_IN;
    if (isEnded && token.loginSessionExpiration > 0) loseLogin(token);
    outcome = { error: Misc.getErrMsg(error) };
  }
  // Without the value: it may be a secret.
  const elapsed = (performance.now() - start).toFixed(2);
  log.info(`${method}():error = ${JSON.stringify(outcome.error)}, elapsed = ${elapsed} (ms)`);
  return outcome;
}

/** Makes sure that the user is logged in. */
export async function requireLogin(token: BaseToken, method: string): Promise<void> {
  const result = await token.loginByPinPad(method);
  if (!result.success) throw new Error(result.error);
}

export async function findKeyObject(
  token: BaseToken,
  crypto: Crypto,
  type: 'private' | 'public',
  certificate: Certificate,
): Promise<TokenObject> {
  const key = await token.findKeyByCert(type, certificate);
  if (!key && type === 'private') {
    assertLoggedIn(token);
    throw new Error(t('error.private-key-not-found'));
  }
  if (!key) throw new Error(t('error.public-key-not-found'));
  return (await crypto.keyStorage.getItem(key.id)).key;
}

/** Without a login a token shows no private keys, and one that has locked itself has lost none. */
export function assertLoggedIn({ crypto }: BaseToken): void {
  if (crypto?.isLoginRequired && !crypto.isLoggedIn) throw new Error(t('error.no-login-session'));
}
