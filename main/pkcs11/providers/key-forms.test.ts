/*
 * Takes keys through import, export and generation on one SoftHSM token, which all the tests share
 * after a single login. The tests go through the container's subtle, save one that calls a
 * provider and its crypto directly. Keys made by Node and fixed numbers serve as the measure. The
 * table at the end holds input that has to be refused, each with the message it must give.
 */
import { generateKeyPairSync } from 'node:crypto';
import { beforeAll, expect, it } from 'vitest';
import { exportNewKey } from '../../../companions/hvswkeystore/export-new-key';
import { makeToken, PIN, softHsm } from '../../../testbed/harness/tokens';
import type { Crypto } from '../crypto';
import type { CryptoKey } from '../crypto-key';
import type { EcdsaProvider } from './ecdsa';
import type { RsaSsaProvider } from './rsa-signatures';

const SSA = { name: 'RSASSA-PKCS1-v1_5', hash: 'SHA-256' };
const P256 = { name: 'ECDSA', namedCurve: 'P-256' };

/** SoftHSM keeps attributes as they are given. */
let container: Crypto;

beforeAll(async () => {
  container = (await makeToken(softHsm())).crypto!;
  await container.login(PIN);
});

/**
 * Keys are imported as extractable, since the tests export many of them again. Without usages the
 * list is empty.
 */
const importKey = (
  format: KeyFormat,
  data: BufferSource | JsonWebKey,
  algorithm: object,
  usages: KeyUsage[] = [],
) => container.subtle.importKey(format, data, algorithm as Algorithm, true, usages);

const toHex = (data: ArrayBuffer) => Buffer.from(data).toString('hex');

// The exponent 00 01 00 01 must come back as the three bytes 01 00 01, which is AQAB. The other
// one, 01 00 00 00 01, needs more than 32 bits and must keep all of its five bytes.
it('exports the numbers of an RSA key without leading zero bytes, and whole', async () => {
  const { n } = exportNewKey(generateKeyPairSync('rsa', { modulusLength: 1024 }).privateKey);
  const modulus = Buffer.from(n!, 'base64url');
  for (const [given, e] of [
    ['00010001', 'AQAB'],
    ['0100000001', 'AQAAAAE'],
  ] as const) {
    // One zero byte goes in front of the modulus, as a DER INTEGER would have it. The export must
    // equal `n` without that byte.
    const padded = Buffer.concat([Buffer.alloc(1), modulus]).toString('base64url');
    const jwk = { kty: 'RSA', n: padded, e: Buffer.from(given, 'hex').toString('base64url') };
    const key = await importKey('jwk', jwk, SSA, ['verify']);
    expect(await container.subtle.exportKey('jwk', key)).toMatchObject({ n, e, alg: 'RS256' });
  }
});

it('keeps the points and numbers of EC keys at full length', async () => {
  const { subtle } = container;
  const x = '6b17d1f2e12c4247f8bce6e563a440f277037d812deb33a0f4a13945d898c296';
  const y = '4fe342e2fe1a7f9b8ee7eb4a7c0f9e162bce33576b315ececbb6406837bf51f5';
  const publicKey = await importKey('raw', Buffer.from(`04${x}${y}`, 'hex'), P256, ['verify']);
  // The attribute holds the point inside a DER OCTET STRING: 04 is the tag, 41 the length of 65
  // bytes, and the next 04 marks an uncompressed point before its two coordinates of 32 bytes.
  expect(publicKey.key.getAttribute('pointEC').toString('hex')).toBe(`044104${x}${y}`);

  // The private key of that point is 1.
  const d = 'AQ';
  // `d` alone makes this a private key, so `x` and `y` may hold text that is no coordinate. `AQ`
  // is the single byte 01, shorter than the 32 bytes that the curve uses.
  const privateKey = await importKey('jwk', { kty: 'EC', d, x: 'ignored', y: 'ignored' }, P256, ['sign']);
  expect(privateKey.type).toBe('private');
  // The export must fill the number up to 32 bytes, or 64 hex digits. The expected DER carries no
  // public key beside it.
  const number = '01'.padStart(64, '0');
  expect(toHex(await subtle.exportKey('pkcs8', privateKey))).toBe(
    `3041020100301306072a8648ce3d020106082a8648ce3d030107042730250201010420${number}`,
  );
});

