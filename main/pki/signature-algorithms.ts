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

const PRE_HASHES = [
  ['SHA224', 'SHA224', MechanismEnum.SHA224],
  ['SHA256', 'SHA256', MechanismEnum.SHA256],
  ['SHA384', 'SHA384', MechanismEnum.SHA384],
  ['SHA512', 'SHA512', MechanismEnum.SHA512],
  ['SHA3-224', 'SHA3_224', MechanismEnum.SHA3_224],
  ['SHA3-256', 'SHA3_256', MechanismEnum.SHA3_256],
  ['SHA3-384', 'SHA3_384', MechanismEnum.SHA3_384],
  ['SHA3-512', 'SHA3_512', MechanismEnum.SHA3_512],
  ['SHAKE128', 'SHAKE128', MechanismEnum.SHAKE_128_KEY_DERIVATION],
  ['SHAKE256', 'SHAKE256', MechanismEnum.SHAKE_256_KEY_DERIVATION],
] as const;

/** The digests of pre-hash algorithms, by the spelling in which the algorithms' names end. */
export const PRE_HASH_MECHANISMS: ReadonlyMap<string, MechanismEnum> = new Map(
  PRE_HASHES.map(([name, , digest]) => [name, digest]),
);

type NameRow = [name: string, mechanism: MechanismEnum, type: SignatureAlgoType];

const NAME_ROWS: NameRow[] = [
  // Raw mechanisms sign a digest made elsewhere, so they name no way to verify a signature.
  ['RSA_PKCS', MechanismEnum.RSA_PKCS, 'unknown'],
  ['RSA_PKCS_PSS', MechanismEnum.RSA_PKCS_PSS, 'unknown'],
  ['ECDSA', MechanismEnum.ECDSA, 'unknown'],
  ['ML-DSA', MechanismEnum.ML_DSA, 'ML-DSA'],
  ['HASH-ML-DSA', MechanismEnum.HASH_ML_DSA, 'ML-DSA'],
  ['SLH-DSA', MechanismEnum.SLH_DSA, 'SLH-DSA'],
  ['HASH-SLH-DSA', MechanismEnum.HASH_SLH_DSA, 'SLH-DSA'],
  ...DIGESTS.flatMap((digest): NameRow[] => [
    [`${digest}WITHRSAENCRYPTION`, MechanismEnum[`${digest}_RSA_PKCS`], 'RSA'],
    [`${digest}WITHRSASSAPSS`, MechanismEnum[`${digest}_RSA_PKCS_PSS`], 'RSAPSS'],
    [`ECDSAWITH${digest}`, MechanismEnum[`ECDSA_${digest}`], 'ECDSA'],
  ]),
  ...PRE_HASHES.flatMap(([name, member]): NameRow[] => [
    [`HASH-ML-DSA-${name}`, MechanismEnum[`HASH_ML_DSA_${member}`], 'ML-DSA'],
    [`HASH-SLH-DSA-${name}`, MechanismEnum[`HASH_SLH_DSA_${member}`], 'SLH-DSA'],
  ]),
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
