/*
 * Computes SHA digests on the token. Each provider differs from the first only in its name;
 * `onDigest` passes the algorithm to a `ShaCrypto`, which opens a digest operation in the
 * container's session and feeds it all the data at once.
 */
import * as core from 'webcrypto-core';
import type { Crypto } from '../crypto';
import { toArrayBuffer, toBytes } from './bytes';

const HASH_BITS: Record<string, number> = {
  'SHA-1': 160,
  'SHA-256': 256,
  'SHA3-256': 256,
  'SHA-384': 384,
  'SHA3-384': 384,
  'SHA-512': 512,
  'SHA3-512': 512,
};

export class ShaCrypto {
  constructor(readonly container: Crypto) {}

  /** Bits of a hash. */
  static size({ name }: Algorithm): number {
    // Names are matched without regard to case, so 'sha-256' gives 256 too. An unknown name
    // throws, which keeps an undefined size out of the callers' arithmetic.
    const bits = HASH_BITS[name.toUpperCase()];
    if (!bits) throw new Error('Unrecognized name');
    return bits;
  }

  digest({ name }: Algorithm, data: BufferSource): ArrayBuffer {
    // Token mechanisms are spelled without the hyphen: 'SHA-256' becomes 'SHA256'.
    const mechanism = name.replace('-', '');
    return toArrayBuffer(this.container.session.createDigest(mechanism).once(toBytes(data)));
  }
}

export class Sha1Provider extends core.ProviderCrypto {
  /**
   * Typed as `string`, since the literal type would forbid the subclasses their own names.
   */
  readonly name: string = 'SHA-1';
  readonly usages = [];
  readonly crypto: ShaCrypto;

  constructor(readonly container: Crypto) {
    super();
    this.crypto = new ShaCrypto(container);
  }

  override async onDigest(algorithm: Algorithm, data: ArrayBuffer): Promise<ArrayBuffer> {
    return this.crypto.digest(algorithm, data);
  }
}

export class Sha256Provider extends Sha1Provider {
  override readonly name = 'SHA-256';
}

export class Sha384Provider extends Sha1Provider {
  override readonly name = 'SHA-384';
}

export class Sha512Provider extends Sha1Provider {
  override readonly name = 'SHA-512';
}
