import { createHash } from 'node:crypto';

/** Forms the ids of providers and keys. */
export const ID_DIGEST = 'SHA-1';

/** A digest by its WebCrypto name, computed in this process. */
export function digest(name: string, data: Uint8Array): Buffer {
  return createHash(name.replace(/^SHA-/i, 'SHA')).update(data).digest();
}
