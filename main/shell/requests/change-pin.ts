import { UserType } from '../../../common/enums';
import type { Unchecked } from '../../../common/unchecked';
import type { PinChangeRequest } from '../../../common/window-request';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { t } from '../../locales';
import type { BaseToken } from '../../token/base-token';
import { findPinStatusFile, removePinStatusFile } from '../../token/kinds/pin-status';
import { logInForChange, pinValidationFailed } from '../../token/ops/pins';
import { isPinRefusal } from '../../token/pin-pad';
import { sendUpdate } from '../../token/send-update';

const log = Logger.getLogger('IPCHandleTokenCommand');

interface PinChange {
  /** "SO" or "User". */
  label: string;
  userType: UserType;
  oldPin: string;
  newPin: string;
}

/** Changes one PIN, or both. Every present PIN is proved before the first one changes. */
export async function changePin(token: BaseToken, parameter: Unchecked<PinChangeRequest>): Promise<void> {
  const { userType } = parameter;
  const isBoth = userType === 'UserAndSO';
  const changes = isBoth
    ? [readChange('SO', UserType.SO, parameter), readChange('User', UserType.USER, parameter)]
    : [readChange(String(userType), userType === 'SO' ? UserType.SO : UserType.USER, parameter)];
  for (const { oldPin, userType: who } of changes) if (!oldPin) throw new Error(pinValidationFailed(who));
  const mustChange = isBoth && findPinStatusFile(token.label) !== undefined;
  if (mustChange && changes.some(({ oldPin, newPin }) => oldPin === newPin)) {
    throw new Error(t('error.pin-rules.unchanged'));
  }
  // Alone: the proof ends the login that other work may be using.
  await token.withLock(async () => {
    for (const change of changes) await prove(token, change);
  });
  let earlier: PinChange | undefined;
  for (const change of changes) {
    const { success, error } = await token.changePIN(change.oldPin, change.newPin, change.userType);
    if (!success) {
      throw new Error(`Failed to change ${change.label} PIN: ${error}${await takeBack(token, earlier)}`);
    }
    earlier = change;
  }
  if (isBoth) removePinStatusFile(token.label);
}

function readChange(label: string, userType: UserType, parameter: Unchecked<PinChangeRequest>): PinChange {
  const [oldPin, newPin] =
    userType === UserType.SO
      ? [parameter.soUserOldPin, parameter.soUserNewPin]
      : [parameter.userOldPin, parameter.userNewPin];
  if (typeof oldPin !== 'string' || typeof newPin !== 'string') {
    throw new Error(`${label} old and new PINs are required`);
  }
  return { label, userType, oldPin, newPin };
}

/** Gives what the user must know: the token's rules may refuse a PIN that it had before. */
async function takeBack(token: BaseToken, change: PinChange | undefined): Promise<string> {
  if (!change) return '';
  const { success } = await token.changePIN(change.newPin, change.oldPin, change.userType);
  return success ? '' : ` ${t('error.admin-pin-changed')}`;
}

async function prove(token: BaseToken, { userType, oldPin }: PinChange): Promise<void> {
  try {
    if (token.loginUser !== UserType.UNKNOWN) await token.logout(token.loginUser);
    await logInForChange(token, userType, oldPin);
    await token.logout(userType);
  } catch (error) {
    log.error(`changePin():${Misc.getErrMsg(error)}`);
    // The attempt has ended the user's login.
    sendUpdate();
    if (!isPinRefusal(error)) throw error;
    throw new Error(pinValidationFailed(userType));
  }
}
