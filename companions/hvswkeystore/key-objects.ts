/*
 * Turns attribute maps into key objects of node:crypto by way of JSON web keys. The public members
 * are built first, and a private key adds its secret ones to them. Errors of node:crypto come out
 * as a Refusal.
 */
import { createPrivateKey, createPublicKey, type JsonWebKey, type KeyObject } from 'node:crypto';
import { CKA, CKR, KeyType } from '../../platform/cryptoki/constants';
import { type Attributes, numberOf, RSA_PUBLIC_PARTS, RSA_SECRET_PARTS, required } from './attributes';
import { findCurve, unwrapPoint } from './curves';
import { Refusal } from './refusal';

const toBase64url = (bytes: Uint8Array) => Buffer.from(bytes).toString('base64url');

/** Members of a JSON web key, from the attributes that hold them. */
const toMembers = (key: Attributes, parts: Record<string, CKA>): JsonWebKey =>
  Object.fromEntries(Object.entries(parts).map(([name, type]) => [name, toBase64url(required(key, type))]));

function toJsonWebKey(key: Attributes): JsonWebKey {
  // Everything but EC is taken for RSA, so callers must sort out other key types beforehand.
  if (numberOf(key, CKA.KEY_TYPE) !== KeyType.EC) return { kty: 'RSA', ...toMembers(key, RSA_PUBLIC_PARTS) };
  const curve = findCurve(required(key, CKA.EC_PARAMS));
  const point = unwrapPoint(required(key, CKA.EC_POINT), curve);
  // Skips the format byte. With 32-byte coordinates X is bytes 1 to 32 and Y bytes 33 to 64.
  const split = 1 + curve.coordinateSize;
  return {
    kty: 'EC',
    crv: curve.crv,
    x: toBase64url(point.subarray(1, split)),
    y: toBase64url(point.subarray(split)),
  };
}

function withoutLibraryErrors(make: () => KeyObject): KeyObject {
  try {
    return make();
  } catch (error) {
    // A missing attribute or unknown curve found while building the web key keeps its own code.
    throw error instanceof Refusal ? error : new Refusal(CKR.ATTRIBUTE_VALUE_INVALID);
  }
}

/** An RSA or EC public key for node:crypto. */
export function toPublicKey(key: Attributes): KeyObject {
  return withoutLibraryErrors(() => createPublicKey({ key: toJsonWebKey(key), format: 'jwk' }));
}

/** An RSA or EC private key for node:crypto. */
export function toPrivateKey(key: Attributes): KeyObject {
  // An EC private key needs its point as well, since the web key has x and y beside d;
  // completeEcKey sets it.
  const secrets = numberOf(key, CKA.KEY_TYPE) === KeyType.EC ? { d: CKA.VALUE } : RSA_SECRET_PARTS;
  return withoutLibraryErrors(() =>
    createPrivateKey({ key: { ...toJsonWebKey(key), ...toMembers(key, secrets) }, format: 'jwk' }),
  );
}
