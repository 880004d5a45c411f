import { createPrivateKey, createPublicKey, type JsonWebKey, type KeyObject } from 'node:crypto';
import { CKA, CKR, KeyType } from '../../platform/cryptoki/constants';
import { type Attributes, numberOf, required } from './attributes';
import { findCurve, unwrapPoint } from './curves';
import { Refusal } from './refusal';

const toBase64url = (bytes: Uint8Array) => Buffer.from(bytes).toString('base64url');

function toJsonWebKey(key: Attributes): JsonWebKey {
  const text = (type: CKA) => toBase64url(required(key, type));
  if (numberOf(key, CKA.KEY_TYPE) === KeyType.EC) {
    const curve = findCurve(required(key, CKA.EC_PARAMS));
    const point = unwrapPoint(required(key, CKA.EC_POINT), curve);
    const split = 1 + curve.coordinateSize;
    return {
      kty: 'EC',
      crv: curve.crv,
      x: toBase64url(point.subarray(1, split)),
      y: toBase64url(point.subarray(split)),
    };
  }
  return { kty: 'RSA', n: text(CKA.MODULUS), e: text(CKA.PUBLIC_EXPONENT) };
}

function withoutLibraryErrors(make: () => KeyObject): KeyObject {
  try {
    return make();
  } catch (error) {
    throw error instanceof Refusal ? error : new Refusal(CKR.ATTRIBUTE_VALUE_INVALID);
  }
}

/** An RSA or EC public key for node:crypto. */
export function toPublicKey(key: Attributes): KeyObject {
  return withoutLibraryErrors(() => createPublicKey({ key: toJsonWebKey(key), format: 'jwk' }));
}

/** An RSA or EC private key for node:crypto. */
export function toPrivateKey(key: Attributes): KeyObject {
  const text = (type: CKA) => toBase64url(required(key, type));
  return withoutLibraryErrors(() => {
    const jwk =
      numberOf(key, CKA.KEY_TYPE) === KeyType.EC
        ? { d: text(CKA.VALUE) }
        : {
            d: text(CKA.PRIVATE_EXPONENT),
            p: text(CKA.PRIME_1),
            q: text(CKA.PRIME_2),
            dp: text(CKA.EXPONENT_1),
            dq: text(CKA.EXPONENT_2),
            qi: text(CKA.COEFFICIENT),
          };
    return createPrivateKey({ key: { ...toJsonWebKey(key), ...jwk }, format: 'jwk' });
  });
}
