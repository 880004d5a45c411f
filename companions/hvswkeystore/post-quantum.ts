/*
 * Signs and verifies with ML-DSA and SLH-DSA keys. postQuantumScheme takes a parameter set, the
 * key bytes and a mechanism, and has the mechanism parsed once into a SigningChoice. Its sign and
 * verify then build the formatted message from that choice and hand it to the internal functions
 * of the noble signer. Two constant tables, one of parameter sets and one of hashes, drive the
 * lookups, so a new set or hash is mostly a new row. Input that does not fit ends in a Refusal
 * with a PKCS#11 return value.
 */
import { createHash, randomBytes } from 'node:crypto';
import { ml_dsa44, ml_dsa65, ml_dsa87 } from '@noble/post-quantum/ml-dsa.js';
import {
  slh_dsa_sha2_128f,
  slh_dsa_sha2_128s,
  slh_dsa_sha2_192f,
  slh_dsa_sha2_192s,
  slh_dsa_sha2_256f,
  slh_dsa_sha2_256s,
  slh_dsa_shake_128f,
  slh_dsa_shake_128s,
  slh_dsa_shake_192f,
  slh_dsa_shake_192s,
  slh_dsa_shake_256f,
  slh_dsa_shake_256s,
} from '@noble/post-quantum/slh-dsa.js';
import type { Signer, SigOpts } from '@noble/post-quantum/utils.js';
import { CKH, CKP, CKR, KeyType, MechanismEnum as M } from '../../platform/cryptoki/constants';
import { type MechanismRecord, MechParams } from '../../platform/cryptoki/types';
import { Refusal } from './refusal';

/** One parameter set of ML-DSA (FIPS 204) or SLH-DSA (FIPS 205). */
export interface ParameterSet {
  keyType: KeyType.ML_DSA | KeyType.SLH_DSA;
  /** CKA_PARAMETER_SET. */
  number: number;
  /** Last arc of the algorithm's identifier below 2.16.840.1.101.3.4.3. */
  arc: number;
  /**
   * `internal` is not part of the Signer type, so it is added here. Its functions take the message
   * as formatMessage builds it; the outer sign and verify would put a prefix of their own in
   * front.
   */
  signer: Signer & {
    internal: {
      sign(message: Uint8Array, secretKey: Uint8Array, options: Pick<SigOpts, 'extraEntropy'>): Uint8Array;
      verify(signature: Uint8Array, message: Uint8Array, publicKey: Uint8Array): boolean;
    };
  };
}

/**
 * Rows are found by key type and number, or by arc when an encoded key is read, so both must stay
 * unique. Their order does not matter.
 */
export const parameterSets: readonly ParameterSet[] = [
  { keyType: KeyType.ML_DSA, number: CKP.ML_DSA_44, arc: 17, signer: ml_dsa44 },
  { keyType: KeyType.ML_DSA, number: CKP.ML_DSA_65, arc: 18, signer: ml_dsa65 },
  { keyType: KeyType.ML_DSA, number: CKP.ML_DSA_87, arc: 19, signer: ml_dsa87 },
  { keyType: KeyType.SLH_DSA, number: CKP.SLH_DSA_SHA2_128S, arc: 20, signer: slh_dsa_sha2_128s },
  { keyType: KeyType.SLH_DSA, number: CKP.SLH_DSA_SHA2_128F, arc: 21, signer: slh_dsa_sha2_128f },
  { keyType: KeyType.SLH_DSA, number: CKP.SLH_DSA_SHA2_192S, arc: 22, signer: slh_dsa_sha2_192s },
  { keyType: KeyType.SLH_DSA, number: CKP.SLH_DSA_SHA2_192F, arc: 23, signer: slh_dsa_sha2_192f },
  { keyType: KeyType.SLH_DSA, number: CKP.SLH_DSA_SHA2_256S, arc: 24, signer: slh_dsa_sha2_256s },
  { keyType: KeyType.SLH_DSA, number: CKP.SLH_DSA_SHA2_256F, arc: 25, signer: slh_dsa_sha2_256f },
  { keyType: KeyType.SLH_DSA, number: CKP.SLH_DSA_SHAKE_128S, arc: 26, signer: slh_dsa_shake_128s },
  { keyType: KeyType.SLH_DSA, number: CKP.SLH_DSA_SHAKE_128F, arc: 27, signer: slh_dsa_shake_128f },
  { keyType: KeyType.SLH_DSA, number: CKP.SLH_DSA_SHAKE_192S, arc: 28, signer: slh_dsa_shake_192s },
  { keyType: KeyType.SLH_DSA, number: CKP.SLH_DSA_SHAKE_192F, arc: 29, signer: slh_dsa_shake_192f },
  { keyType: KeyType.SLH_DSA, number: CKP.SLH_DSA_SHAKE_256S, arc: 30, signer: slh_dsa_shake_256s },
  { keyType: KeyType.SLH_DSA, number: CKP.SLH_DSA_SHAKE_256F, arc: 31, signer: slh_dsa_shake_256f },
];

