import { createHash, randomBytes } from 'node:crypto';
import * as mlDsa from '@noble/post-quantum/ml-dsa.js';
import * as slhDsa from '@noble/post-quantum/slh-dsa.js';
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
  signer: Signer & {
    internal: {
      sign(message: Uint8Array, secretKey: Uint8Array, options: Pick<SigOpts, 'extraEntropy'>): Uint8Array;
      verify(signature: Uint8Array, message: Uint8Array, publicKey: Uint8Array): boolean;
    };
  };
}

const FIRST_ARC = 17;
/** "ml_dsa44" and "slh_dsa_sha2_128f", for instance. */
const signers = { ...mlDsa, ...slhDsa } as Record<string, unknown>;

export const parameterSets = Object.entries(CKP).map(
  ([name, number], index): ParameterSet => ({
    keyType: name.startsWith('ML') ? KeyType.ML_DSA : KeyType.SLH_DSA,
    number,
    arc: FIRST_ARC + index,
    signer: signers[name.toLowerCase().replace('ml_dsa_', 'ml_dsa')] as ParameterSet['signer'],
  }),
);

export function findParameterSet(keyType: number, number: number | undefined): ParameterSet {
  if (number === undefined) throw new Refusal(CKR.TEMPLATE_INCOMPLETE);
  const set = parameterSets.find((each) => each.keyType === keyType && each.number === number);
  if (!set) throw new Refusal(CKR.PARAMETER_SET_NOT_SUPPORTED);
  return set;
}

type HashName<Name = keyof typeof M> = Name extends `HASH_ML_DSA_${infer Hash}` ? Hash : never;

const preHash = (
  hash: HashName,
  /** The mechanism that names the hash in a parameter. */
  digest: M,
  /** Last arc of the hash's identifier below 2.16.840.1.101.3.4.2. */
  arc: number,
  outputLength?: number,
) => ({
  digest,
  mlDsa: M[`HASH_ML_DSA_${hash}`],
  slhDsa: M[`HASH_SLH_DSA_${hash}`],
  name: hash.toLowerCase().replace('_', '-'),
  outputLength,
  arc,
});
type PreHash = ReturnType<typeof preHash>;

const preHashes = [
  preHash('SHA224', M.SHA224, 4),
  preHash('SHA256', M.SHA256, 1),
  preHash('SHA384', M.SHA384, 2),
  preHash('SHA512', M.SHA512, 3),
  preHash('SHA3_224', M.SHA3_224, 7),
  preHash('SHA3_256', M.SHA3_256, 8),
  preHash('SHA3_384', M.SHA3_384, 9),
  preHash('SHA3_512', M.SHA3_512, 10),
  preHash('SHAKE128', M.SHAKE_128_KEY_DERIVATION, 11, 32),
  preHash('SHAKE256', M.SHAKE_256_KEY_DERIVATION, 12, 64),
];

/** The signature mechanisms of a key type, without the ones that make keys. */
export function signatureMechanisms(keyType: ParameterSet['keyType']): M[] {
  return keyType === KeyType.ML_DSA
    ? [M.ML_DSA, M.HASH_ML_DSA, ...preHashes.map((hash) => hash.mlDsa)]
    : [M.SLH_DSA, M.HASH_SLH_DSA, ...preHashes.map((hash) => hash.slhDsa)];
}

interface SigningChoice {
  context: Uint8Array;
  hedge: number;
  preHash: PreHash | undefined;
  /** The caller has hashed the message already. */
  isDigest: boolean;
}

function parseMechanism({ keyType }: ParameterSet, { mechanism, parameter }: MechanismRecord): SigningChoice {
  const isMlDsa = keyType === KeyType.ML_DSA;
  if (!signatureMechanisms(keyType).includes(mechanism)) throw new Refusal(CKR.KEY_TYPE_INCONSISTENT);
  const isGeneric = mechanism === M.HASH_ML_DSA || mechanism === M.HASH_SLH_DSA;
  const expected = isGeneric ? MechParams.HashSignAdditionalContext : MechParams.SignAdditionalContext;
  const record = parameter instanceof Uint8Array ? undefined : parameter;
  if (parameter && record?.type !== expected) throw new Refusal(CKR.MECHANISM_PARAM_INVALID);

  const choice = record as { hedgeVariant: number; pContext?: Uint8Array; hash?: number } | undefined;
  const context = choice?.pContext ?? new Uint8Array();
  const hedge = choice?.hedgeVariant ?? CKH.HEDGE_PREFERRED;
  const preHash = preHashes.find((hash) =>
    isGeneric ? hash.digest === choice?.hash : (isMlDsa ? hash.mlDsa : hash.slhDsa) === mechanism,
  );
  if (context.length > 255 || !(hedge in CKH) || (isGeneric && !preHash)) {
    throw new Refusal(CKR.MECHANISM_PARAM_INVALID);
  }
  return { context, hedge, preHash, isDigest: isGeneric };
}

/** DER of an object identifier below 2.16.840.1.101.3.4.2, without its last arc. */
const HASH_IDENTIFIERS = Buffer.from('06096086480165030402', 'hex');

/** M' of FIPS 204, sections 5.2 and 5.4, and FIPS 205, section 10.2. */
function formatMessage({ context, preHash, isDigest }: SigningChoice, data: Uint8Array): Buffer {
  const domain = Buffer.of(preHash ? 1 : 0, context.length);
  if (!preHash) return Buffer.concat([domain, context, data]);
  const { name, outputLength, arc } = preHash;
  const options = outputLength === undefined ? {} : { outputLength };
  const identifier = Buffer.concat([HASH_IDENTIFIERS, Buffer.of(arc)]);
  const digest = createHash(name, options).update(data).digest();
  if (isDigest && data.length !== digest.length) throw new Refusal(CKR.DATA_LEN_RANGE);
  return Buffer.concat([domain, context, identifier, isDigest ? data : digest]);
}

/** `value` is the public key to verify with, or the private one to sign with. */
export function postQuantumScheme(set: ParameterSet, value: Uint8Array, mechanism: MechanismRecord) {
  const choice = parseMechanism(set, mechanism);
  const { internal, lengths } = set.signer;
  return {
    sign: (data: Uint8Array) => {
      const extraEntropy =
        choice.hedge === CKH.DETERMINISTIC_REQUIRED ? false : randomBytes(lengths.signRand!);
      return Buffer.from(internal.sign(formatMessage(choice, data), value, { extraEntropy }));
    },
    verify: (data: Uint8Array, signature: Uint8Array) =>
      signature.length === lengths.signature &&
      internal.verify(signature, formatMessage(choice, data), value),
  };
}
