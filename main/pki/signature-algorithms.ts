import { DigestAlgorithms, SignatureAlgorithms } from '../../common/algorithm-oids';
import { PQCAlgorithms } from '../../common/pqc-algorithms';
import { MechanismEnum } from '../../platform/cryptoki/constants';
import { Logger } from '../core/logger';
import { DIGESTS } from '../pkcs11/keys/signing-digests';

/**
 * Signature algorithms between their three forms: the name of profiles and requests, the OID of certificates
 * and the PKCS#11 mechanism. Names are compared in upper case.
 */

const logger = Logger.getLogger('PKIUtils');

type SignatureAlgoType = 'RSA' | 'RSAPSS' | 'ECDSA' | 'ML-DSA' | 'SLH-DSA' | 'unknown';

/** The digests of pre-hash algorithms, by the spelling in which the algorithms' names end. */
export const PRE_HASH_MECHANISMS: ReadonlyMap<string, MechanismEnum> = new Map([
  ['SHA224', MechanismEnum.SHA224],
  ['SHA256', MechanismEnum.SHA256],
  ['SHA384', MechanismEnum.SHA384],
  ['SHA512', MechanismEnum.SHA512],
  ['SHA3-224', MechanismEnum.SHA3_224],
  ['SHA3-256', MechanismEnum.SHA3_256],
  ['SHA3-384', MechanismEnum.SHA3_384],
  ['SHA3-512', MechanismEnum.SHA3_512],
  ['SHAKE128', MechanismEnum.SHAKE_128_KEY_DERIVATION],
  ['SHAKE256', MechanismEnum.SHAKE_256_KEY_DERIVATION],
]);

type NameRow = [name: string, mechanism: MechanismEnum, type: SignatureAlgoType];

