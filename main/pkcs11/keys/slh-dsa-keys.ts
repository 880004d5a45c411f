import { fromBER, OctetString } from 'asn1js';
import type { PrivateKeyInfo } from 'pkijs';
import { PQCAlgorithms } from '../../../common/pqc-algorithms';
import { CKP } from '../../../platform/cryptoki/constants';
import type { ParsedPublicKey } from '../../pki/parsed-public-key';
import { octetString, privateKeyInfo, toHex, toPKCS8 } from './der';
import { PqcPrivateKey, PqcPublicKey } from './pqc-keys';
import { variantsOf } from './pqc-variants';

/** An SLH-DSA parameter set (FIPS 205). */
export class SLHDSAVariant extends variantsOf(
  'SLHDSA',
  new Map([
    ['SLH-DSA-SHA2-128s', PQCAlgorithms.SLHDSA_SHA2_128s],
    ['SLH-DSA-SHA2-128f', PQCAlgorithms.SLHDSA_SHA2_128f],
    ['SLH-DSA-SHA2-192s', PQCAlgorithms.SLHDSA_SHA2_192s],
    ['SLH-DSA-SHA2-192f', PQCAlgorithms.SLHDSA_SHA2_192f],
    ['SLH-DSA-SHA2-256s', PQCAlgorithms.SLHDSA_SHA2_256s],
    ['SLH-DSA-SHA2-256f', PQCAlgorithms.SLHDSA_SHA2_256f],
    ['SLH-DSA-SHAKE-128s', PQCAlgorithms.SLHDSA_SHAKE_128s],
    ['SLH-DSA-SHAKE-128f', PQCAlgorithms.SLHDSA_SHAKE_128f],
    ['SLH-DSA-SHAKE-192s', PQCAlgorithms.SLHDSA_SHAKE_192s],
    ['SLH-DSA-SHAKE-192f', PQCAlgorithms.SLHDSA_SHAKE_192f],
    ['SLH-DSA-SHAKE-256s', PQCAlgorithms.SLHDSA_SHAKE_256s],
    ['SLH-DSA-SHAKE-256f', PQCAlgorithms.SLHDSA_SHAKE_256f],
    ['HASH-SLH-DSA-SHA2-128s-SHA256', PQCAlgorithms.HASH_SLHDSA_SHA2_128s_SHA256],
    ['HASH-SLH-DSA-SHA2-128f-SHA256', PQCAlgorithms.HASH_SLHDSA_SHA2_128f_SHA256],
    ['HASH-SLH-DSA-SHA2-192s-SHA512', PQCAlgorithms.HASH_SLHDSA_SHA2_192s_SHA256],
    ['HASH-SLH-DSA-SHA2-192f-SHA512', PQCAlgorithms.HASH_SLHDSA_SHA2_192f_SHA256],
    ['HASH-SLH-DSA-SHA2-256s-SHA512', PQCAlgorithms.HASH_SLHDSA_SHA2_256s_SHA256],
    ['HASH-SLH-DSA-SHA2-256f-SHA512', PQCAlgorithms.HASH_SLHDSA_SHA2_256f_SHA256],
    ['HASH-SLH-DSA-SHAKE-128s-SHAKE128', PQCAlgorithms.HASH_SLHDSA_SHAKE_128s_SHAKE128],
    ['HASH-SLH-DSA-SHAKE-128f-SHAKE128', PQCAlgorithms.HASH_SLHDSA_SHAKE_128f_SHAKE128],
    ['HASH-SLH-DSA-SHAKE-192s-SHAKE256', PQCAlgorithms.HASH_SLHDSA_SHAKE_192s_SHAKE128],
    ['HASH-SLH-DSA-SHAKE-192f-SHAKE256', PQCAlgorithms.HASH_SLHDSA_SHAKE_192f_SHAKE128],
    ['HASH-SLH-DSA-SHAKE-256s-SHAKE256', PQCAlgorithms.HASH_SLHDSA_SHAKE_256s_SHAKE128],
    ['HASH-SLH-DSA-SHAKE-256f-SHAKE256', PQCAlgorithms.HASH_SLHDSA_SHAKE_256f_SHAKE128],
  ]),
  {
    'SLH-DSA-SHA2-128s': { keySize: 32, parameterSet: CKP.SLH_DSA_SHA2_128S },
    'SLH-DSA-SHA2-128f': { keySize: 32, parameterSet: CKP.SLH_DSA_SHA2_128F },
    'SLH-DSA-SHA2-192s': { keySize: 48, parameterSet: CKP.SLH_DSA_SHA2_192S },
    'SLH-DSA-SHA2-192f': { keySize: 48, parameterSet: CKP.SLH_DSA_SHA2_192F },
    'SLH-DSA-SHA2-256s': { keySize: 64, parameterSet: CKP.SLH_DSA_SHA2_256S },
    'SLH-DSA-SHA2-256f': { keySize: 64, parameterSet: CKP.SLH_DSA_SHA2_256F },
    'SLH-DSA-SHAKE-128s': { keySize: 32, parameterSet: CKP.SLH_DSA_SHAKE_128S },
    'SLH-DSA-SHAKE-128f': { keySize: 32, parameterSet: CKP.SLH_DSA_SHAKE_128F },
    'SLH-DSA-SHAKE-192s': { keySize: 48, parameterSet: CKP.SLH_DSA_SHAKE_192S },
    'SLH-DSA-SHAKE-192f': { keySize: 48, parameterSet: CKP.SLH_DSA_SHAKE_192F },
    'SLH-DSA-SHAKE-256s': { keySize: 64, parameterSet: CKP.SLH_DSA_SHAKE_256S },
    'SLH-DSA-SHAKE-256f': { keySize: 64, parameterSet: CKP.SLH_DSA_SHAKE_256F },
  },
) {}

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
