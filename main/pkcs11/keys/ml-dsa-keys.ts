/*
 * Reads ML-DSA keys from their encoded forms and writes private keys as PKCS#8. An OID picks the
 * parameter set, which fixes the length a public key must have. Private keys come in three inner
 * forms, and reading fills the seed, the expanded key or both, leaving the missing one empty.
 * Writing chooses the form by what is available, so what buildPKCS8 writes, fromPrivateKeyInfo can
 * read.
 */
import { type BaseBlock, fromBER, OctetString, Primitive, Sequence } from 'asn1js';
import type { PrivateKeyInfo } from 'pkijs';
import { Logger } from '../../core/logger';
import type { ParsedPublicKey } from '../../pki/parsed-public-key';
import { fromHex, octetString, privateKeyInfo, toHex, toPKCS8 } from './der';
import { PqcPrivateKey, PqcPublicKey } from './pqc-keys';
import { findByName, findByOid, ML_DSA_VARIANTS, PqcVariant } from './pqc-variants';

const RHO_LENGTH = 32;
const SEED_LENGTH = 32;

/** An ML-DSA parameter set. */
export class MLDSAVariant extends PqcVariant {
  static readonly variants = ML_DSA_VARIANTS;

  constructor(name: string) {
    // The lookup runs before super, which needs its result, and so may use only static members.
    const found = findByName(MLDSAVariant.variants, name);
    if (!found) throw new Error(`Unknown MLDSA variant name '${name}'`);
    super(found);
  }

  static getNameByOID(oid: string): string {
    const found = findByOid(MLDSAVariant.variants, oid);
    if (!found) throw new Error(`Unknown MLDSA variant OID '${oid}'`);
    return found.name;
  }

  static getByOID(oid: string): MLDSAVariant {
    return new MLDSAVariant(MLDSAVariant.getNameByOID(oid));
  }

  getT1ByteLength(): number {
    // Sets with a pre-hash report size 0; without the lower bound they would give -32. For
    // ML-DSA-65 it is 1952 - 32 = 1920.
    return Math.max(this.getKeySize() - RHO_LENGTH, 0);
  }
}

export class MLDSAPublicKey extends PqcPublicKey<MLDSAVariant> {
  constructor({ algorithm, keyBytes }: ParsedPublicKey) {
    super(MLDSAVariant.getByOID(algorithm), keyBytes);
    // Called only for its length check, which makes the constructor throw; the parts are cut again
    // whenever they are asked for.
    this.parseMLDSAPublicKey(keyBytes, this.variant);
  }

  // Both are parts of `publicKeyDataHex`, so they don't travel to the windows a second time.
  get rho(): Uint8Array {
    return this.parseMLDSAPublicKey(fromHex(this.publicKeyDataHex), this.variant).rho;
  }

  get t1(): Uint8Array {
    return this.parseMLDSAPublicKey(fromHex(this.publicKeyDataHex), this.variant).t1;
  }

  parseMLDSAPublicKey(bytes: Uint8Array, variant: MLDSAVariant): { rho: Uint8Array; t1: Uint8Array } {
    const expected = RHO_LENGTH + variant.getT1ByteLength();
    if (bytes.length !== expected) {
      throw new Error(
        `Invalid public key length. Expected ${expected} bytes for ${variant.name}, but got ${bytes.length}`,
      );
    }
    // Both parts are views into `bytes`, not copies.
    return { rho: bytes.subarray(0, RHO_LENGTH), t1: bytes.subarray(RHO_LENGTH) };
  }
}

interface MLDSAKeyData {
  seed?: Uint8Array;
  expandedKey?: Uint8Array;
}

/** `privateKeyDataHex` is the expanded key, empty when the file holds only the seed. */
export class MLDSAPrivateKey extends PqcPrivateKey<MLDSAVariant> {
  /** Empty when the file holds only the expanded key. */
  seedHex = '';

  static fromPrivateKeyInfo(info: PrivateKeyInfo): MLDSAPrivateKey {
    const key = new MLDSAPrivateKey(MLDSAVariant.getByOID(info.privateKeyAlgorithm.algorithmId));
    const { seed, expandedKey } = key.parsePrivateKeyData(info.privateKey.valueBlock.valueHexView);
    if (expandedKey) key.privateKeyDataHex = toHex(expandedKey);
    if (seed) key.seedHex = toHex(seed);
    return key;
  }

  /** One of the three forms of RFC 9881: "both", "seed" and "expandedKey". */
  parsePrivateKeyData(bytes: Uint8Array): MLDSAKeyData {
    const { offset, result } = fromBER(new Uint8Array(bytes));
    // fromBER reports a failure by the offset -1 instead of throwing.
    if (offset === -1) throw new Error('Failed to parse ML-DSA private key inner ASN.1');
    if (result instanceof Sequence) {
      const [seed, expandedKey, ...more] = result.valueBlock.value;
      // Exactly two OCTET STRINGs, seed first. Any other sequence falls through to the error at
      // the end.
      if (seed instanceof OctetString && expandedKey instanceof OctetString && more.length === 0) {
        return { seed: content(seed), expandedKey: content(expandedKey) };
      }
    } else if (result.idBlock.tagClass === 3 && result.idBlock.tagNumber === 0) {
      // Class 3 is context-specific, so this is the seed form. Its tag replaces that of the OCTET
      // STRING, hence no instanceof test.
      const seed = content(result);
      if (seed.length === SEED_LENGTH) return { seed };
      throw new Error(
        `Invalid ML-DSA seed length in [0] IMPLICIT: expected ${SEED_LENGTH}, got ${seed.length}`,
      );
    } else if (result instanceof OctetString) {
      return { expandedKey: content(result) };
    }
    throw new Error('Unsupported ML-DSA private key inner structure');
  }

  getSeed(): Uint8Array | undefined {
    return this.seedHex ? fromHex(this.seedHex) : undefined;
  }

  /** Base64 of the PKCS#8 form of what a token gave of the key. */
  static buildPKCS8(value: Uint8Array | undefined, oid: string, seed?: Uint8Array): string {
    // A seed of another length counts as absent: 31 bytes with a value give the expanded form,
    // without one an error.
    const hasSeed = seed?.length === SEED_LENGTH;
    const hasValue = value !== undefined && value.length > 0;
    let inner: BaseBlock;
    if (hasSeed && hasValue) inner = new Sequence({ value: [octetString(seed), octetString(value)] });
    else if (hasSeed)
      inner = new Primitive({ idBlock: { tagClass: 3, tagNumber: 0 }, valueHex: new Uint8Array(seed) });
    else if (hasValue) inner = octetString(value);
    else throw new Error('MLDSAPrivateKey.buildPKCS8: neither seed nor value is available');
    // Logs only which parts are present, not their bytes.
    Logger.getLogger('MLDSA').debug(`buildPKCS8():seed=${hasSeed} value=${hasValue}`);
    // An EC key passes its curve as the second argument; ML-DSA has no algorithm parameters.
    return toPKCS8(privateKeyInfo(oid, undefined, inner));
  }
}

function content(block: BaseBlock): Uint8Array {
  // The cast is needed because the block of the seed form isn't an OctetString, though it keeps
  // its bytes in the same field. The result is a copy.
  return new Uint8Array((block as OctetString).valueBlock.valueHexView);
}
