import { type AnyReply, COMMAND_PATH } from '../../../common/commands';
import { UserType } from '../../../common/enums';
import { isRecord } from '../../../common/is-record';
import { CKF } from '../../../platform/cryptoki/constants';
import { waitForCalls } from '../../../platform/cryptoki/running-calls';
import { Lock } from '../../core/lock';
import { Misc } from '../../core/misc';
import { t } from '../../locales';
import type { BaseToken } from '../../token/base-token';
import { isMadeByYubico } from '../../token/ops/yubikey-slots';
import { TokenManager } from '../../token/token-manager';

const { USER_PIN_FINAL_TRY, SO_PIN_FINAL_TRY } = CKF;

/** The commands that try a PIN, and the flags that say when such a PIN has one try left. */
const TRIED_PINS: Record<string, (parameter: Record<string, unknown>, token: BaseToken) => number> = {
  // A YubiKey checks the user's PIN for the security officer too.
  login: ({ userType }, { slotInfo }) =>
    userType === UserType.SO && !isMadeByYubico(slotInfo) ? SO_PIN_FINAL_TRY : USER_PIN_FINAL_TRY,
  verifypin: () => USER_PIN_FINAL_TRY,
  changepin: () => USER_PIN_FINAL_TRY,
  resetpin: () => SO_PIN_FINAL_TRY,
  initToken: () => SO_PIN_FINAL_TRY,
  backupToken: () => SO_PIN_FINAL_TRY | USER_PIN_FINAL_TRY,
};

/** Under a token's id. Side by side, many wrong PINs would all find several tries left. */
const lock = new Lock();

/**
 * Any web page can send PINs, and a token whose PINs are both locked has lost its keys for good. So the last try
 * belongs to the program's own windows.
 */
export function sparingLastTry(
  command: string,
  parameter: unknown,
  run: () => Promise<AnyReply>,
): Promise<AnyReply> {
  const triedPins = TRIED_PINS[command.slice(COMMAND_PATH.length)];
  if (!triedPins || !isRecord(parameter)) return run();
  const { tokenId } = parameter;
  // Without a PIN the program asks for it in a window of its own.
  if (typeof tokenId !== 'string' || !(parameter.pin || parameter.sopin)) return run();
  const refuse = (error: string) => ({ success: false, command, error });
  return lock.acquire(tokenId, async () => {
    const token = TokenManager.getInstance().tokens.get(tokenId);
    // The command might wait until there is one, and try the PIN on it unseen.
    if (!token) return refuse(t('error.no-token-found', { ksIds: tokenId }));
    // It would answer only after the call that runs, and hold up everything until then.
    await waitForCalls(token.lib);
    try {
      token.tokenInfo.update();
    } catch (error) {
      return refuse(Misc.getErrMsg(error));
    }
    const isLastTry = (token.tokenInfo.flags & triedPins(parameter, token)) !== 0;
    return isLastTry ? refuse(t('error.ckr.pin-last-try')) : run();
  });
}
