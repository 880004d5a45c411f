/*
 * Computes SHAKE digests with node's hash functions; both providers pass the wanted length on to
 * `shake`.
 */
import { createHash } from 'node:crypto';
import * as core from 'webcrypto-core';

/** Tokens have no SHAKE digests, so these are computed in this process. */
async function shake(name: string, { length }: Required<core.ShakeParams>, data: ArrayBuffer) {
  // SHAKE has no fixed size, so the caller's `length` sets it; node counts `outputLength` in
  // bytes.
  const hash = createHash(name, { outputLength: length }).update(new Uint8Array(data)).digest();
  // The copy has a buffer of exactly the digest's size, whereas a `Buffer` may be a view into a
  // larger one.
  return new Uint8Array(hash).buffer;
}

export class Shake128Provider extends core.Shake128Provider {
  override readonly name = 'SHAKE128';

  onDigest(algorithm: Required<core.ShakeParams>, data: ArrayBuffer): Promise<ArrayBuffer> {
    return shake('shake128', algorithm, data);
  }
}

export class Shake256Provider extends core.Shake256Provider {
  override readonly name = 'SHAKE256';

  onDigest(algorithm: Required<core.ShakeParams>, data: ArrayBuffer): Promise<ArrayBuffer> {
    return shake('shake256', algorithm, data);
  }
}