/**
 * Both key type and number must match, because ML-DSA and SLH-DSA number their sets separately and
 * the same number occurs in both. Only undefined counts as a missing attribute; zero goes through
 * the lookup and is refused there.
 */
export function findParameterSet(keyType: number, number: number | undefined): ParameterSet {
  if (number === undefined) throw new Refusal(CKR.TEMPLATE_INCOMPLETE);
  const set = parameterSets.find((each) => each.keyType === keyType && each.number === number);
  if (!set) throw new Refusal(CKR.PARAMETER_SET_NOT_SUPPORTED);
  return set;
}

/** A hash that a message may go through before it is signed. */
const preHash = (
  /** As node:crypto calls it. */
  name: string,
  /** Last arc of the hash's identifier below 2.16.840.1.101.3.4.2. */
  arc: number,
  /** The mechanism that names the hash in a parameter. */
  digest: M,
  /** The mechanisms that sign with it. */
  mlDsa: M,
  slhDsa: M,
  /** Where the hash itself leaves it open. */
  outputLength?: number,
) => ({ name, arc, digest, mlDsa, slhDsa, outputLength });
type PreHash = ReturnType<typeof preHash>;

/**
 * A row added here also widens what signatureMechanisms lets through. The arc must stay below 128,
 * since formatMessage writes it as one byte.
 */
const preHashes = [
  preHash('sha224', 4, M.SHA224, M.HASH_ML_DSA_SHA224, M.HASH_SLH_DSA_SHA224),
  preHash('sha256', 1, M.SHA256, M.HASH_ML_DSA_SHA256, M.HASH_SLH_DSA_SHA256),
  preHash('sha384', 2, M.SHA384, M.HASH_ML_DSA_SHA384, M.HASH_SLH_DSA_SHA384),
  preHash('sha512', 3, M.SHA512, M.HASH_ML_DSA_SHA512, M.HASH_SLH_DSA_SHA512),
  preHash('sha3-224', 7, M.SHA3_224, M.HASH_ML_DSA_SHA3_224, M.HASH_SLH_DSA_SHA3_224),
  preHash('sha3-256', 8, M.SHA3_256, M.HASH_ML_DSA_SHA3_256, M.HASH_SLH_DSA_SHA3_256),
  preHash('sha3-384', 9, M.SHA3_384, M.HASH_ML_DSA_SHA3_384, M.HASH_SLH_DSA_SHA3_384),
  preHash('sha3-512', 10, M.SHA3_512, M.HASH_ML_DSA_SHA3_512, M.HASH_SLH_DSA_SHA3_512),
  preHash('shake128', 11, M.SHAKE_128_KEY_DERIVATION, M.HASH_ML_DSA_SHAKE128, M.HASH_SLH_DSA_SHAKE128, 32),
  preHash('shake256', 12, M.SHAKE_256_KEY_DERIVATION, M.HASH_ML_DSA_SHAKE256, M.HASH_SLH_DSA_SHAKE256, 64),
];

/** The signature mechanisms of a key type, without the ones that make keys. */
export function signatureMechanisms(keyType: ParameterSet['keyType']): M[] {
  // The first two entries are the pure mechanism and the generic one, which names its hash in the
  // parameter; the rest have their hash fixed by the mechanism.
  return keyType === KeyType.ML_DSA
    ? [M.ML_DSA, M.HASH_ML_DSA, ...preHashes.map((hash) => hash.mlDsa)]
    : [M.SLH_DSA, M.HASH_SLH_DSA, ...preHashes.map((hash) => hash.slhDsa)];
}

/**
 * A mechanism after its checks. If `isDigest` is true, `preHash` is set too, because
 * parseMechanism refuses a generic mechanism without a known hash.
 */
interface SigningChoice {
  context: Uint8Array;
  hedge: number;
  preHash: PreHash | undefined;
  /** The caller has hashed the message already. */
  isDigest: boolean;
}

