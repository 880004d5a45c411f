import { fromBER, OctetString } from 'asn1js';
import type { PrivateKeyInfo } from 'pkijs';
import type { ParsedPublicKey } from '../../pki/parsed-public-key';
import { octetString, privateKeyInfo, toHex, toPKCS8 } from './der';
import { PqcPrivateKey, PqcPublicKey } from './pqc-keys';
import { findByName, findByOid, PqcVariant, SLH_DSA_VARIANTS } from './pqc-variants';

/** An SLH-DSA parameter set. */
export class SLHDSAVariant extends PqcVariant {
  static readonly variants = SLH_DSA_VARIANTS;

  constructor(name: string) {
    const found = findByName(SLHDSAVariant.variants, name);
    if (!found) throw new Error(`Unknown SLHDSA variant name '${name}'`);
    super(found);
  }

  static getNameByOID(oid: string): string {
    const found = findByOid(SLHDSAVariant.variants, oid);
    if (!found) throw new Error(`Unknown SLHDSA variant OID '${oid}'`);
    return found.name;
  }

  static getByOID(oid: string): SLHDSAVariant {
    return new SLHDSAVariant(SLHDSAVariant.getNameByOID(oid));
  }
}

export class SLHDSAPublicKey extends PqcPublicKey<SLHDSAVariant> {
  constructor({ algorithm, keyBytes }: ParsedPublicKey) {
    super(SLHDSAVariant.getByOID(algorithm), keyBytes);
  }
}

export class SLHDSAPrivateKey extends PqcPrivateKey<SLHDSAVariant> {
  static fromPrivateKeyInfo(info: PrivateKeyInfo): SLHDSAPrivateKey {
    const key = new SLHDSAPrivateKey(SLHDSAVariant.getByOID(info.privateKeyAlgorithm.algorithmId));
    key.privateKeyDataHex = toHex(key.parsePrivateKeyData(info.privateKey.valueBlock.valueHexView));
    return key;
  }

  /** The standard stores the bare key, this program wraps it in one more OCTET STRING. */
  parsePrivateKeyData(bytes: Uint8Array): Uint8Array {
    // A bare key may read like an OCTET STRING by chance, so its length decides first.
    if (bytes.length === 2 * this.variant.getKeySize()) return bytes;
    const { offset, result } = fromBER(new Uint8Array(bytes));
    const isWrapped = result instanceof OctetString && offset === bytes.length;
    return isWrapped ? new Uint8Array(result.valueBlock.valueHexView) : bytes;
  }

  /** Base64 of the PKCS#8 form. The key stands in one OCTET STRING more than RFC 9909 has: stored files do so. */
  static buildPKCS8(value: Uint8Array, oid: string): string {
    return toPKCS8(privateKeyInfo(oid, undefined, octetString(value)));
  }
}