const NAME_ROWS: readonly NameRow[] = [
  // Raw mechanisms sign a digest made elsewhere, so they name no way to verify a signature.
  ['RSA_PKCS', MechanismEnum.RSA_PKCS, 'unknown'],
  ['RSA_PKCS_PSS', MechanismEnum.RSA_PKCS_PSS, 'unknown'],
  ['ECDSA', MechanismEnum.ECDSA, 'unknown'],
  ['SHA1WITHRSAENCRYPTION', MechanismEnum.SHA1_RSA_PKCS, 'RSA'],
  ['SHA224WITHRSAENCRYPTION', MechanismEnum.SHA224_RSA_PKCS, 'RSA'],
  ['SHA256WITHRSAENCRYPTION', MechanismEnum.SHA256_RSA_PKCS, 'RSA'],
  ['SHA384WITHRSAENCRYPTION', MechanismEnum.SHA384_RSA_PKCS, 'RSA'],
  ['SHA512WITHRSAENCRYPTION', MechanismEnum.SHA512_RSA_PKCS, 'RSA'],
  ['SHA3_224WITHRSAENCRYPTION', MechanismEnum.SHA3_224_RSA_PKCS, 'RSA'],
  ['SHA3_256WITHRSAENCRYPTION', MechanismEnum.SHA3_256_RSA_PKCS, 'RSA'],
  ['SHA3_384WITHRSAENCRYPTION', MechanismEnum.SHA3_384_RSA_PKCS, 'RSA'],
  ['SHA3_512WITHRSAENCRYPTION', MechanismEnum.SHA3_512_RSA_PKCS, 'RSA'],
  ['SHA1WITHRSASSAPSS', MechanismEnum.SHA1_RSA_PKCS_PSS, 'RSAPSS'],
  ['SHA224WITHRSASSAPSS', MechanismEnum.SHA224_RSA_PKCS_PSS, 'RSAPSS'],
  ['SHA256WITHRSASSAPSS', MechanismEnum.SHA256_RSA_PKCS_PSS, 'RSAPSS'],
  ['SHA384WITHRSASSAPSS', MechanismEnum.SHA384_RSA_PKCS_PSS, 'RSAPSS'],
  ['SHA512WITHRSASSAPSS', MechanismEnum.SHA512_RSA_PKCS_PSS, 'RSAPSS'],
  ['SHA3_224WITHRSASSAPSS', MechanismEnum.SHA3_224_RSA_PKCS_PSS, 'RSAPSS'],
  ['SHA3_256WITHRSASSAPSS', MechanismEnum.SHA3_256_RSA_PKCS_PSS, 'RSAPSS'],
  ['SHA3_384WITHRSASSAPSS', MechanismEnum.SHA3_384_RSA_PKCS_PSS, 'RSAPSS'],
  ['SHA3_512WITHRSASSAPSS', MechanismEnum.SHA3_512_RSA_PKCS_PSS, 'RSAPSS'],
  ['ECDSAWITHSHA1', MechanismEnum.ECDSA_SHA1, 'ECDSA'],
  ['ECDSAWITHSHA224', MechanismEnum.ECDSA_SHA224, 'ECDSA'],
  ['ECDSAWITHSHA256', MechanismEnum.ECDSA_SHA256, 'ECDSA'],
  ['ECDSAWITHSHA384', MechanismEnum.ECDSA_SHA384, 'ECDSA'],
  ['ECDSAWITHSHA512', MechanismEnum.ECDSA_SHA512, 'ECDSA'],
  ['ECDSAWITHSHA3_224', MechanismEnum.ECDSA_SHA3_224, 'ECDSA'],
  ['ECDSAWITHSHA3_256', MechanismEnum.ECDSA_SHA3_256, 'ECDSA'],
  ['ECDSAWITHSHA3_384', MechanismEnum.ECDSA_SHA3_384, 'ECDSA'],
  ['ECDSAWITHSHA3_512', MechanismEnum.ECDSA_SHA3_512, 'ECDSA'],
  ['ML-DSA', MechanismEnum.ML_DSA, 'ML-DSA'],
  ['HASH-ML-DSA', MechanismEnum.HASH_ML_DSA, 'ML-DSA'],
  ['HASH-ML-DSA-SHA224', MechanismEnum.HASH_ML_DSA_SHA224, 'ML-DSA'],
  ['HASH-ML-DSA-SHA256', MechanismEnum.HASH_ML_DSA_SHA256, 'ML-DSA'],
  ['HASH-ML-DSA-SHA384', MechanismEnum.HASH_ML_DSA_SHA384, 'ML-DSA'],
  ['HASH-ML-DSA-SHA512', MechanismEnum.HASH_ML_DSA_SHA512, 'ML-DSA'],
  ['HASH-ML-DSA-SHA3-224', MechanismEnum.HASH_ML_DSA_SHA3_224, 'ML-DSA'],
  ['HASH-ML-DSA-SHA3-256', MechanismEnum.HASH_ML_DSA_SHA3_256, 'ML-DSA'],
  ['HASH-ML-DSA-SHA3-384', MechanismEnum.HASH_ML_DSA_SHA3_384, 'ML-DSA'],
  ['HASH-ML-DSA-SHA3-512', MechanismEnum.HASH_ML_DSA_SHA3_512, 'ML-DSA'],
  ['HASH-ML-DSA-SHAKE128', MechanismEnum.HASH_ML_DSA_SHAKE128, 'ML-DSA'],
  ['HASH-ML-DSA-SHAKE256', MechanismEnum.HASH_ML_DSA_SHAKE256, 'ML-DSA'],
  ['SLH-DSA', MechanismEnum.SLH_DSA, 'SLH-DSA'],
  ['HASH-SLH-DSA', MechanismEnum.HASH_SLH_DSA, 'SLH-DSA'],
  ['HASH-SLH-DSA-SHA224', MechanismEnum.HASH_SLH_DSA_SHA224, 'SLH-DSA'],
  ['HASH-SLH-DSA-SHA256', MechanismEnum.HASH_SLH_DSA_SHA256, 'SLH-DSA'],
  ['HASH-SLH-DSA-SHA384', MechanismEnum.HASH_SLH_DSA_SHA384, 'SLH-DSA'],
  ['HASH-SLH-DSA-SHA512', MechanismEnum.HASH_SLH_DSA_SHA512, 'SLH-DSA'],
  ['HASH-SLH-DSA-SHA3-224', MechanismEnum.HASH_SLH_DSA_SHA3_224, 'SLH-DSA'],
  ['HASH-SLH-DSA-SHA3-256', MechanismEnum.HASH_SLH_DSA_SHA3_256, 'SLH-DSA'],
  ['HASH-SLH-DSA-SHA3-384', MechanismEnum.HASH_SLH_DSA_SHA3_384, 'SLH-DSA'],
  ['HASH-SLH-DSA-SHA3-512', MechanismEnum.HASH_SLH_DSA_SHA3_512, 'SLH-DSA'],
  ['HASH-SLH-DSA-SHAKE128', MechanismEnum.HASH_SLH_DSA_SHAKE128, 'SLH-DSA'],
  ['HASH-SLH-DSA-SHAKE256', MechanismEnum.HASH_SLH_DSA_SHAKE256, 'SLH-DSA'],
];

