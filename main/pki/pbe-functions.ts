/*
 * Turns a password into key material and uses that to encrypt, decrypt or authenticate bytes. Two
 * derivations feed the same pair of cipher helpers: PBKDF2 yields only a key and takes the IV from
 * the caller, while the functions with PBKDF1 in their name use the PKCS#12 derivation, which
 * yields both from SHA-1. The MAC key comes from the PKCS#12 derivation too, whose long runs of
 * hash rounds move to a worker thread so that the calling thread stays free. No state is kept
 * between calls.
 */
import {
  createCipheriv,
  createDecipheriv,
  createHmac,
  hash,
  pbkdf2,
  randomBytes,
  timingSafeEqual,
} from 'node:crypto';
import { once } from 'node:events';
import { promisify } from 'node:util';
import { Worker } from 'node:worker_threads';
import { decryptRc2Cbc, encryptRc2Cbc } from './rc2';

/** Password-based encryption and MAC of PKCS#5 (RFC 8018) and PKCS#12 (RFC 7292). */

const deriveByPbkdf2 = promisify(pbkdf2);

/** Output and block length in bytes. */
const HASHES: Record<string, [output: number, block: number]> = {
  SHA1: [20, 64],
  SHA256: [32, 64],
  SHA384: [48, 128],
  SHA512: [64, 128],
};

/**
 * The one cipher name that goes to the local RC2 code; other names reach node:crypto unchanged.
 */
const RC2 = 'RC2-40-CBC';

/** More of them take longer than a thread of their own takes to start. */
const MOST_ROUNDS_HERE = 20_000;

export type PasswordEncoding = 'latin1' | 'utf8';

export interface PasswordSource {
  /**
   * PBKDF2 takes these bytes as they are, while the PKCS#12 derivation first decodes them to text
   * by `encoding`.
   */
  password: Uint8Array;
  /** What the bytes of the password are; "latin1" unless it says otherwise. */
  encoding?: PasswordEncoding;
  salt: Uint8Array;
  /**
   * In the PKCS#12 derivation this includes the first hash, so 2048 means one hash over the input
   * and 2047 over digests.
   */
  iterations: number;
}

/** What the PKCS#12 key derivation is asked for. */
enum KeyPurpose {
  /**
   * The number itself fills the diversifier block, so one password and salt give different bytes
   * for each purpose.
   */
  Key = 1,
  Iv = 2,
  Mac = 3,
}

export async function encryptUsingPBKDF2Password(
  cipher: string,
  keyLength: number,
  source: PasswordSource,
  hashName: string,
  iv: Uint8Array,
  message: Uint8Array,
): Promise<Uint8Array> {
  return encrypt(cipher, await pbkdf2Key(keyLength, source, hashName, iv), iv, message);
}

export async function decryptUsingPBKDF2Password(
  cipher: string,
  keyLength: number,
  source: PasswordSource,
  hashName: string,
  iv: Uint8Array,
  message: Uint8Array,
): Promise<Uint8Array> {
  return decrypt(cipher, await pbkdf2Key(keyLength, source, hashName, iv), iv, message);
}

export async function encryptUsingPBKDF1Password(
  cipher: string,
  keyLength: number,
  ivLength: number,
  source: PasswordSource,
  message: Uint8Array,
): Promise<Uint8Array> {
  // The IV is no parameter here: the same password, salt and count give the same key and IV again.
  const { key, iv } = await pkcs12Key(keyLength, ivLength, source);
  return encrypt(cipher, key, iv, message);
}

export async function decryptUsingPBKDF1Password(
  cipher: string,
  keyLength: number,
  ivLength: number,
  source: PasswordSource,
  message: Uint8Array,
): Promise<Uint8Array> {
  const { key, iv } = await pkcs12Key(keyLength, ivLength, source);
  return decrypt(cipher, key, iv, message);
}

export async function stampDataWithPassword(
  hashName: string,
  keyBits: number,
  source: PasswordSource,
  data: Uint8Array,
): Promise<Uint8Array> {
  // The table of hashes has no hyphens in its names, so "SHA-256" would be refused as unsupported.
  const plainName = withoutHyphen(hashName);
  const key = await makePKCS12B2Key(plainName, keyBits, source, KeyPurpose.Mac);
  return createHmac(plainName, key).update(data).digest();
}

export async function verifyDataStampedWithPassword(
  hashName: string,
  keyBits: number,
  source: PasswordSource,
  data: Uint8Array,
  mac: Uint8Array,
): Promise<boolean> {
  const expected = await stampDataWithPassword(hashName, keyBits, source, data);
  // The lengths are compared first because timingSafeEqual throws when they differ.
  return expected.length === mac.length && timingSafeEqual(expected, mac);
}

export function getRandomValues(length: number): Uint8Array<ArrayBuffer> {
  // The copy has an ArrayBuffer of its own with exactly `length` bytes, so its `buffer` can be
  // passed on whole.
  return new Uint8Array(randomBytes(length));
}