/**
 * The key type is checked before the parameter, so an ML-DSA mechanism with an SLH-DSA key is
 * reported as KEY_TYPE_INCONSISTENT whatever its parameter holds.
 */
function parseMechanism({ keyType }: ParameterSet, { mechanism, parameter }: MechanismRecord): SigningChoice {
  const isMlDsa = keyType === KeyType.ML_DSA;
  if (!signatureMechanisms(keyType).includes(mechanism)) throw new Refusal(CKR.KEY_TYPE_INCONSISTENT);
  const isGeneric = mechanism === M.HASH_ML_DSA || mechanism === M.HASH_SLH_DSA;
  const expected = isGeneric ? MechParams.HashSignAdditionalContext : MechParams.SignAdditionalContext;
  // Raw bytes become undefined here and so fail the type comparison below. A parameter left out
  // altogether passes it, and the defaults apply: empty context, hedging preferred.
  const record = parameter instanceof Uint8Array ? undefined : parameter;
  if (parameter && record?.type !== expected) throw new Refusal(CKR.MECHANISM_PARAM_INVALID);

  const choice = record as { hedgeVariant: number; pContext?: Uint8Array; hash?: number } | undefined;
  const context = choice?.pContext ?? new Uint8Array();
  const hedge = choice?.hedgeVariant ?? CKH.HEDGE_PREFERRED;
  // Stays undefined for the pure mechanisms, which no row lists; that is what later selects the
  // message form without a hash.
  const preHash = preHashes.find((hash) =>
    isGeneric ? hash.digest === choice?.hash : (isMlDsa ? hash.mlDsa : hash.slhDsa) === mechanism,
  );
  // The context length has to fit the single byte that formatMessage gives it, so 255 bytes pass
  // and 256 do not. `in` works on the hedge number because a numeric enum also has its values as
  // keys.
  if (context.length > 255 || !(hedge in CKH) || (isGeneric && !preHash)) {
    throw new Refusal(CKR.MECHANISM_PARAM_INVALID);
  }
  return { context, hedge, preHash, isDigest: isGeneric };
}

/** DER of an object identifier below 2.16.840.1.101.3.4.2, without its last arc. */
const HASH_IDENTIFIERS = Buffer.from('06096086480165030402', 'hex');

/** M' of FIPS 204, sections 5.2 and 5.4, and FIPS 205, section 10.2. */
function formatMessage({ context, preHash, isDigest }: SigningChoice, data: Uint8Array): Buffer {
  // With the context "ctx" the message starts with 0, 3 for a pure signature and with 1, 3 for a
  // hashed one.
  const domain = Buffer.of(preHash ? 1 : 0, context.length);
  if (!preHash) return Buffer.concat([domain, context, data]);
  const { name, outputLength, arc } = preHash;
  const options = outputLength === undefined ? {} : { outputLength };
  // The length byte inside the prefix already counts the arc, so exactly one byte must follow.
  const identifier = Buffer.concat([HASH_IDENTIFIERS, Buffer.of(arc)]);
  // Runs for a ready digest too, where only the length of the result is used: 32 bytes for SHA-256
  // or SHAKE128, 64 for SHAKE256.
  const digest = createHash(name, options).update(data).digest();
  if (isDigest && data.length !== digest.length) throw new Refusal(CKR.DATA_LEN_RANGE);
  return Buffer.concat([domain, context, identifier, isDigest ? data : digest]);
}

/** `value` is the public key to verify with, or the private one to sign with. */
export function postQuantumScheme(set: ParameterSet, value: Uint8Array, mechanism: MechanismRecord) {
  // Parsed outside the two functions, so an unsuitable mechanism is refused before any data
  // arrives.
  const choice = parseMechanism(set, mechanism);
  const { internal, lengths } = set.signer;
  return {
    sign: (data: Uint8Array) => {
      // `false` makes noble sign deterministically. Both other hedge variants get fresh random
      // bytes, as many as the parameter set asks for.
      const extraEntropy =
        choice.hedge === CKH.DETERMINISTIC_REQUIRED ? false : randomBytes(lengths.signRand!);
      return Buffer.from(internal.sign(formatMessage(choice, data), value, { extraEntropy }));
    },
    // The length comes first, so a signature of the wrong size is simply false and the data is not
    // looked at, not even to refuse a digest of the wrong length.
    verify: (data: Uint8Array, signature: Uint8Array) =>
      signature.length === lengths.signature &&
      internal.verify(signature, formatMessage(choice, data), value),
  };
}
