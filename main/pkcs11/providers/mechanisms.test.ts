/*
 * Checks which mechanisms and parameters reach the Cryptoki library when keys are used. A wrapper
 * around the software library records the operations that are started, and can report a shorter
 * mechanism list than the library has. One container serves all the tests, so `offered` and `used`
 * are reset before each of them. Node's own WebCrypto verifies and decrypts the results as an
 * independent second opinion.
 */
import { webcrypto } from 'node:crypto';
import { beforeAll, beforeEach, expect, it } from 'vitest';
import { MechanismEnum } from '../../../platform/cryptoki/constants';
import {
  type Cryptoki,
  type Handle,
  type MechanismRecord,
  MechParams,
} from '../../../platform/cryptoki/types';
import { makeToken, PIN, softwareLibrary } from '../../../testbed/harness/tokens';
import type { Reauthentication } from '../always-authenticate';
import type { Crypto } from '../crypto';
import type { CryptoKey } from '../crypto-key';

const DATA = Buffer.from('to be signed');
const RSA = { modulusLength: 2048, publicExponent: Uint8Array.of(1, 0, 1), hash: 'SHA-256' };
const EC = { name: 'ECDSA', namedCurve: 'P-256' };

const node = webcrypto.subtle as SubtleCrypto;
const software = softwareLibrary();
let container: Crypto;
/** What the slot lists, instead of everything. */
let offered: Name[] | undefined;
/** The mechanisms of the operations that were started. */
let used: MechanismRecord[] = [];

type Name = keyof typeof MechanismEnum;

function recorded(method: 'C_SignInit' | 'C_EncryptInit' | 'C_DecryptInit') {
  const value: Cryptoki[typeof method] = (session, record, key) => {
    // The record is kept before the call goes on, so an operation that the library refuses is
    // recorded too.
    used.push(record);
    software[method](session, record, key);
  };
  return { value };
}

beforeAll(async () => {
  // The software library is the prototype, so calls that are not replaced here still reach it.
  const library: Cryptoki = Object.create(software, {
    C_GetMechanismList: {
      // `offered` is read at each call, so a test can change the list after its keys are made.
      // Undefined means the real list.
      value: (slot: Handle) =>
        offered?.map((name) => MechanismEnum[name]) ?? software.C_GetMechanismList(slot),
    },
    C_SignInit: recorded('C_SignInit'),
    C_EncryptInit: recorded('C_EncryptInit'),
    C_DecryptInit: recorded('C_DecryptInit'),
  });
  container = (await makeToken(library)).crypto!;
  await container.login(PIN);
});

beforeEach(() => {
  // Without this a short list from one test would limit key generation in the next.
  offered = undefined;
  used = [];
});

/**
 * A numeric enum also maps its values back to names, which makes failures readable.
 */
const usedNames = () => used.map(({ mechanism }) => MechanismEnum[mechanism]);

const generate = (algorithm: Algorithm, ...usages: KeyUsage[]) =>
  container.subtle.generateKey(algorithm, true, usages);

// The last suitable entry in the slot's list wins. In the first row that is ECDSA, as it follows
// ECDSA_SHA256. In the second, ECDSA_SHA384 comes last but does not suit SHA-256, so ECDSA_SHA256
// is taken. The RSA rows list just the raw mechanism, so the hash has to be worked out before the
// token signs.
it.each<{ algorithm: Algorithm & Record<string, unknown>; listed: Name[]; expected: Name }>([
  { algorithm: EC, listed: ['ECDSA_SHA256', 'ECDSA'], expected: 'ECDSA' },
  { algorithm: EC, listed: ['ECDSA', 'ECDSA_SHA256', 'ECDSA_SHA384'], expected: 'ECDSA_SHA256' },
  { algorithm: { name: 'RSASSA-PKCS1-v1_5', ...RSA }, listed: ['RSA_PKCS'], expected: 'RSA_PKCS' },
  { algorithm: { name: 'RSA-PSS', ...RSA }, listed: ['RSA_PKCS_PSS'], expected: 'RSA_PKCS_PSS' },
])('signs with $expected when the slot lists $listed', async ({ algorithm, listed, expected }) => {
  const { subtle } = container;
  const { privateKey, publicKey } = await generate(algorithm, 'sign', 'verify');
  const params = { name: algorithm.name, hash: 'SHA-256', saltLength: 32 };
  // Set only now, because the pair was generated with the full list.
  offered = listed;
  const signature = await subtle.sign(params, privateKey, DATA);
  expect(usedNames()).toEqual([expected]);
  expect(await subtle.verify(params, publicKey, signature, DATA)).toBe(true);

  const spki = await subtle.exportKey('spki', publicKey);
  // Node must accept the signature as well. A mistake that signing and verifying in the container
  // have in common would pass the check above.
  const copy = await node.importKey('spki', spki, algorithm, true, ['verify']);
  expect(await node.verify(params, copy, signature, DATA)).toBe(true);

  // With no suitable mechanism left, the error names the first candidate, the one with the hash in
  // it; hence SHA256 in the pattern.
  offered = ['AES_ECB'];
  const error = /^Cannot get PKCS11 (EC|RSA) mechanism by name '\w*SHA256\w*'$/;
  await expect(subtle.sign(params, privateKey, DATA)).rejects.toThrow(error);
});

