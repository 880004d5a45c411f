import type { Slot } from '../pkcs11/slot';
import { BaseToken } from './base-token';

/** The token object of a slot with all that it can do. */
export function tokenOfSlot(slot: Slot): BaseToken {
  const token = slot.getToken();
  if (!(token instanceof BaseToken)) throw new Error(`Slot ${slot.index} has a token of another factory`);
  return token;
}
