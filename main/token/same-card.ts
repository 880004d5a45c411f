import { t } from '../locales';
import { TokenInfo } from '../pkcs11/token-info';
import type { BaseToken } from './base-token';

/**
 * A token's id and its slot name a place, and cards are swapped while a dialog is open or a request waits. Comes right
 * before whatever destroys or replaces a key: throws unless the card that was meant still lies there.
 */
export function assertSameCard(token: BaseToken): void {
  const present = new TokenInfo(token.handle, token.lib);
  if (token.calcHash(present) !== token.hash) throw new Error(t('error.token-exchanged'));
}
