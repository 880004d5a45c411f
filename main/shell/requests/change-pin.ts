import { UserType } from '../../../common/enums';
import type { Unchecked } from '../../../common/unchecked';
import type { PinChangeRequest } from '../../../common/window-request';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import type { BaseToken } from '../../token/base-token';
import { removePinStatusFile } from '../../token/kinds/pin-status';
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
  // Alone: the proof ends the login that other work may be using.
  await token.withLock(async () => {
    for (const change of changes) await prove(token, change);
  });
  for (const { label, oldPin, newPin, userType: who } of changes) {
    const { success, error } = await token.changePIN(oldPin, newPin, who);
    if (!success) throw new Error(`Failed to change ${label} PIN: ${error}`);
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
