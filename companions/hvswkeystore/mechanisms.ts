/*
 * Fills one table at load, from mechanism number to key size range and flags, and answers the
 * lookups from it. The hash list and the post-quantum parameter sets add their own rows, so an
 * entry there shows up here without further edits. A caller names the use it wants as a flag, and
 * a mechanism that is unknown or doesn't have that flag is refused with the same code.
 */
import { CKR, MechanismFlag as F, KeyType, MechanismEnum as M } from '../../platform/cryptoki/constants';
import type {
  CkMechanismInfo,
  MechanismParameter,
  MechanismRecord,
  MechParams,
} from '../../platform/cryptoki/types';
import { hashes } from './hashes';
import { parameterSets, signatureMechanisms } from './post-quantum';
import { Refusal } from './refusal';

/** What the key store can do. Key sizes count bits for RSA and EC keys, bytes for all others. */
const mechanisms = new Map<number, CkMechanismInfo>();

/**
 * Gives each number its own record. A number added twice keeps only the last one, so all flags of
 * a mechanism belong in one call.
 */
function add([minKeySize, maxKeySize]: readonly [number, number], flags: number, ...numbers: M[]): void {
  for (const number of numbers) mechanisms.set(number, { minKeySize, maxKeySize, flags });
}

const RSA = [1024, 8192] as const;
const EC = [256, 521] as const;
const AES = [16, 32] as const;
const ANY_SECRET = [1, 512] as const;
const NO_KEY = [0, 0] as const;
const SIGNATURE = F.SIGN | F.VERIFY;
const CIPHER = F.ENCRYPT | F.DECRYPT;

add(RSA, F.GENERATE_KEY_PAIR, M.RSA_PKCS_KEY_PAIR_GEN);
add(RSA, CIPHER | SIGNATURE, M.RSA_PKCS);
add(RSA, CIPHER, M.RSA_PKCS_OAEP, M.RSA_X_509);
add(RSA, SIGNATURE, M.RSA_PKCS_PSS);
add(EC, F.GENERATE_KEY_PAIR, M.EC_KEY_PAIR_GEN);
add(EC, SIGNATURE, M.ECDSA);
add(EC, F.DERIVE, M.ECDH1_DERIVE);
add(AES, F.GENERATE, M.AES_KEY_GEN);
add(AES, CIPHER, M.AES_ECB, M.AES_CBC, M.AES_GCM);
add(AES, CIPHER | F.UNWRAP, M.AES_CBC_PAD);
add(ANY_SECRET, F.GENERATE, M.GENERIC_SECRET_KEY_GEN);
for (const hash of hashes) {
  add(RSA, SIGNATURE, hash.pkcs1, hash.pss);
  add(EC, SIGNATURE, hash.ecdsa);
  add(ANY_SECRET, SIGNATURE, hash.hmac);
  add(NO_KEY, F.DIGEST, hash.digest);
}
for (const keyType of [KeyType.ML_DSA, KeyType.SLH_DSA] as const) {
  const sizes = parameterSets
    .filter((set) => set.keyType === keyType)
    .map((set) => set.signer.lengths.publicKey!);
  // The range spans the public key lengths of the type's sets: 1312 to 2592 bytes for ML-DSA-44 to
  // ML-DSA-87.
  const range = [Math.min(...sizes), Math.max(...sizes)] as const;
  const generation = keyType === KeyType.ML_DSA ? M.ML_DSA_KEY_PAIR_GEN : M.SLH_DSA_KEY_PAIR_GEN;
  add(range, F.GENERATE_KEY_PAIR, generation);
  add(range, SIGNATURE, ...signatureMechanisms(keyType));
}

/**
 * Without the compare function, numbers would sort as text, 10 before 9.
 */
export const mechanismNumbers: readonly number[] = [...mechanisms.keys()].sort((a, b) => a - b);

/**
 * Hands out the table's own record, so a caller that changed it would change it for everyone.
 */
export function mechanismInfo(mechanism: number): CkMechanismInfo {
  const info = mechanisms.get(mechanism);
  if (!info) throw new Refusal(CKR.MECHANISM_INVALID);
  return info;
}

export function assertMechanism(mechanism: number, flag: F): void {
  if (!(mechanismInfo(mechanism).flags & flag)) throw new Refusal(CKR.MECHANISM_INVALID);
}

/** The parameter, which must be there in one of these forms. */
export function needParameter<Type extends MechParams>(
  { parameter }: MechanismRecord,
  ...types: Type[]
): Extract<MechanismParameter, { type: Type }> {
  // A parameter left as raw bytes has no form to compare and is refused like a missing one.
  const isWanted =
    parameter && !(parameter instanceof Uint8Array) && types.some((type) => type === parameter.type);
  if (!isWanted) throw new Refusal(CKR.MECHANISM_PARAM_INVALID);
  return parameter as Extract<MechanismParameter, { type: Type }>;
}