const MECHANISMS = new Map(NAME_ROWS.map(([name, mechanism]) => [name, mechanism]));
const TYPES = new Map(NAME_ROWS.map(([, mechanism, type]) => [mechanism, type]));

const SIGNATURE_NAMES = new Map(Object.entries(SignatureAlgorithms).map(([name, { oid }]) => [oid, name]));
const SIGNATURE_OIDS = new Map(
  Object.entries(SignatureAlgorithms).map(([name, { oid }]) => [name.toUpperCase(), oid]),
);
const DIGEST_NAMES = new Map(Object.entries(DigestAlgorithms).map(([name, { oid }]) => [oid, name]));

export function getSignMechanismByName(name: string): MechanismEnum {
  const upper = name.toUpperCase();
  const mechanism = MECHANISMS.get(upper);
  if (mechanism !== undefined) return mechanism;
  const parameterSet = upper.replaceAll('_', '-').replace(/^ID-/, '');
  if (parameterSet.startsWith('ML-DSA')) return MechanismEnum.ML_DSA;
  if (parameterSet.startsWith('SLH-DSA')) return MechanismEnum.SLH_DSA;
  return refuse('getSignMechanismByName', 'Invalid Signature Algo Name', name);
}

/** The digest mechanism that the generic pre-hash mechanisms carry as their parameter. */
export function getHashCkm(hashAlgo: string | undefined): MechanismEnum | undefined {
  if (!hashAlgo) return undefined;
  const mechanism = PRE_HASH_MECHANISMS.get(hashAlgo.toUpperCase());
  if (mechanism === undefined) logger.warn(`getHashCkm():Unknown hashAlgo=${hashAlgo}`);
  return mechanism;
}

export function getSignatureAlgoByOid(oid: string): string {
  const name = SIGNATURE_NAMES.get(oid) ?? PQCAlgorithms.oidNameMap.get(oid);
  return name ?? refuse('getSignatureAlgoByOid', 'Invalid Signature Algo OID', oid);
}

export function getDigestAlgoByOid(oid: string): string {
  return DIGEST_NAMES.get(oid) ?? refuse('getHashAlgoByOid', 'Invalid Hash Algo OID', oid);
}

export function getSignAlgoByDigestForRSA(digest: string): string {
  if (digest === 'MD2') return SignatureAlgorithms.md2WithRsaEncryption.name;
  if (digest === 'MD5' || DIGESTS.some((known) => known === digest)) {
    return `${digest.toLowerCase()}WithRsaEncryption`;
  }
  return refuse('getSignAlgoByDigestForRSA', 'Invalid Digest Name', digest);
}

export function getSignatureAlgoOidByName(name: string): string {
  const upper = name.toUpperCase();
  const mechanism = MECHANISMS.get(upper);
  const type = mechanism === undefined ? 'unknown' : getSignatureAlgoType(mechanism);
  if (type === 'RSAPSS') return SignatureAlgorithms.RSASSAPSS.oid;
  const oid = type === 'RSA' || type === 'ECDSA' ? SIGNATURE_OIDS.get(upper) : undefined;
  return oid ?? refuse('getSignatureAlgoOidByName', 'Invalid Signature Algo Name', name);
}

export function getSignatureAlgoType(mechanism: MechanismEnum): SignatureAlgoType {
  return TYPES.get(mechanism) ?? 'unknown';
}

function refuse(operation: string, reason: string, value: string): never {
  logger.error(`${operation}(): ${reason} = ${value}`);
  throw new Error(`${reason} ${value}`);
}
