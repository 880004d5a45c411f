import { CKR } from '../../platform/cryptoki/constants';
import { Pkcs11Error } from '../../platform/cryptoki/error';
import { t } from '../locales';
import { TokenInfo } from '../pkcs11/token-info';
import type { BaseToken } from './base-token';

const GONE: readonly number[] = [CKR.TOKEN_NOT_PRESENT, CKR.DEVICE_REMOVED, CKR.SLOT_ID_INVALID];

/**
 * A token's id and its slot name a place, and cards are swapped while a dialog is open or a request waits. Comes right
 * before whatever destroys or replaces a key: throws unless the card that was meant still lies there.
 */
export function assertSameCard(token: BaseToken): void {
  if (token.calcHash(readCard(token)) !== token.hash) throw new Error(t('error.token-exchanged'));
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
