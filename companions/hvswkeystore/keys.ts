/*
 * Fills in the attributes that follow from a key's own material and refuses material that doesn't
 * fit together. The map that is passed in is changed in place. RSA and EC keys are completed first
 * and then go through node:crypto, which needs the finished modulus, exponent or point to give the
 * public key info; post-quantum keys encode theirs directly.
 */
import { createECDH, createPublicKey } from 'node:crypto';
import { CKA, CKR, KeyType, ObjectClass } from '../../platform/cryptoki/constants';
import { wrapPoint } from '../../platform/cryptoki/template';
import { type Attributes, numberOf, RSA_PUBLIC_PARTS, RSA_SECRET_PARTS, required, ulong } from './attributes';
import { findCurve, unwrapPoint } from './curves';
import { toPrivateKey, toPublicKey } from './key-objects';
import { findParameterSet } from './post-quantum';
import { encodePublicKeyInfo } from './private-key-info';
import { Refusal } from './refusal';

/**
 * The '0' makes an empty buffer the number 0, where BigInt would throw on a bare "0x".
 */
const toInteger = (bytes: Buffer) => BigInt(`0x${bytes.toString('hex') || '0'}`);

/**
 * Hex digits must come in pairs for whole bytes: 65537 is "10001" and becomes "010001". Zero gives
 * a single zero byte.
 */
function fromInteger(value: bigint): Buffer {
  const hex = value.toString(16);
  return Buffer.from(hex.padStart(hex.length + (hex.length % 2), '0'), 'hex');
}

/**
 * The extended Euclidean algorithm: a stays equal to x * value modulo the modulus, so once a is 1,
 * x is the inverse. For 3 modulo 20, a runs through 3, 20, 3, 2, 1 and x ends at 7; 3 * 7 = 21,
 * which leaves 1.
 */
function invert(value: bigint, modulus: bigint): bigint {
  let [a, b, x, y] = [value % modulus, modulus, 1n, 0n];
  while (a > 1n) {
    // The two numbers share a factor greater than 1, so there is no inverse, and the division
    // below would be by zero.
    if (b === 0n) throw new Refusal(CKR.ATTRIBUTE_VALUE_INVALID);
    const quotient = a / b;
    [a, b, x, y] = [b, a % b, y, x - quotient * y];
  }
  if (a !== 1n) throw new Refusal(CKR.ATTRIBUTE_VALUE_INVALID);
  // For 3 modulo 7 the loop ends at x = -2, which becomes 5.
  return x < 0n ? x + modulus : x;
}

function completeRsaKey(key: Attributes, isPrivate: boolean): void {
  // DER integers carry a leading zero that belongs to no number.
  for (const type of Object.values({ ...RSA_PUBLIC_PARTS, ...RSA_SECRET_PARTS })) {
    const value = key.get(type);
    if (value) key.set(type, fromInteger(toInteger(value)));
  }
  required(key, CKA.PUBLIC_EXPONENT);
  // If just one of the two is missing, both are worked out anew from the primes.
  if (isPrivate && !(key.has(CKA.MODULUS) && key.has(CKA.PRIVATE_EXPONENT))) {
    const p = toInteger(required(key, CKA.PRIME_1));
    const q = toInteger(required(key, CKA.PRIME_2));
    key.set(CKA.MODULUS, fromInteger(p * q));
    key.set(
      CKA.PRIVATE_EXPONENT,
      fromInteger(invert(toInteger(required(key, CKA.PUBLIC_EXPONENT)), (p - 1n) * (q - 1n))),
    );
  }
  // Binary digits have no leading zeros, so their number is the bit length: 5 is "101", three
  // bits.
  key.set(CKA.MODULUS_BITS, ulong(toInteger(required(key, CKA.MODULUS)).toString(2).length));
}

