import { fromHex, octetString, toDer, toHex } from './der';
import { Key } from './key';
import type { PqcVariant } from './pqc-variants';

/** What the key records of both post-quantum families have in common. */

export abstract class PqcPublicKey<Variant extends PqcVariant> extends Key {
  /** The raw key. */
  readonly publicKeyDataHex: string;

  constructor(
    readonly variant: Variant,
    keyBytes: Uint8Array,
  ) {
    super();
    this.publicKeyDataHex = toHex(keyBytes);
  }

  value(): string {
    return this.publicKeyDataHex;
  }

  /** The raw key in an OCTET STRING. */
  octedValue(): string {
    return toHex(toDer(octetString(fromHex(this.publicKeyDataHex))));
  }

  override getKeySize(): number {
    return this.variant.getKeySize();
  }
}

export abstract class PqcPrivateKey<Variant extends PqcVariant> extends Key {
  privateKeyDataHex = '';

  constructor(readonly variant: Variant) {
    super();
  }

  getPrivateKeyValue(): Uint8Array {
    return fromHex(this.privateKeyDataHex);
  }

  getParameterSet(): number {
    return this.variant.getParameterSet();
  }
}
