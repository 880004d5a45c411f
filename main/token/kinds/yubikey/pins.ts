/*
 * Logs in as security officer, initialises the token and resets the device. The first two work
 * through the session in `token.crypto`, the reset through the external program. The reset is a
 * chain in which each step builds on the PIN or key that the one before left on the device, so the
 * first failure ends it.
 */
import { UserType } from '../../../../common/enums';
import type { Result } from '../../../../common/result';
import type { TextKey } from '../../../../common/text-key';
import type { ResetPinResult } from '../../../../common/token-results';
import { Misc } from '../../../core/misc';
import { t } from '../../../locales';
import { withLoginTurn } from '../../ops/check-pin';
import { runLocked } from '../../ops/locked-work';
import { forgetLogin, requireUser } from '../../ops/login';
import { endLogin } from '../../ops/pins';
import { failed, succeeded } from '../../outcome';
import { assertSameCard } from '../../same-card';
import type { YubiKey } from '../yubikey';
import { getYubikeyManagerPath, needAlgorithm, YkmanCmd, type YkmanInput } from './manager-program';

const MAX_MANAGEMENTKEY = 64;

/** The device checks the same PIN for the security officer, and opens the management key with it. */
export async function loginByPinPad(token: YubiKey): Promise<Result> {
  if (!token.crypto) return failed('Session is not available');
  if (!token.id.includes('YUBIKEY')) return failed('Token is not YubiKey');
  return requireUser(token, token.crypto.session, UserType.SO);
}

/** Unlike other tokens it sets no PIN: the device keeps those that it has. */
export async function initToken(token: YubiKey, sopin: string, pin: string, label: string): Promise<Result> {
  const { crypto, tokenInfo } = token;
  if (!crypto) return failed('Crypto is not available');
  const { minPinLen, maxPinLen } = tokenInfo;
  const refuse = (key: TextKey, { length }: string) => failed(`${t(key)} ${length}`);
  // The two values share the lower limit but not the upper: with a range of 6 to 8, 48 characters
  // pass here and would fail as a user PIN.
  if (!isWithin(sopin, minPinLen, MAX_MANAGEMENTKEY)) return refuse('error.invalid-adminpin-length', sopin);
  if (!isWithin(pin, minPinLen, maxPinLen)) return refuse('error.invalid-userpin-length', pin);
  const initialize = async () => {
    // Checked inside the lock and the login turn, directly before the device is changed, since the
    // card could have been swapped during the wait.
    assertSameCard(token);
    // PKCS#11 refuses to initialise a token while sessions are open. What the token remembers of
    // its login goes with them, and a new session is opened afterwards.
    crypto.slot.closeAll();
    forgetLogin(token);
    await crypto.slot.initToken(sopin, label);
    crypto.open(true);
    endLogin(crypto.session);
    return true;
  };
  // Work that ends without a value counts as failed, with the reason in `error`.
  const { value: success = false, error } = await runLocked(token, 'initToken', () =>
    withLoginTurn(token, initialize),
  );
  return { success, error };
}

/**
 * Both limits are included. The length is that of a JavaScript string, in UTF-16 units and not in
 * bytes.
 */
export const isWithin = ({ length }: string, min: number, max: number) => length >= min && length <= max;

/** Destroys what is on the device, and gives it a new PIN and a new management key. */
export async function resetPIN(
  token: YubiKey,
  userPin: string,
  algo: string | undefined,
): Promise<ResetPinResult> {
  let managementKey = '';
  // Reads `managementKey` when called: failures before the key is generated return an empty
  // string, later ones the new key.
  const refuse = (error: string) => ({ ...failed(error), managementKey });
  if (!getYubikeyManagerPath()) return refuse(t('error.yubikey.yubikey-manager-not-installed'));
  try {
    // `buildArguments` checks this again, but only after the reset, when a wrong name would come
    // too late.
    needAlgorithm(algo);
    // Before the reset: a PIN that the device won't take must not cost its keys.
    token.validatePin(userPin);
    assertSameCard(token);
    const run = (command: YkmanCmd, input?: YkmanInput) => token.runYkmanCmd(command, input);
    if (!(await run(YkmanCmd.RESET)).success) return refuse(t('error.yubikey.reset-failed'));
    // The reset has brought back the default PIN, which this command gives as the current one.
    if (!(await run(YkmanCmd.CHANGE_PIN, { userPin })).success) {
      return refuse(t('error.yubikey.change-pin-failed'));
    }
    const generated = await run(YkmanCmd.GENERATE_MGMKEY, { algo });
    // Takes the hex digits after the label, so `Generated management key: 0a1b` gives `0a1b`.
    const mgmkey = /Generated management key:\s*([\da-f]+)/i.exec(generated.stdout)?.[1];
    if (!generated.success || !mgmkey) return refuse(t('error.yubikey.generate-management-key-failed'));
    // Stored before the next step, so that the caller learns the key even if the protection fails.
    managementKey = mgmkey;
    // The PIN here is already the new one, so this can't come before `CHANGE_PIN`.
    const isProtected = await run(YkmanCmd.ENABLE_PIN_PROTECTION, { algo, mgmkey, userPin });
    if (!isProtected.success) return refuse(t('error.yubikey.enable-pin-protection-failed'));
    return { ...succeeded(), managementKey };
  } catch (error) {
    return refuse(Misc.getErrMsg(error));
  }
}
