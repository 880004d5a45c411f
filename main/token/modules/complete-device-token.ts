import { UserType } from '../../../common/enums';
import { CKF, CKR, CKS } from '../../../platform/cryptoki/constants';
import { Pkcs11Error } from '../../../platform/cryptoki/error';
import { Logger } from '../../core/logger';
import type { Slot } from '../../pkcs11/slot';
import type { SlotSession } from '../../pkcs11/slot-session';
import { deriveSoPin, deriveUserPin } from '../kinds/device-pins';

const log = Logger.getLogger('HVSWModule');

/** One more wrong PIN would lock the token for good, or has. */
const SO_PIN_AT_RISK = CKF.SO_PIN_FINAL_TRY | CKF.SO_PIN_LOCKED;

/**
 * Gives the device token the PINs that follow from its serial number. It gets the number only when it is
 * initialised, so it starts with the PINs of an empty one; cut off in between, nobody could ever open it.
 */
export function completeDeviceToken(slot: Slot): void {
  const session = slot.open(CKF.SERIAL_SESSION | CKF.RW_SESSION);
  try {
    // Whoever is logged in knew the PIN.
    if (session.state === CKS.RW_PUBLIC_SESSION) setPins(slot, session);
  } finally {
    session.close();
  }
}

function setPins(slot: Slot, session: SlotSession): void {
  const { serialNumber } = slot.lib.C_GetTokenInfo(slot.handle);
  const soPin = deriveSoPin(serialNumber);
  const userPin = deriveUserPin(serialNumber);
  if (logIn(session, UserType.USER, userPin)) {
    session.logout();
    return;
  }
  const current = [deriveSoPin(''), soPin].find((pin) => {
    const isAtRisk = (slot.lib.C_GetTokenInfo(slot.handle).flags & SO_PIN_AT_RISK) !== 0;
    return !isAtRisk && logIn(session, UserType.SO, pin);
  });
  if (!current) throw new Error('The device token refuses its PINs');
  try {
    // The user's PIN comes last: once it is right, so is the other.
    if (current !== soPin) session.setPin(current, soPin);
    session.initPin(userPin);
    log.info('completeDeviceToken():The device token has its PINs');
  } finally {
    session.logout();
  }
}

/** False when the token refused the PIN. */
function logIn(session: SlotSession, userType: UserType, pin: string): boolean {
  try {
    session.login(pin, userType);
    return true;
  } catch (error) {
    const refusals: unknown[] = [CKR.PIN_INCORRECT, CKR.PIN_LOCKED, CKR.USER_PIN_NOT_INITIALIZED];
    if (error instanceof Pkcs11Error && refusals.includes(error.code)) return false;
    throw error;
  }
}
