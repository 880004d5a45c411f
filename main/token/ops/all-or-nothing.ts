import { CKR } from '../../../platform/cryptoki/constants';
import { Pkcs11Error } from '../../../platform/cryptoki/error';
import type { TokenObject } from '../../../platform/cryptoki/token-object';
import { Logger } from '../../core/logger';
import type { BaseToken } from '../base-token';
import { assertSameCard } from '../same-card';

const log = Logger.getLogger('BaseToken');

const nameOf = ({ handle }: TokenObject) => handle.toString('hex');

/**
 * For whatever puts a key on a token, or another one in its place: first the new one whole, under a CKA_ID of its own,
 * then the old one's end. When any step fails, what is new under the CKA_ID goes again and what was there stays.
 * Where that fails too, because the card is gone, both are whole.
 */
export async function allOrNothing<T>(
  token: BaseToken,
  ckaId: Uint8Array,
  work: () => Promise<T>,
): Promise<T> {
  assertSameCard(token);
  const { session } = token.crypto!;
  const find = () => [...session.find({ id: ckaId, token: true })];
  const before = new Set(find().map(nameOf));
  try {
    return await work();
  } catch (error) {
    try {
      for (const object of find()) if (!before.has(nameOf(object))) session.destroy(object);
    } catch (failure) {
      log.warn(`allOrNothing():What is new stays, error = ${failure}`);
    }
    throw error;
  }
}

/** The card may have done the work although the call failed. Throws when the object is still there. */
export function destroyObject(object: TokenObject): void {
  try {
    object.session.destroy(object);
  } catch (error) {
    if (!isGone(object)) throw error;
  }
}

/** Throws when the card doesn't say. */
function isGone(object: TokenObject): boolean {
  try {
    return object.class === undefined;
  } catch (error) {
    if (error instanceof Pkcs11Error && error.code === CKR.OBJECT_HANDLE_INVALID) return true;
    throw error;
  }
}
