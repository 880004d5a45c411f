/*
 * Makes new key material and returns it as bare attribute maps, or as raw bytes for a derived
 * secret. The entry points first check the mechanism against the operation it is meant for, then
 * read sizes, curves or parameter sets from the template and refuse bad ones before any key is
 * made. RSA and EC keys come from node:crypto and pass through JSON web keys, post-quantum ones
 * from the signer of their parameter set. Nothing is stored here.
 */
import { diffieHellman, generateKeyPairSync, randomBytes } from 'node:crypto';
import {
  CKA,
  CKR,
  EcKdf,
  KeyType,
  MechanismEnum as M,
  MechanismFlag,
} from '../../platform/cryptoki/constants';
import { wrapPoint } from '../../platform/cryptoki/template';
import { type MechanismRecord, MechParams } from '../../platform/cryptoki/types';
import { type Attributes, numberOf, required, ulong } from './attributes';
import { findCurve, unwrapPoint } from './curves';
import { exportNewKey } from './export-new-key';
import { toPrivateKey, toPublicKey } from './key-objects';
import { assertMechanism, mechanismInfo, needParameter } from './mechanisms';
import { findParameterSet } from './post-quantum';
import { fromJsonWebKey } from './private-key-info';
import { Refusal } from './refusal';

export interface KeyPair {
  publicKey: Attributes;
  privateKey: Attributes;
}

function generateRsa(template: Attributes): KeyPair {
  const modulusLength = numberOf(template, CKA.MODULUS_BITS);
  if (modulusLength === undefined) throw new Refusal(CKR.TEMPLATE_INCOMPLETE);
  const { minKeySize, maxKeySize } = mechanismInfo(M.RSA_PKCS_KEY_PAIR_GEN);
  if (modulusLength < minKeySize || modulusLength > maxKeySize) throw new Refusal(CKR.KEY_SIZE_RANGE);
  // A template without an exponent gets 65537, which is 0x010001, the bytes 1, 0, 1.
  const exponent = template.get(CKA.PUBLIC_EXPONENT) ?? Buffer.of(1, 0, 1);
  // The '0' stands in for an empty attribute. A bare "0x" would give NaN, and NaN passes all three
  // comparisons below; 0 is refused as smaller than 3.
  const publicExponent = Number(`0x${exponent.toString('hex') || '0'}`);
  // Smaller or even exponents make no safe key, larger ones don't fit.
  if (publicExponent < 3 || publicExponent % 2 === 0 || publicExponent > 0xffffffff) {
    throw new Refusal(CKR.ATTRIBUTE_VALUE_INVALID);
  }
  const pair = generateKeyPairSync('rsa', { modulusLength, publicExponent });
  // The private web key carries the public numbers too, so the public half is copied out of these
  // attributes and both halves agree.
  const privateKey = fromJsonWebKey(exportNewKey(pair.privateKey));
  const publicKey: Attributes = new Map(
    [CKA.KEY_TYPE, CKA.MODULUS, CKA.PUBLIC_EXPONENT].map((type) => [type, required(privateKey, type)]),
  );
  return { publicKey, privateKey };
}

function generateEc(template: Attributes): KeyPair {
  const curve = findCurve(required(template, CKA.EC_PARAMS));
  const pair = generateKeyPairSync('ec', { namedCurve: curve.opensslName });
  const jwk = exportNewKey(pair.privateKey);
  // An uncompressed point is the byte 4, then X, then Y. On a curve with 32-byte coordinates that
  // makes 1 + 32 + 32 = 65 bytes.
  const point = Buffer.concat([
    Buffer.of(4),
    Buffer.from(jwk.x!, 'base64url'),
    Buffer.from(jwk.y!, 'base64url'),
  ]);
  const publicKey: Attributes = new Map([
    [CKA.KEY_TYPE, ulong(KeyType.EC)],
    [CKA.EC_PARAMS, curve.params],
    [CKA.EC_POINT, wrapPoint(point)],
  ]);
  return { publicKey, privateKey: fromJsonWebKey(jwk) };
}