it.each<{ listed: Name[]; expected: Name }>([
  { listed: ['RSA_PKCS_OAEP'], expected: 'RSA_PKCS_OAEP' },
  { listed: ['RSA_X_509', 'RSA_PKCS_OAEP'], expected: 'RSA_X_509' },
])('encrypts with $expected when the slot lists $listed', async ({ listed, expected }) => {
  const { subtle } = container;
  const algorithm = { name: 'RSA-OAEP', ...RSA };
  const { privateKey, publicKey } = await generate(algorithm, 'encrypt', 'decrypt');
  const params = { name: 'RSA-OAEP', label: DATA };
  offered = listed;
  const secret = await subtle.encrypt(params, publicKey, DATA);
  expect(Buffer.from(await subtle.decrypt(params, privateKey, secret))).toEqual(DATA);
  // One entry for encryption and one for decryption: both directions must choose the same
  // mechanism.
  expect(usedNames()).toEqual([expected, expected]);

  const pkcs8 = await subtle.exportKey('pkcs8', privateKey);
  const copy = await node.importKey('pkcs8', pkcs8, algorithm, true, ['decrypt']);
  // With RSA_X_509 the token does bare RSA and the padding is made outside it. Node's decryption
  // shows that this padding is genuine OAEP, label included.
  expect(Buffer.from(await node.decrypt(params, copy, secret))).toEqual(DATA);
});

it.each<{ name: string; hash: string; listed: Name; error: string }>([
  {
    name: 'RSASSA-PKCS1-v1_5',
    hash: 'SHA-224',
    listed: 'RSA_PKCS',
    error: "Cannot get prefix for hash 'SHA-224'",
  },
  {
    name: 'RSA-PSS',
    hash: 'SHA3-256',
    listed: 'RSA_PKCS_PSS',
    error: "Cannot create PKCS11 mechanism from algorithm 'SHA3-256'",
  },
  { name: 'RSA-OAEP', hash: 'SHA-224', listed: 'RSA_X_509', error: 'Unrecognized name' },
])('refuses a $name key with $hash on a slot that lists $listed', async ({ name, hash, listed, error }) => {
  const { subtle, keyStorage } = container;
  const request = { name, token: true, ...RSA };
  const { privateKey } = await generate(request, 'sign', 'decrypt');
  // The stored key is read again under another hash than the SHA-256 it was generated with. This
  // binds the key to a hash that generation itself is never asked for.
  const key = await keyStorage.getItem((privateKey as CryptoKey).id, { name, hash }, ['sign', 'decrypt']);
  offered = [listed];
  const params = { name, saltLength: 0 };
  const use = name === 'RSA-OAEP' ? subtle.decrypt(params, key, DATA) : subtle.sign(params, key, DATA);
  await expect(use).rejects.toThrow(error);
});

// 3.0 has a lower minor number than 2.40 and still takes the newer layout, so the major number has
// to be compared first.
it.each([
  { major: 2, minor: 20, layout: MechParams.AesGCM },
  { major: 2, minor: 40, layout: MechParams.AesGCMv240 },
  { major: 3, minor: 0, layout: MechParams.AesGCMv240 },
])('passes GCM parameters as Cryptoki $major.$minor wants them', async ({ major, minor, layout }) => {
  const request = { name: 'AES-GCM', length: 128 };
  const key = await generate(request, 'encrypt');
  // The version is changed on the shared module after the key is made, and it stays changed for
  // the tests that follow.
  container.module.cryptokiVersion = { major, minor };
  const params = { name: 'AES-GCM', iv: new Uint8Array(12) };
  await container.subtle.encrypt(params, key, DATA);
  // The call gives neither a tag length nor additional data, so these are the defaults: 128 bits
  // and an empty array.
  const parameter = { type: layout, tagBits: 128, aad: new Uint8Array() };
  expect(used).toMatchObject([{ parameter }]);
});

it('asks for the PIN of a key that wants it each time, and leaves no operation open without one', async () => {
  const { subtle } = container;
  const alwaysAuthenticate = true;
  const signer = await generate({ ...EC, alwaysAuthenticate } as Algorithm, 'sign', 'verify');
  const request = { name: 'RSA-OAEP', ...RSA, alwaysAuthenticate };
  const reader = await generate(request, 'encrypt', 'decrypt');
  // Encrypting with the public key works although no callback is set yet; only the private keys
  // ask for a PIN.
  const secret = await subtle.encrypt('RSA-OAEP', reader.publicKey, DATA);
  const params = { name: 'ECDSA', hash: 'SHA-256' };
  const sign = () => subtle.sign(params, signer.privateKey, DATA);
  const decrypt = () => subtle.decrypt('RSA-OAEP', reader.privateKey, secret);
  // Each use runs twice. Had the first attempt left its operation open, the second would fail with
  // the library's complaint about that and not with the expected message.
  for (const use of [sign, sign, decrypt, decrypt]) {
    await expect(use()).rejects.toThrow("doesn't have 'onAlwaysAuthenticate'");
  }
  // From here on the container can answer with the PIN, and the same two closures must succeed.
  Object.assign<Crypto, Reauthentication>(container, { onAlwaysAuthenticate: async () => PIN });
  expect(await subtle.verify(params, signer.publicKey, await sign(), DATA)).toBe(true);
  expect(Buffer.from(await decrypt())).toEqual(DATA);
});

it('signs for callers that do not wait for each other', async () => {
  const { privateKey } = await generate(EC, 'sign', 'verify');
  const params = { name: 'ECDSA', hash: 'SHA-256' };
  // The calls start without waiting, on one container. A Cryptoki session holds one signing
  // operation at a time, so starting and finishing must not interleave between them.
  const sign = () => container.subtle.sign(params, privateKey, DATA);
  await expect(Promise.all([sign(), sign(), sign()])).resolves.toHaveLength(3);
});