/** The key derivation of RFC 7292, appendix B.2. */
export async function makePKCS12B2Key(
  hashName: string,
  keyBits: number,
  { password, encoding = 'latin1', salt, iterations }: PasswordSource,
  purpose: KeyPurpose = KeyPurpose.Mac,
): Promise<Uint8Array> {
  const lengths = HASHES[hashName.toUpperCase()];
  if (!lengths) throw new Error('Unsupported hashing algorithm');
  const [outputLength, blockLength] = lengths;
  // The text is hashed as big-endian UTF-16 with a closing zero character: "a" becomes 00 61 00
  // 00, and an empty password still gives 00 00.
  const text = Buffer.from(`${Buffer.from(password).toString(encoding)}\0`, 'utf16le').swap16();
  const diversifier = Buffer.alloc(blockLength, purpose);
  let input = Buffer.concat([fillBlocks(salt, blockLength), fillBlocks(text, blockLength)]);

  const keyLength = keyBits / 8;
  const output: Buffer[] = [];
  // Each pass adds one digest. A key of 24 bytes from SHA1 takes two passes, 40 bytes, of which
  // the last 16 are cut off.
  while (output.length * outputLength < keyLength) {
    const first = hash(hashName, Buffer.concat([diversifier, input]), 'buffer');
    const digest = await hashAgain(hashName, first, iterations - 1);
    output.push(digest);
    // The digest is repeated to the block length, 20 bytes to 64 for SHA1, and added to every
    // block, so that the next pass hashes something else.
    input = addToBlocks(input, Buffer.alloc(blockLength, digest));
  }
  return Buffer.concat(output).subarray(0, keyLength);
}

async function hashAgain(hashName: string, first: Buffer, rounds: number): Promise<Buffer> {
  if (rounds > MOST_ROUNDS_HERE) return hashBeside(hashName, first, rounds);
  let digest = first;
  for (let round = 0; round < rounds; round++) digest = hash(hashName, digest, 'buffer');
  return digest;
}

/** A text, because a thread can't load the sources of the program, from which tests run. */
const THREAD = `
  const { hash } = require('node:crypto');
  const { parentPort, workerData } = require('node:worker_threads');
  let { hashName, digest, rounds } = workerData;
  for (; rounds > 0; rounds--) digest = hash(hashName, digest, 'buffer');
  parentPort.postMessage(digest);
`;

/**
 * If the thread fails, its "error" event makes `once` reject, so the failure reaches the caller.
 */
async function hashBeside(hashName: string, digest: Buffer, rounds: number): Promise<Buffer> {
  const thread = new Worker(THREAD, { eval: true, workerData: { hashName, digest, rounds } });
  const [result] = (await once(thread, 'message')) as [Uint8Array];
  // A Buffer arrives from another thread as a plain Uint8Array.
  return Buffer.from(result);
}

async function pkcs12Key(keyLength: number, ivLength: number, source: PasswordSource) {
  return {
    key: await makePKCS12B2Key('SHA1', 8 * keyLength, source, KeyPurpose.Key),
    iv: await makePKCS12B2Key('SHA1', 8 * ivLength, source, KeyPurpose.Iv),
  };
}

async function pbkdf2Key(length: number, source: PasswordSource, hashName: string, iv: Uint8Array) {
  // Refused before any time goes into the rounds.
  if (iv.length === 0) throw new Error('Unable to create cipher');
  const { password, salt, iterations } = source;
  return deriveByPbkdf2(password, salt, iterations, length, withoutHyphen(hashName));
}

function encrypt(name: string, key: Uint8Array, iv: Uint8Array, message: Uint8Array): Uint8Array {
  if (name === RC2) return encryptRc2Cbc(key, iv, message);
  const cipher = createCipheriv(name, key, iv);
  return Buffer.concat([cipher.update(message), cipher.final()]);
}

function decrypt(name: string, key: Uint8Array, iv: Uint8Array, message: Uint8Array): Uint8Array {
  if (name === RC2) return decryptRc2Cbc(key, iv, message);
  const decipher = createDecipheriv(name, key, iv);
  // `final` throws when the padding is wrong, which is how a wrong password mostly shows itself in
  // CBC mode.
  return Buffer.concat([decipher.update(message), decipher.final()]);
}

/** "SHA-256" is "SHA256" to the cryptography library. */
function withoutHyphen(hashName: string): string {
  return hashName.replace('-', '');
}

/**
 * Repeats the bytes up to whole blocks: 8 bytes of salt become 64, and 65 would become 128. Empty
 * input stays empty and adds no block.
 */
function fillBlocks(bytes: Uint8Array, blockLength: number): Buffer {
  const length = blockLength * Math.ceil(bytes.length / blockLength);
  return length === 0 ? Buffer.alloc(0) : Buffer.alloc(length, bytes);
}

/** Each block becomes block + addend + 1, without the overflow. */
function addToBlocks(input: Buffer, addend: Buffer): Buffer<ArrayBuffer> {
  const sum = Buffer.from(input);
  for (let start = 0; start < sum.length; start += addend.length) {
    // Starting at 1 supplies the "+ 1". With two-byte blocks, 00 ff plus 00 01 gives 01 01: the
    // last byte sums to 0x101, keeps 01 and carries 1. A carry out of the first byte is dropped,
    // as each block starts afresh.
    let carry = 1;
    for (let i = addend.length - 1; i >= 0; i--) {
      carry += sum[start + i]! + addend[i]!;
      sum[start + i] = carry & 0xff;
      carry >>= 8;
    }
  }
  return sum;
}
