import type { UserType } from '../../common/enums';
import type { Session } from '../../platform/cryptoki/session';
import type { Slot } from '../pkcs11/slot';
import type { TokenInfo } from '../pkcs11/token-info';

/** Asks the user for a PIN. */
export interface PinPad {
  /**
   * Logs the token in with what the user types, as often as it takes. True when the user gave up, and the
   * token is then as it was. Throws what no other PIN can mend.
   */
  loginPinPad(
    session: Session<Slot>,
    userType: UserType,
    tokenInfo: TokenInfo,
    tokenId: string,
  ): Promise<boolean>;
  /** A line for the next window. */
  setInfoMsg(text: string): void;
  clearInfoMsg(): void;
}

/** CKR_DEVICE_ERROR is how some tokens refuse a wrong PIN. */
const PIN_REFUSAL = /CKR_(PIN_(INCORRECT|INVALID|LEN_RANGE|LOCKED)|USER_PIN_|DEVICE_ERROR)/;

/** Whether another PIN can help. */
export function isPinRefusal(error: unknown): boolean {
  return PIN_REFUSAL.test(error instanceof Error ? error.message : String(error));
}
