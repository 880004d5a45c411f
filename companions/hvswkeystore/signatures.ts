/*
 * Turns a mechanism and the attributes of a key into one function that signs or checks a whole
 * message. Both entry points first ask `assertMechanism` about the direction; then the class and
 * type of the key choose a scheme, and the number of the mechanism chooses the hash within it. The
 * RSA, ECDSA and HMAC schemes read the key's secret or public value only when the returned
 * function runs, so a missing value shows up then and not while preparing.
 */
import { createHash, createHmac, sign, timingSafeEqual, verify } from 'node:crypto';
import { p256, p384, p521 } from '@noble/curves/nist.js';
import { secp256k1 } from '@noble/curves/secp256k1.js';
import {
  CKA,
  CKR,
  KeyType,
  MechanismEnum as M,
  MechanismFlag,
  ObjectClass,
} from '../../platform/cryptoki/constants';
import { type MechanismRecord, MechParams } from '../../platform/cryptoki/types';
import { type Attributes, numberOf, required } from './attributes';
import { type Curve, findCurve, unwrapPoint } from './curves';
import { type Hash, hashes } from './hashes';
import { toPrivateKey, toPublicKey } from './key-objects';
import { assertMechanism, needParameter } from './mechanisms';
import { findParameterSet, postQuantumScheme } from './post-quantum';
import { Refusal } from './refusal';
import { signPkcs1, signPss, verifyPkcs1, verifyPss } from './rsa';

/** A signature scheme with a key that is ready for one of the two. */
interface Scheme {
  sign(data: Uint8Array): Buffer;
  verify(data: Uint8Array, signature: Uint8Array): boolean;
}
export type Verify = Scheme['verify'];

const digestOf = (hash: Hash, data: Uint8Array) => createHash(hash.name).update(data).digest();

/**
 * `named` is the hash that the mechanism itself fixes. With it the data is the message and is
 * hashed here; without it the data is already a digest and is passed on as it is.
 */
function pssScheme(mechanism: MechanismRecord, key: Attributes, named: Hash | undefined): Scheme {
  const { hashAlg, mgf, saltLen } = needParameter(mechanism, MechParams.RsaPSS);
  const hash = hashes.find((each) => each.digest === hashAlg);
  // Hash and mask function must belong to the same entry of `hashes`, and a mechanism that fixes a
  // hash doesn't let the parameter name another.
  if (!hash || hash.mgf !== mgf || (named && named !== hash)) throw new Refusal(CKR.MECHANISM_PARAM_INVALID);
  const prepare = (data: Uint8Array) => (named ? digestOf(hash, data) : data);
  return {
    sign: (data) => signPss(toPrivateKey(key), hash, saltLen, prepare(data)),
    verify: (data, signature) => verifyPss(toPublicKey(key), hash, saltLen, prepare(data), signature),
  };
}

function rsaScheme(mechanism: MechanismRecord, key: Attributes): Scheme {
  const number = mechanism.mechanism;
  if (number === M.RSA_PKCS) {
    return {
      sign: (data) => signPkcs1(toPrivateKey(key), data),
      verify: (data, signature) => verifyPkcs1(toPublicKey(key), data, signature),
    };
  }
  const pss = hashes.find((hash) => hash.pss === number);
  // RSA_PKCS_PSS belongs to no hash, so `pss` is undefined for it and the caller's data counts as
  // the digest.
  if (pss || number === M.RSA_PKCS_PSS) return pssScheme(mechanism, key, pss);
  const hash = hashes.find((each) => each.pkcs1 === number);
  if (!hash) throw new Refusal(CKR.KEY_TYPE_INCONSISTENT);
  return {
    sign: (data) => sign(hash.name, data, toPrivateKey(key)),
    verify: (data, signature) => verify(hash.name, data, toPublicKey(key), signature),
  };
}

/**
 * Gives r and s side by side at a fixed length, where node:crypto would otherwise use DER.
 */
const dsaEncoding = 'ieee-p1363';

/** Sign and check a digest that the caller made, which node:crypto doesn't offer. */
const digestSigners: Record<Curve['crv'], typeof p256> = {
  'P-256': p256,
  'P-384': p384,
  'P-521': p521,
  secp256k1,
};

function ecdsaScheme({ mechanism: number }: MechanismRecord, key: Attributes): Scheme {
  const hash = hashes.find((each) => each.ecdsa === number);
  if (hash) {
    return {
      sign: (data) => sign(hash.name, data, { key: toPrivateKey(key), dsaEncoding }),
      verify: (data, signature) => verify(hash.name, data, { key: toPublicKey(key), dsaEncoding }, signature),
    };
  }
  if (number !== M.ECDSA) throw new Refusal(CKR.KEY_TYPE_INCONSISTENT);
  const curve = findCurve(required(key, CKA.EC_PARAMS));
  const digestSigner = digestSigners[curve.crv];
  // The input is a digest already, so it must not be hashed again. Signatures with a large s are
  // valid too, and other signers make them.
  const options = { prehash: false, lowS: false } as const;
  return {
    sign: (digest) => Buffer.from(digestSigner.sign(digest, required(key, CKA.VALUE), options)),
    // The length is compared first, so a signature of another size is simply false. With
    // coordinates of 32 bytes it must have 64.
    verify: (digest, signature) =>
      signature.length === 2 * curve.coordinateSize &&
      digestSigner.verify(signature, digest, unwrapPoint(required(key, CKA.EC_POINT), curve), options),
  };
}

function hmacScheme({ mechanism }: MechanismRecord, key: Attributes): Scheme {
  const hash = hashes.find((each) => each.hmac === mechanism);
  if (!hash) throw new Refusal(CKR.KEY_TYPE_INCONSISTENT);
  const makeCode = (data: Uint8Array) =>
    createHmac(hash.name, required(key, CKA.VALUE)).update(data).digest();
  return {
    sign: makeCode,
    // `timingSafeEqual` throws on unequal lengths, so the length has to be compared before. A
    // shortened code is refused.
    verify: (data, signature) => signature.length === hash.size && timingSafeEqual(makeCode(data), signature),
  };
}

function findScheme(mechanism: MechanismRecord, key: Attributes): Scheme {
  if (numberOf(key, CKA.CLASS) === ObjectClass.SECRET_KEY) return hmacScheme(mechanism, key);
  const keyType = numberOf(key, CKA.KEY_TYPE)!;
  if (keyType === KeyType.RSA) return rsaScheme(mechanism, key);
  if (keyType === KeyType.EC) return ecdsaScheme(mechanism, key);
  // All other key types end here. Both directions take the key from CKA.VALUE.
  const set = findParameterSet(keyType, numberOf(key, CKA.PARAMETER_SET));
  return postQuantumScheme(set, required(key, CKA.VALUE), mechanism);
}

export function prepareSign(mechanism: MechanismRecord, key: Attributes): Scheme['sign'] {
  assertMechanism(mechanism.mechanism, MechanismFlag.SIGN);
  return findScheme(mechanism, key).sign;
}

export function prepareVerify(mechanism: MechanismRecord, key: Attributes): Verify {
  assertMechanism(mechanism.mechanism, MechanismFlag.VERIFY);
  return findScheme(mechanism, key).verify;
}
