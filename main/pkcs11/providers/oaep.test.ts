/*
 * Checks the OAEP padding that is done in software, for a modulus of 256 bytes. Encoded blocks go
 * through bare RSA and are read by Node's own decryption, then by the decoder here. Blocks built
 * by hand, each with one flaw, must be refused with the error for that flaw.
 */
import { constants, generateKeyPairSync, privateDecrypt, publicEncrypt } from 'node:crypto';
import { expect, it } from 'vitest';
import { digest } from '../digest';
import { decodeOaep, encodeOaep, mgf1 } from './oaep';

const LABEL = Buffer.from('label');
const oaep = { hash: 'SHA-256', label: LABEL, modulusBytes: 256 };

// The limit is the modulus less two hashes and two bytes: for SHA-256, 256 - 2 * 32 - 2 = 190.
it.each([
  { hash: 'SHA-1', most: 214 },
  { hash: 'SHA-256', most: 190 },
  { hash: 'SHA3-512', most: 126 },
])('encodes up to $most bytes with $hash, as OpenSSL reads it', ({ hash, most }) => {
  const { privateKey, publicKey } = generateKeyPairSync('rsa', { modulusLength: 2048 });
  const message = Buffer.alloc(most, 1);
  const block = encodeOaep({ ...oaep, hash }, message);
  // Without padding the input must be as long as the modulus, so this also checks the block's
  // length.
  const secret = publicEncrypt({ key: publicKey, padding: constants.RSA_NO_PADDING }, block);
  const plain = privateDecrypt({ key: privateKey, oaepHash: hash, oaepLabel: LABEL }, secret);
  expect(plain).toEqual(message);
  expect(decodeOaep({ ...oaep, hash }, block)).toEqual(message);
  expect(() => encodeOaep({ ...oaep, hash }, Buffer.alloc(most + 1))).toThrow('Data too large');
});

/** Any block under its masks, with a seed of zero bytes. */
function hide(block: Buffer, first = 0): Buffer {
  // The 32 zero bytes are the seed. XOR with zero changes nothing, so the masked seed below is the
  // mask itself.
  const masked = mgf1('SHA-256', Buffer.alloc(32), block.length).map((byte, index) => byte ^ block[index]!);
  return Buffer.concat([Buffer.of(first), mgf1('SHA-256', masked, 32), masked]);
}

const HASH = digest('SHA-256', LABEL);
/**
 * 223 is 256 less the first byte and the seed of 32. `Buffer.concat` fills what the parts leave
 * with zero bytes.
 */
const fill = (...parts: Buffer[]) => Buffer.concat(parts, 223);

// After the label's hash come zero bytes, then a 1, then the message. The third block has a 2
// before the 1, and the last has no 1 at all.
it.each([
  {
    name: 'a first byte that is not zero',
    block: hide(fill(HASH, Buffer.of(1)), 1),
    error: 'Decryption failed',
  },
  {
    name: 'another label',
    block: hide(fill(digest('SHA-256', Buffer.of()), Buffer.of(1))),
    error: 'Label hash mismatch',
  },
  {
    name: 'something else before the message',
    block: hide(fill(HASH, Buffer.of(0, 2, 1))),
    error: 'Invalid padding',
  },
  { name: 'no message', block: hide(fill(HASH)), error: 'Invalid padding' },
])('refuses $name', ({ block, error }) => {
  expect(() => decodeOaep(oaep, block)).toThrow(error);
});
