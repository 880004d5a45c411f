/*
 * Does RSA signing, verifying, encryption and decryption on data the caller has already hashed or
 * padded as needed. PKCS#1 v1.5 and OAEP mostly lean on the paddings of node:crypto, while PSS is
 * built here from MGF1 and the bare RSA operation. Sizes are checked first so that each mistake
 * gets its own return value. Signing and encrypting refuse bad input by throwing, whereas the
 * verify functions answer false for a signature that does not fit.
 */
import {
  constants,
  createHash,
  type KeyObject,
  privateDecrypt,
  privateEncrypt,
  publicDecrypt,
  publicEncrypt,
  randomBytes,
} from 'node:crypto';
import { CKR } from '../../platform/cryptoki/constants';
import type { Hash } from './hashes';
import { Refusal } from './refusal';

const { RSA_NO_PADDING, RSA_PKCS1_OAEP_PADDING, RSA_PKCS1_PADDING } = constants;

const modulusBits = (key: KeyObject) => key.asymmetricKeyDetails!.modulusLength!;
/**
 * Rounds up: a modulus of 2049 bits takes 257 bytes.
 */
const modulusBytes = (key: KeyObject) => Math.ceil(modulusBits(key) / 8);

/**
 * Leading zeros keep the big-endian number the same while filling the block to the modulus size,
 * which RSA_NO_PADDING demands.
 */
function padLeft(data: Uint8Array, size: number): Buffer {
  if (data.length > size) throw new Refusal(CKR.DATA_LEN_RANGE);
  return Buffer.concat([Buffer.alloc(size - data.length), data]);
}

/** The bare RSA operation (CKM_RSA_X_509). */
const apply = (operation: typeof privateDecrypt) => (key: KeyObject, data: Uint8Array) => {
  const block = padLeft(data, modulusBytes(key));
  try {
    // Still fails for a full-size block whose number is not below the modulus.
    return operation({ key, padding: RSA_NO_PADDING }, block);
  } catch {
    throw new Refusal(CKR.DATA_INVALID);
  }
};
export const applyPrivateKey = apply(privateDecrypt);
export const applyPublicKey = apply(publicEncrypt);

/** Signs the given bytes, a DigestInfo as a rule, without hashing them. */
export function signPkcs1(key: KeyObject, data: Uint8Array): Buffer {
  // The padding takes at least 11 bytes: 0, 1, eight filler bytes and a closing 0. A 2048-bit key
  // leaves 245 for the data.
  if (data.length > modulusBytes(key) - 11) throw new Refusal(CKR.DATA_LEN_RANGE);
  return privateEncrypt({ key, padding: RSA_PKCS1_PADDING }, data);
}

export function verifyPkcs1(key: KeyObject, data: Uint8Array, signature: Uint8Array): boolean {
  try {
    // Recovers what was signed and compares it whole, so `data` must be the same bytes that
    // signPkcs1 got, DigestInfo included.
    return publicDecrypt({ key, padding: RSA_PKCS1_PADDING }, signature).equals(data);
  } catch {
    return false;
  }
}

export function encryptPkcs1(key: KeyObject, data: Uint8Array): Buffer {
  if (data.length > modulusBytes(key) - 11) throw new Refusal(CKR.DATA_LEN_RANGE);
  return publicEncrypt({ key, padding: RSA_PKCS1_PADDING }, data);
}

/** RFC 8017, section 7.2.2. Node refuses this padding for decryption, so it is taken off here. */
export function decryptPkcs1(key: KeyObject, data: Uint8Array): Buffer {
  if (data.length !== modulusBytes(key)) throw new Refusal(CKR.ENCRYPTED_DATA_LEN_RANGE);
  const block = applyPrivateKey(key, data);
  // The first zero after the 0, 2 header ends the filler. The filler has at least eight bytes, at
  // 2 to 9, so a valid `end` is 10 or more; -1 for no zero fails the same test.
  const end = block.indexOf(0, 2);
  if (block[0] !== 0 || block[1] !== 2 || end < 10) throw new Refusal(CKR.ENCRYPTED_DATA_INVALID);
  return block.subarray(end + 1);
}

export function encryptOaep(
  key: KeyObject,
  { name, size }: Hash,
  label: Uint8Array,
  data: Uint8Array,
): Buffer {
  // OAEP spends two hashes and two bytes: with 2048 bits and SHA-256, 256 - 64 - 2 leaves 190.
  if (data.length > modulusBytes(key) - 2 * size - 2) throw new Refusal(CKR.DATA_LEN_RANGE);
  return publicEncrypt({ key, padding: RSA_PKCS1_OAEP_PADDING, oaepHash: name, oaepLabel: label }, data);
}

