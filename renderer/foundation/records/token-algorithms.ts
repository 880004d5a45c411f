import { KeyTypeStr } from '../../../common/enums';
import { isPostQuantum } from '../../../common/key-family';
import type { TokenMechanism } from '../../../common/token';

/** What a token can do, read from its mechanisms. Every list keeps their order. */

const CKF_ENCRYPT = 0x100;
const CKF_DIGEST = 0x400;
const CKF_SIGN = 0x800;

const KEY_PAIR_GENERATION: Record<string, KeyTypeStr> = {
  RSA_PKCS_KEY_PAIR_GEN: KeyTypeStr.RSA,
  EC_KEY_PAIR_GEN: KeyTypeStr.ECDSA,
  ML_DSA_KEY_PAIR_GEN: KeyTypeStr.ML_DSA,
  SLH_DSA_KEY_PAIR_GEN: KeyTypeStr.SLH_DSA,
};

/** The digests that signatures are offered with. */
const SIGNING_DIGESTS = ['SHA1', 'SHA256', 'SHA384', 'SHA512', 'SHA3_256', 'SHA3_384', 'SHA3_512'];

const PRE_HASH_DIGESTS = [
  'SHA224',
  'SHA256',
  'SHA384',
  'SHA512',
  'SHA3_224',
  'SHA3_256',
  'SHA3_384',
  'SHA3_512',
  'SHAKE128',
  'SHAKE256',
];

const FIPS_PRE_HASHES = ['HASH-ML-DSA-SHA512', 'HASH-SLH-DSA-SHA256', 'HASH-SLH-DSA-SHAKE128'];

export interface KeyTypeInfo {
  keyType: KeyTypeStr;
  minKeySize: number;
  maxKeySize: number;
}

const namesOf = (mechanisms: TokenMechanism[], flag: number) =>
  mechanisms.filter(({ flags }) => (flags & flag) !== 0).map(({ name }) => name);

const unique = (names: string[]) => [...new Set(names)];

export function keyTypeInfos(mechanisms: TokenMechanism[]): KeyTypeInfo[] {
  return mechanisms.flatMap(({ name, minKeySize, maxKeySize }) => {
    const keyType = KEY_PAIR_GENERATION[name];
    return keyType ? [{ keyType, minKeySize, maxKeySize }] : [];
  });
}

export function hashAlgorithms(mechanisms: TokenMechanism[]): string[] {
  const digests = namesOf(mechanisms, CKF_DIGEST).map((name) => (name === 'SHA_1' ? 'SHA1' : name));
  return digests.filter((name) => SIGNING_DIGESTS.includes(name));
}

export function signFamilies(mechanisms: TokenMechanism[], keyType: KeyTypeStr, isFips: boolean): string[] {
  const names = namesOf(mechanisms, CKF_SIGN);
  switch (keyType) {
    case KeyTypeStr.RSA:
      return unique(
        names.flatMap((name) => {
          if (name.endsWith('RSA_PKCS')) return 'RSAPKCS';
          return name.endsWith('RSA_PKCS_PSS') ? 'RSAPSS' : [];
        }),
      );
    case KeyTypeStr.ECDSA:
      return names.some((name) => name.startsWith('ECDSA')) ? ['ECDSA'] : [];
    case KeyTypeStr.ML_DSA:
    case KeyTypeStr.SLH_DSA: {
      const forms = [keyType, ...PRE_HASH_DIGESTS.map((digest) => preHashName(keyType, digest))];
      return names
        .map((name) => name.replaceAll('_', '-'))
        .filter((name) => forms.includes(name))
        .filter((name) => !isFips || name === keyType || FIPS_PRE_HASHES.includes(name));
    }
    case KeyTypeStr.DSA:
    case KeyTypeStr.UNKNOWN:
      return [];
  }
}

export function signAlgorithmName(digest: string, family: string, isPssWithSha3Supported: boolean): string {
  if (isPostQuantum(family)) {
    return PRE_HASH_DIGESTS.includes(digest) ? preHashName(family, digest) : family;
  }
  if (!SIGNING_DIGESTS.includes(digest)) return '';
  switch (family) {
    case 'RSAPKCS':
      return `${digest.toLowerCase()}WithRsaEncryption`;
    case 'RSAPSS':
      if (digest.startsWith('SHA3') && !isPssWithSha3Supported) return '';
      return `${digest.toLowerCase()}WithRSASSAPSS`;
    case 'ECDSA':
      return `ecdsaWith${digest.charAt(0)}${digest.slice(1).toLowerCase()}`;
    default:
      return '';
  }
}

export function rsaEncryptions(mechanisms: TokenMechanism[]): string[] {
  return namesOf(mechanisms, CKF_ENCRYPT).filter((name) => name === 'RSA_PKCS' || name === 'RSA_PKCS_OAEP');
}

const preHashName = (family: string, digest: string) => `HASH-${family}-${digest.replaceAll('_', '-')}`;