it.each([
  { name: 'ECDSA', namedCurve: 'k-256', pair: generateKeyPairSync('ec', { namedCurve: 'secp256k1' }) },
  { ...SSA, pair: generateKeyPairSync('rsa', { modulusLength: 1024 }) },
])('reads and writes $name keys as OpenSSL writes them', async ({ pair, ...algorithm }) => {
  // Going to the provider itself gives the test access to the conversions in `crypto`, and lets it
  // pass format names in mixed case.
  const provider = container.subtle.providers.get(algorithm.name) as EcdsaProvider | RsaSsaProvider;
  const { crypto } = provider;
  const pkcs8 = pair.privateKey.export({ format: 'der', type: 'pkcs8' });
  // `kty` and `crv` are taken out, so that the comparison below covers just the numbers of the
  // key.
  const { kty, crv, ...numbers } = exportNewKey(pair.privateKey);
  const jwk = crypto.pkcs2jwk(pkcs8);
  expect(jwk).toMatchObject(numbers);
  // Byte equality shows that nothing is lost or reordered on the way from PKCS8 to the JSON web
  // key and back.
  expect(Buffer.from(crypto.jwk2pkcs(jwk))).toEqual(pkcs8);

  const spki = pair.publicKey.export({ format: 'der', type: 'spki' });
  // `SPKI` here and `Spki` below are spelled unlike the lower case that the key families expect,
  // so the provider has to convert them first.
  const key = await provider.onImportKey('SPKI', spki, { ...algorithm, hash: { name: 'SHA-256' } }, true, []);
  expect(Buffer.from((await provider.onExportKey('Spki', key)) as ArrayBuffer)).toEqual(spki);
});

it.each([
  { name: 'AES-CBC', length: 192, bytes: 24, label: 'AES-192' },
  { name: 'HMAC', length: 40, bytes: 5, label: 'HMAC' },
])('labels an imported $name key that has no label', async ({ name, length, bytes, label }) => {
  // The request has no length, so the expected one must come from the data: 24 bytes give 192
  // bits, 5 bytes give 40.
  const key = await importKey('raw', new Uint8Array(bytes).fill(1), { name, hash: 'SHA-1' });
  expect(key.algorithm).toMatchObject({ label, length });
});

it('makes HMAC keys of whole bytes', async () => {
  const algorithm = { name: 'HMAC', hash: 'SHA-256', length: 300 } as Algorithm;
  const key: CryptoKey = await container.subtle.generateKey(algorithm, true, ['sign']);
  // 300 leaves 4 when divided by 8, so 296 bits remain, which are 37 bytes.
  expect(key.algorithm.length).toBe(296);
});

/**
 * The pairs are made once, while the file loads, because the table below already needs their
 * encodings.
 */
const rsa = generateKeyPairSync('rsa', { modulusLength: 1024 });
const ec = generateKeyPairSync('ec', { namedCurve: 'prime256v1' });
const spki = (key: typeof rsa) => key.publicKey.export({ format: 'der', type: 'spki' });
const pkcs8 = (key: typeof rsa) => key.privateKey.export({ format: 'der', type: 'pkcs8' });

// Some rows get past the first checks on purpose. The public RSA key given as `pkcs8` has the
// right algorithm identifier and fails only when its parts are read. `subarray(1)` cuts off the
// SEQUENCE tag, so there the outer structure is what fails.
it.each<{ form: KeyFormat; data: BufferSource | JsonWebKey; algorithm: object; error: string }>([
  {
    form: 'raw',
    data: new Uint8Array(20),
    algorithm: { name: 'AES-GCM' },
    error: 'keyData: Is wrong key length',
  },
  { form: 'jwk', data: { kty: 'oct' }, algorithm: { name: 'AES-CBC' }, error: 'jwk.k: Cannot get required' },
  { form: 'spki', data: spki(ec), algorithm: { name: 'AES-CBC' }, error: "format: Must be 'jwk' or 'raw'" },
  { form: 'raw', data: spki(rsa), algorithm: SSA, error: "format: Must be 'jwk', 'pkcs8' or 'spki'" },
  { form: 'spki', data: spki(ec), algorithm: SSA, error: 'SPKI is not RSA public key' },
  { form: 'pkcs8', data: pkcs8(ec), algorithm: SSA, error: 'PKCS8 is not RSA private key' },
  { form: 'pkcs8', data: spki(rsa), algorithm: SSA, error: 'The RSA key has other parts' },
  { form: 'spki', data: spki(rsa), algorithm: P256, error: 'SPKI is not EC public key' },
  { form: 'pkcs8', data: pkcs8(rsa), algorithm: P256, error: 'PKCS8 is not EC private key' },
  { form: 'spki', data: spki(ec).subarray(1), algorithm: P256, error: 'The key is not a DER SEQUENCE' },
  {
    form: 'spki',
    data: spki(ec),
    algorithm: { name: 'ECDSA' },
    error: 'Absent mandatory parameter "namedCurve"',
  },
  { form: 'jwk', data: { kty: 'RSA', n: 'AQAB' }, algorithm: SSA, error: 'Absent mandatory parameter "e"' },
])('refuses to import $form into $algorithm.name: $error', async ({ form, data, algorithm, error }) => {
  await expect(importKey(form, data, algorithm)).rejects.toThrow(error);
});
