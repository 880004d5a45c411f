/*
 * Whatever it is given, `parsePublicKey` returns undefined, so callers must cope without a key.
 */
import type * as pkijs from 'pkijs';

export interface Key {
  getKeySize(): number;
}

export function parsePublicKey(_spki: pkijs.PublicKeyInfo | undefined): Key | undefined {
  return undefined;
}