export function decryptOaep(key: KeyObject, { name }: Hash, label: Uint8Array, data: Uint8Array): Buffer {
  if (data.length !== modulusBytes(key)) throw new Refusal(CKR.ENCRYPTED_DATA_LEN_RANGE);
  try {
    return privateDecrypt({ key, padding: RSA_PKCS1_OAEP_PADDING, oaepHash: name, oaepLabel: label }, data);
  } catch {
    throw new Refusal(CKR.ENCRYPTED_DATA_INVALID);
  }
}

const hash = (name: string, ...parts: Uint8Array[]) => createHash(name).update(Buffer.concat(parts)).digest();

/** XORs the mask of RFC 8017, appendix B.2.1, onto `data`. */
function mask(name: string, seed: Uint8Array, data: Buffer): Buffer {
  // Works on a copy, so the caller's buffer stays as it was. Masking twice with the same seed
  // gives the data back, which verifyPss relies on.
  const masked = Buffer.from(data);
  let block = Buffer.alloc(0);
  for (let i = 0; i < masked.length; i++) {
    // `block` is empty at first, and `|| 1` makes the offset 0 so that counter 0 is hashed. With
    // SHA-256 the next hash falls at i = 32, with counter 1.
    const offset = i % (block.length || 1);
    if (offset === 0) {
      const counter = Buffer.alloc(4);
      counter.writeUInt32BE(block.length ? i / block.length : 0);
      block = hash(name, seed, counter);
    }
    masked[i]! ^= block[offset]!;
  }
  return masked;
}

/**
 * Signs a digest that the caller made (RFC 8017, sections 8.1.1 and 9.1.1). node:crypto makes PSS signatures
 * only over data that it hashes itself.
 */
export function signPss(
  key: KeyObject,
  { name, size }: Hash,
  saltLength: number,
  digest: Uint8Array,
): Buffer {
  if (digest.length !== size) throw new Refusal(CKR.DATA_LEN_RANGE);
  // The encoded message is one bit shorter than the modulus, which keeps it below it. For 2048
  // bits that is 2047 bits in 256 bytes; for 2049 it is 2048 bits, also 256 bytes, and
  // applyPrivateKey puts a zero in front.
  const bits = modulusBits(key) - 1;
  const length = Math.ceil(bits / 8);
  if (length < size + saltLength + 2) throw new Refusal(CKR.KEY_SIZE_RANGE);
  const salt = randomBytes(saltLength);
  const hashed = hash(name, Buffer.alloc(8), digest, salt);
  const padding = Buffer.alloc(length - size - saltLength - 2);
  const block = mask(name, hashed, Buffer.concat([padding, Buffer.of(1), salt]));
  // Clears the bits beyond `bits`: one for a 2048-bit modulus, none for 2049.
  block[0]! &= 0xff >> (8 * length - bits);
  return applyPrivateKey(key, Buffer.concat([block, hashed, Buffer.of(0xbc)]));
}

/** RFC 8017, sections 8.1.2 and 9.1.2. */
export function verifyPss(
  key: KeyObject,
  { name, size }: Hash,
  saltLength: number,
  digest: Uint8Array,
  signature: Uint8Array,
): boolean {
  const bits = modulusBits(key) - 1;
  const length = Math.ceil(bits / 8);
  if (signature.length !== modulusBytes(key) || length < size + saltLength + 2) return false;
  let encoded: Buffer;
  try {
    encoded = publicEncrypt({ key, padding: RSA_NO_PADDING }, signature);
  } catch {
    return false;
  }
  // One byte when the modulus has a bit more than whole bytes, otherwise empty. It must be zero.
  const surplus = encoded.subarray(0, encoded.length - length);
  encoded = encoded.subarray(encoded.length - length);
  const unusedBits = 8 * length - bits;
  const hashed = encoded.subarray(-size - 1, -1);
  if (surplus.some((byte) => byte !== 0) || encoded.at(-1) !== 0xbc) return false;
  if (encoded[0]! >> (8 - unusedBits) !== 0) return false;
  const block = mask(name, hashed, encoded.subarray(0, length - size - 1));
  block[0]! &= 0xff >> unusedBits;
  // Counted from the start because a salt length of 0 must give an empty slice; subarray(-0) would
  // return the whole block.
  const salt = block.subarray(block.length - saltLength);
  const padding = block.subarray(0, block.length - saltLength - 1);
  return (
    padding.every((byte) => byte === 0) &&
    block[padding.length] === 1 &&
    hash(name, Buffer.alloc(8), digest, salt).equals(hashed)
  );
}
