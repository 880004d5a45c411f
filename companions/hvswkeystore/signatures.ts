import { createHash, createHmac, type KeyObject, sign, timingSafeEqual, verify } from 'node:crypto';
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
import { findParameterSet, prepareSignature, prepareVerification } from './post-quantum';
import { Refusal } from './refusal';
import { signPkcs1, signPss, verifyPkcs1, verifyPss } from './rsa';

type Sign = (data: Uint8Array) => Buffer;
export type Verify = (data: Uint8Array, signature: Uint8Array) => boolean;

/** A signature scheme that is ready but for the key. */
interface Scheme {
  sign(key: KeyObject, data: Uint8Array): Buffer;
  verify(key: KeyObject, data: Uint8Array, signature: Uint8Array): boolean;
}

const digestOf = (hash: Hash, data: Uint8Array) => createHash(hash.name).update(data).digest();

function pssScheme(mechanism: MechanismRecord, named: Hash | undefined): Scheme {
  const { hashAlg, mgf, saltLen } = needParameter(mechanism, MechParams.RsaPSS);
  const hash = hashes.find((each) => each.digest === hashAlg);
  if (!hash || hash.mgf !== mgf || (named && named !== hash)) throw new Refusal(CKR.MECHANISM_PARAM_INVALID);
  const prepare = (data: Uint8Array) => (named ? digestOf(hash, data) : data);
  return {
    sign: (key, data) => signPss(key, hash, saltLen, prepare(data)),
    verify: (key, data, signature) => verifyPss(key, hash, saltLen, prepare(data), signature),
  };
}

function rsaScheme(mechanism: MechanismRecord): Scheme {
  const number = mechanism.mechanism;
  if (number === M.RSA_PKCS) return { sign: signPkcs1, verify: verifyPkcs1 };
  const pss = hashes.find((hash) => hash.pss === number);
  if (pss || number === M.RSA_PKCS_PSS) return pssScheme(mechanism, pss);
  const hash = hashes.find((each) => each.pkcs1 === number);
  if (!hash) throw new Refusal(CKR.KEY_TYPE_INCONSISTENT);
  return {
    sign: (key, data) => sign(hash.name, data, key),
    verify: (key, data, signature) => verify(hash.name, data, key, signature),
  };
}

const dsaEncoding = 'ieee-p1363';

/** Sign and check a digest that the caller made, which node:crypto doesn't offer. */
const digestSigners: Record<Curve['crv'], typeof p256> = {
  'P-256': p256,
  'P-384': p384,
  'P-521': p521,
  secp256k1,
};

function prepareEcdsa(number: number, key: Attributes): { sign: Sign; verify: Verify } {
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
  const options = { prehash: false, lowS: false } as const;
  return {
    sign: (digest) => Buffer.from(digestSigner.sign(digest, required(key, CKA.VALUE), options)),
    verify: (digest, signature) =>
      signature.length === 2 * curve.coordinateSize &&
      digestSigner.verify(signature, digest, unwrapPoint(required(key, CKA.EC_POINT), curve), options),
  };
}

function prepareHmac(number: number, key: Attributes): Sign {
  const hash = hashes.find((each) => each.hmac === number);
  if (!hash) throw new Refusal(CKR.KEY_TYPE_INCONSISTENT);
  return (data) => createHmac(hash.name, required(key, CKA.VALUE)).update(data).digest();
}

export function prepareSign(mechanism: MechanismRecord, key: Attributes): Sign {
  assertMechanism(mechanism.mechanism, MechanismFlag.SIGN);
  const keyType = numberOf(key, CKA.KEY_TYPE)!;
  if (numberOf(key, CKA.CLASS) === ObjectClass.SECRET_KEY) return prepareHmac(mechanism.mechanism, key);
  switch (keyType) {
    case KeyType.RSA: {
      const scheme = rsaScheme(mechanism);
      return (data) => scheme.sign(toPrivateKey(key), data);
    }
    case KeyType.EC:
      return prepareEcdsa(mechanism.mechanism, key).sign;
    default: {
      const set = findParameterSet(keyType, numberOf(key, CKA.PARAMETER_SET));
      return prepareSignature(set, required(key, CKA.VALUE), mechanism);
    }
  }
}

export function prepareVerify(mechanism: MechanismRecord, key: Attributes): Verify {
  assertMechanism(mechanism.mechanism, MechanismFlag.VERIFY);
  const keyType = numberOf(key, CKA.KEY_TYPE)!;
  if (numberOf(key, CKA.CLASS) === ObjectClass.SECRET_KEY) {
    const makeCode = prepareHmac(mechanism.mechanism, key);
    return (data, signature) => {
      const code = makeCode(data);
      return code.length === signature.length && timingSafeEqual(code, signature);
    };
  }
  switch (keyType) {
    case KeyType.RSA: {
      const scheme = rsaScheme(mechanism);
      return (data, signature) => scheme.verify(toPublicKey(key), data, signature);
    }
    case KeyType.EC:
      return prepareEcdsa(mechanism.mechanism, key).verify;
    default: {
      const set = findParameterSet(keyType, numberOf(key, CKA.PARAMETER_SET));
      return prepareVerification(set, required(key, CKA.VALUE), mechanism);
    }
  }
}
