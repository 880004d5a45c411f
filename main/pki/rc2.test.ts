/*
 * Checks the RC2 code against the `openssl` command, which must be installed with its legacy
 * provider, and then checks how failed decryptions are reported.
 */
import { execFileSync } from 'node:child_process';
import { expect, it } from 'vitest';
import { decryptRc2Cbc, encryptRc2Cbc } from './rc2';

/**
 * Five bytes make the 40-bit key that the "rc2-40" cipher below expects.
 */
const key = Buffer.from('0123456789', 'hex');
const iv = Buffer.from('fedcba9876543210', 'hex');

// The lengths cover an empty message, one byte short of a block, a full block and many chained
// blocks.
it.each([0, 7, 8, 1000])('gives the same bytes as openssl for %i bytes, and takes them back', (length) => {
  const message = Buffer.from(Array.from({ length }, (_, i) => (i * 37) & 0xff));
  const cipher = ['enc', '-rc2-40-cbc', '-provider', 'legacy', '-provider', 'default'];
  const options = ['-K', key.toString('hex'), '-iv', iv.toString('hex')];
  const expected = execFileSync('openssl', [...cipher, ...options], { input: message });
  const encrypted = encryptRc2Cbc(key, iv, message);
  expect(Buffer.from(encrypted).toString('hex')).toBe(expected.toString('hex'));
  expect(Buffer.from(decryptRc2Cbc(key, iv, encrypted)).equals(message)).toBe(true);
});

// Eight bytes encrypt to 16, so the cuts leave 13 bytes, which is no whole number of blocks, and
// none at all.
it.each([
  { name: 'a wrong key', key: Buffer.from('ff23456789', 'hex'), cut: 0 },
  { name: 'a cut message', key, cut: 3 },
  { name: 'no message', key, cut: 16 },
])('reports $name as a failed decryption', ({ key: other, cut }) => {
  const encrypted = encryptRc2Cbc(key, iv, Buffer.alloc(8, 'x'));
  const decrypt = () => decryptRc2Cbc(other, iv, encrypted.subarray(0, encrypted.length - cut));
  expect(decrypt).toThrow(expect.objectContaining({ code: 'ERR_OSSL_BAD_DECRYPT' }));
});