function generatePostQuantum(keyType: KeyType.ML_DSA | KeyType.SLH_DSA, template: Attributes): KeyPair {
  const set = findParameterSet(keyType, numberOf(template, CKA.PARAMETER_SET));
  // The key follows from this seed alone, so a kept seed can bring it back later.
  const seed = randomBytes(set.signer.lengths.seed!);
  const pair = set.signer.keygen(seed);
  const shared = [
    [CKA.KEY_TYPE, ulong(keyType)],
    [CKA.PARAMETER_SET, ulong(set.number)],
  ] as const;
  const privateKey: Attributes = new Map([...shared, [CKA.VALUE, Buffer.from(pair.secretKey)]]);
  // completeKey in keys.ts runs keygen on this seed again and compares the result with the value.
  // It looks for a seed on ML-DSA keys only.
  if (keyType === KeyType.ML_DSA) privateKey.set(CKA.SEED, seed);
  return { publicKey: new Map([...shared, [CKA.VALUE, Buffer.from(pair.publicKey)]]), privateKey };
}

/** A new key pair as its bare key attributes; the public template says which. */
export function generateKeyPair({ mechanism }: MechanismRecord, publicTemplate: Attributes): KeyPair {
  assertMechanism(mechanism, MechanismFlag.GENERATE_KEY_PAIR);
  switch (mechanism) {
    case M.RSA_PKCS_KEY_PAIR_GEN:
      return generateRsa(publicTemplate);
    case M.EC_KEY_PAIR_GEN:
      return generateEc(publicTemplate);
    case M.ML_DSA_KEY_PAIR_GEN:
      return generatePostQuantum(KeyType.ML_DSA, publicTemplate);
    // Whatever else passes assertMechanism is made as an SLH-DSA key, so a further key pair
    // mechanism needs a case of its own above.
    default:
      return generatePostQuantum(KeyType.SLH_DSA, publicTemplate);
  }
}

export function generateSecretKey({ mechanism }: MechanismRecord, template: Attributes): Attributes {
  assertMechanism(mechanism, MechanismFlag.GENERATE);
  // The length is in bytes here, while the RSA size above is in bits. A range can't express that
  // AES takes 16, 24 or 32 bytes and nothing between; completeKey checks that.
  const length = numberOf(template, CKA.VALUE_LEN);
  if (length === undefined) throw new Refusal(CKR.TEMPLATE_INCOMPLETE);
  const { minKeySize, maxKeySize } = mechanismInfo(mechanism);
  if (length < minKeySize || length > maxKeySize) throw new Refusal(CKR.KEY_SIZE_RANGE);
  return new Map([
    [CKA.KEY_TYPE, ulong(mechanism === M.AES_KEY_GEN ? KeyType.AES : KeyType.GENERIC_SECRET)],
    [CKA.VALUE, randomBytes(length)],
  ]);
}

/** The shared secret of an EC private key and another's point (CKM_ECDH1_DERIVE). */
export function deriveSecret(mechanism: MechanismRecord, baseKey: Attributes): Buffer {
  assertMechanism(mechanism.mechanism, MechanismFlag.DERIVE);
  if (numberOf(baseKey, CKA.KEY_TYPE) !== KeyType.EC) throw new Refusal(CKR.KEY_TYPE_INCONSISTENT);
  const { kdf, publicData, sharedData } = needParameter(mechanism, MechParams.EcDH);
  // The result is the plain shared secret. Without a derivation function shared data would have no
  // effect, so it may be missing or empty but not hold a single byte.
  if (kdf !== EcKdf.NULL || !publicData || sharedData?.length) {
    throw new Refusal(CKR.MECHANISM_PARAM_INVALID);
  }
  const curve = findCurve(required(baseKey, CKA.EC_PARAMS));
  // The other side sends a point without a curve, so it is read on the curve of the base key and
  // wrapped again in the form that toPublicKey unwraps.
  const peer: Attributes = new Map([
    [CKA.KEY_TYPE, ulong(KeyType.EC)],
    [CKA.EC_PARAMS, curve.params],
    [CKA.EC_POINT, wrapPoint(unwrapPoint(publicData, curve))],
  ]);
  return diffieHellman({ privateKey: toPrivateKey(baseKey), publicKey: toPublicKey(peer) });
}
