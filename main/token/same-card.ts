import { CKR } from '../../platform/cryptoki/constants';
import { Pkcs11Error } from '../../platform/cryptoki/error';
import { t } from '../locales';
import { TokenInfo } from '../pkcs11/token-info';
import type { BaseToken } from './base-token';
import { hasSession } from './replace-token';

const GONE: readonly number[] = [CKR.TOKEN_NOT_PRESENT, CKR.DEVICE_REMOVED, CKR.SLOT_ID_INVALID];

/** Some devices have none, and some hide it. */
export const isSerialNumber = (text: string) => /[^0\s]/.test(text);

/**
 * A token's id and its slot name a place, and cards are swapped while a dialog is open or a request waits. Comes right
 * before whatever destroys or replaces a key: throws unless the card that was meant still lies there.
 */
export function assertSameCard(token: BaseToken): void {
  const isOther = token.calcHash(readCard(token)) !== token.hash;
  // Without serial numbers two cards look the same. But one that was pulled out has lost its session.
  const hadSession = token.removable && token.crypto?.initialized;
  const isUnsure = hadSession && !isSerialNumber(token.tokenInfo.serialNumber) && !hasSession(token);
  if (isOther || isUnsure) throw new Error(t('error.token-exchanged'));
}

/** Whether the card has left its place, or given it to another one. Not as long as that can't be told. */
export function hasLeft(token: BaseToken): boolean {
  try {
    assertSameCard(token);
    return false;
  } catch (error) {
    return !(error instanceof Pkcs11Error);
  }
}

/** Throws the text for the user when the card is gone, and a `Pkcs11Error` when it can't be told. */
function readCard({ handle, lib }: BaseToken): TokenInfo {
  try {
    return new TokenInfo(handle, lib);
  } catch (error) {
    if (!(error instanceof Pkcs11Error && GONE.includes(error.code))) throw error;
    throw new Error(t('error.ckr.device-removed'), { cause: error });
  }
}
