import * as core from 'webcrypto-core';
import type { Crypto } from '../crypto';
import { toArrayBuffer, toBytes } from './bytes';

export class ShaCrypto {
  constructor(readonly container: Crypto) {}

  /** Bits of a hash. */
  static size({ name }: Algorithm): number {
    if (/^SHA-1$/i.test(name)) return 160;
    const [, bits] = /^SHA3?-(256|384|512)$/i.exec(name) ?? [];
    if (!bits) throw new Error('Unrecognized name');
    return Number(bits);
  }

  digest({ name }: Algorithm, data: BufferSource): ArrayBuffer {
    const mechanism = name.replace('-', '');
    return toArrayBuffer(this.container.session.createDigest(mechanism).once(toBytes(data)));
  }
}

export class Sha1Provider extends core.ProviderCrypto {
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
