/*
 * Runs the key storage of one container against a token of the software library, from fetching by
 * id to clearing. The tests share the container and its login, and keep apart by giving each key
 * its own CKA_ID, from '01' to '04'. Their order matters: the PIN handler that one of them
 * attaches stays on the container, and the last one empties the token of keys.
 */
import { beforeAll, expect, it } from 'vitest';
import { KeyType, ObjectClass } from '../../platform/cryptoki/constants';
import { makeToken, PIN, softwareLibrary } from '../../testbed/harness/tokens';
import { alwaysAuthenticate } from './always-authenticate';
import type { Crypto } from './crypto';
import { CryptoKey } from './crypto-key';
import { createCryptoKey, RsaCryptoKey } from './key-kinds';
import { generateEc, generateRsa } from './keys.fixture';

const DATA = Buffer.from('to be signed');
let container: Crypto;

beforeAll(async () => {
  // The key with CKA_ID 02 will demand the PIN before each use; the test of that further down
  // relies on this number.
  container = (await makeToken(softwareLibrary({ alwaysAuthenticate: ['02'] }))).crypto!;
  await container.login(PIN);
});

const idOf = (object: Parameters<typeof CryptoKey.getID>[0]) => CryptoKey.getID(object);

it('fetches a key for the use that the caller names', async () => {
  const { keyStorage } = container;
  const id = idOf(generateRsa(container, '01').privateKey);
  const pss = { name: 'RSA-PSS', hash: 'SHA-384' };

  const key = await keyStorage.getItem(id, pss, ['sign']);
  expect(key).toBeInstanceOf(RsaCryptoKey);
  expect(key).toMatchObject({ id, type: 'private', usages: ['sign'], extractable: false });
  expect(key.algorithm).toMatchObject({
    name: 'RSA-PSS',
    hash: { name: 'SHA-384' },
    label: 'RSA 01',
    token: true,
  });
  expect((await keyStorage.getItem(id, pss, true, [])).extractable).toBe(true);
  expect((await keyStorage.getItem(id)).usages).toEqual(['decrypt', 'sign']);
  // The handle still names the private key, whose own id starts with 'private', and the search for
  // a public key with CKA_ID 01 finds one with another handle, so neither path gives a match.
  await expect(keyStorage.getItem(id.replace('private', 'public'))).rejects.toThrow('was not found');
  await expect(keyStorage.getItem('x509-00-01')).rejects.toThrow('was not found');
});

it('takes an RSA key that neither signs nor verifies as one for encryption', async () => {
  // The attributes read from a private key include no `verify`, so clearing `sign` alone is enough
  // to get the RSA-OAEP default.
  const { privateKey } = generateRsa(container, '03', { sign: false });
  expect((await container.keyStorage.getItem(idOf(privateKey))).algorithm).toMatchObject({
    name: 'RSA-OAEP',
    hash: { name: 'SHA-256' },
  });
});

it('copies a key of the session onto the token once, and removes it', async () => {
  const { keyStorage, session } = container;
  const object = session.create({
    class: ObjectClass.SECRET_KEY,
    keyType: KeyType.AES,
    token: false,
    id: Buffer.from('04', 'hex'),
    value: Buffer.alloc(16, 1),
    encrypt: true,
    decrypt: true,
  });
  const key = createCryptoKey(object, { name: 'AES-CBC' });
  expect(key.algorithm.length).toBe(128);
  // The lookup accepts token objects only, so a session object isn't found although its handle is
  // valid.
  expect(await keyStorage.hasItem(key)).toBe(false);
  expect(await keyStorage.indexOf(key)).toBeUndefined();

  const id = await keyStorage.setItem(key);
  const copy = await keyStorage.getItem(id);
  expect([copy.id, copy.usages]).toEqual([id, ['encrypt', 'decrypt']]);
  expect(await keyStorage.setItem(copy)).toBe(id);
  expect(await keyStorage.indexOf(copy)).toBe(id);

  await keyStorage.removeItem(id);
  await keyStorage.removeItem(id);
  expect(await keyStorage.keys()).not.toContain(id);
});

it('asks for the PIN of a key that demands it before each use', async () => {
  const key = await container.keyStorage.getItem(idOf(generateEc(container, '02').privateKey));
  expect(key.alwaysAuthenticate).toBe(true);
  // A context-specific login counts for an operation that has already begun, so the signature is
  // started before the PIN is given.
  const sign = container.session.createSign('ECDSA_SHA256', key.key);
  await expect(alwaysAuthenticate(key, container)).rejects.toThrow("doesn't have 'onAlwaysAuthenticate'");

  await alwaysAuthenticate(key, Object.assign(container, { onAlwaysAuthenticate: async () => PIN }));
  expect(sign.once(DATA)).toHaveLength(64);
});

it('clears the token', async () => {
  await container.keyStorage.clear();
  expect(await container.keyStorage.keys()).toEqual([]);
});