function completeEcKey(key: Attributes, isPrivate: boolean): void {
  const curve = findCurve(required(key, CKA.EC_PARAMS));
  if (!isPrivate) {
    key.set(CKA.EC_POINT, wrapPoint(unwrapPoint(required(key, CKA.EC_POINT), curve)));
    return;
  }
  const ecdh = createECDH(curve.opensslName);
  // Dropping the zeros first lets the check measure the number itself. It is then filled up to the
  // coordinate size, so 31 bytes on a 32-byte curve get one zero in front.
  const scalar = fromInteger(toInteger(required(key, CKA.VALUE)));
  if (scalar.length > curve.coordinateSize) throw new Refusal(CKR.ATTRIBUTE_VALUE_INVALID);
  ecdh.setPrivateKey(scalar);
  key.set(CKA.VALUE, Buffer.concat([Buffer.alloc(curve.coordinateSize - scalar.length), scalar]));
  // The point is computed from the scalar, and one that came with a private key is overwritten.
  key.set(CKA.EC_POINT, wrapPoint(ecdh.getPublicKey()));
}

function completePostQuantumKey(key: Attributes, keyType: number, isPrivate: boolean): void {
  const set = findParameterSet(keyType, numberOf(key, CKA.PARAMETER_SET));
  const { lengths } = set.signer;
  const seed = keyType === KeyType.ML_DSA ? key.get(CKA.SEED) : undefined;
  if (isPrivate && seed) {
    if (seed.length !== lengths.seed) throw new Refusal(CKR.ATTRIBUTE_VALUE_INVALID);
    const value = Buffer.from(set.signer.keygen(seed).secretKey);
    // A seed and a value given together must belong to the same key. Without a value the
    // comparison is undefined, not false, and passes.
    if (key.get(CKA.VALUE)?.equals(value) === false) throw new Refusal(CKR.ATTRIBUTE_VALUE_INVALID);
    key.set(CKA.VALUE, value);
  }
  const value = required(key, CKA.VALUE);
  if (value.length !== (isPrivate ? lengths.secretKey : lengths.publicKey)) {
    throw new Refusal(CKR.ATTRIBUTE_VALUE_INVALID);
  }
  key.set(CKA.PUBLIC_KEY_INFO, encodePublicKeyInfo(set, isPrivate ? set.signer.getPublicKey(value) : value));
}

/**
 * Works out the attributes that follow from the key itself: CKA_PUBLIC_KEY_INFO on every key of a pair, the
 * point on private EC keys, the parts of an RSA key that its primes give. Refuses a key that is none.
 */
export function completeKey(key: Attributes): void {
  const keyType = numberOf(key, CKA.KEY_TYPE);
  const isPrivate = numberOf(key, CKA.CLASS) === ObjectClass.PRIVATE_KEY;
  if (numberOf(key, CKA.CLASS) === ObjectClass.SECRET_KEY) {
    const { length } = required(key, CKA.VALUE);
    if (keyType === KeyType.AES && ![16, 24, 32].includes(length)) {
      throw new Refusal(CKR.ATTRIBUTE_VALUE_INVALID);
    }
    key.set(CKA.VALUE_LEN, ulong(length));
    return;
  }
  switch (keyType) {
    case KeyType.RSA:
      completeRsaKey(key, isPrivate);
      break;
    case KeyType.EC:
      completeEcKey(key, isPrivate);
      break;
    case KeyType.ML_DSA:
    case KeyType.SLH_DSA:
      completePostQuantumKey(key, keyType, isPrivate);
      // The public key info is set already, and the step after the switch is for RSA and EC only.
      return;
    default:
      throw new Refusal(CKR.ATTRIBUTE_VALUE_INVALID);
  }
  // A private key gets the info of its public half, so both keys of a pair carry the same.
  const keyObject = isPrivate ? createPublicKey(toPrivateKey(key)) : toPublicKey(key);
  key.set(CKA.PUBLIC_KEY_INFO, keyObject.export({ type: 'spki', format: 'der' }));
}
