/*
 * Tests how keys get into a token and what they show afterwards, with keys from node:crypto as the
 * reference. One token and one session, made on loading, serve all tests, so an object that a test
 * leaves behind is seen by the later ones. Foreign keys mostly come in through the unwrap helper,
 * which encrypts them first.
 */
import { generateKeyPairSync, type KeyObject, randomBytes } from 'node:crypto';
import { expect, it } from 'vitest';
import { CKF, CKR, KeyType, ObjectClass } from '../../platform/cryptoki/constants';
import { Session } from '../../platform/cryptoki/session';
import { exportNewKey } from './export-new-key';
import { load, makeToken } from './fixture';

const { slot, session } = makeToken(load());
const DATA = Buffer.from('to be signed');

/**
 * The wrapping key may both encrypt and unwrap, so the bytes are encrypted as ordinary data and
 * then handed back as a wrapped key. That lets a test pass in any bytes, even some that are no
 * key.
 */
function unwrap(privateKeyInfo: Buffer, template: object) {
  const wrapping = session.generateKey('AES_KEY_GEN', { valueLen: 32, encrypt: true, unwrap: true });
  // The 16 bytes are the initialisation vector, one AES block. Encrypting and unwrapping must
  // share this object, or the first block would come out wrong.
  const cipher = { name: 'AES_CBC_PAD', params: randomBytes(16) } as const;
  const wrapped = session.createCipher(cipher, wrapping).once(privateKeyInfo);
  return session.unwrapKey(cipher, wrapping, wrapped, { class: ObjectClass.PRIVATE_KEY, ...template });
}

const toPkcs8 = (key: KeyObject) => key.export({ format: 'der', type: 'pkcs8' });
const toSpki = (key: KeyObject) => key.export({ format: 'der', type: 'spki' });

it.each([
  { name: 'RSA', pair: generateKeyPairSync('rsa', { modulusLength: 2048 }), keyType: KeyType.RSA },
  { name: 'EC', pair: generateKeyPairSync('ec', { namedCurve: 'P-384' }), keyType: KeyType.EC },
])('unwraps an $name key, with all that tells to which certificate it belongs', ({ pair, keyType }) => {
  const template = { keyType, token: true, private: true, sensitive: true, sign: true };
  const key = unwrap(toPkcs8(pair.privateKey), template);
  // The template says nothing of alwaysAuth, extractable or local, so these are the values that
  // the store gives an unwrapped key by itself.
  expect(key.getAttributes(['publicKeyInfo', 'alwaysAuth', 'extractable', 'local'])).toEqual({
    publicKeyInfo: toSpki(pair.publicKey),
    alwaysAuth: false,
    extractable: false,
    local: false,
  });
  // A P-384 point is 1 + 48 + 48 = 97 bytes and ends the public key info. For the RSA key this
  // slice is never used.
  const point = toSpki(pair.publicKey).subarray(-97);
  // The attribute holds the point as a DER octet string: tag 4, length 97, then the point.
  const expected = keyType === KeyType.EC ? Buffer.concat([Buffer.of(4, 97), point]) : undefined;
  expect(key.tryGetAttributes(['pointEC']).pointEC).toEqual(expected);
  // The key was stored in the shared token, so it is taken out again.
  session.destroy(key);
});

it('gives the value of an extractable key that is not sensitive, and of no other', () => {
  const { privateKey } = generateKeyPairSync('ec', { namedCurve: 'P-256' });
  const template = { keyType: KeyType.EC, sensitive: false };
  const open = unwrap(toPkcs8(privateKey), { ...template, extractable: true });
  // The web key has the scalar at the full size of the curve, so this also fails if leading zeros
  // get lost.
  expect(open.getAttribute('value').toString('base64url')).toBe(exportNewKey(privateKey).d);
  // Not being sensitive isn't enough: a key that can't be extracted hides its value too.
  const closed = unwrap(toPkcs8(privateKey), { ...template, extractable: false });
  expect(() => closed.getAttribute('value')).toThrow('CKR_ATTRIBUTE_SENSITIVE');
  // Otherwise a caller could make the key extractable first and read it then.
  expect(() => closed.setAttribute('extractable', true)).toThrow('CKR_ATTRIBUTE_READ_ONLY');
});

it('builds an RSA key from its primes, with or without the zeros of DER integers', () => {
  const { privateKey, publicKey } = generateKeyPairSync('rsa', { modulusLength: 2048 });
  const jwk = exportNewKey(privateKey);
  // Puts a zero byte in front, as DER does to keep a number with its top bit set positive.
  const integer = (text?: string) => Buffer.concat([Buffer.of(0), Buffer.from(text!, 'base64url')]);
  // Modulus and private exponent are left out, so the store has to work them out from the primes.
  const key = session.create({
    class: ObjectClass.PRIVATE_KEY,
    keyType: KeyType.RSA,
    sign: true,
    publicExponent: integer(jwk.e),
    prime1: integer(jwk.p),
    prime2: integer(jwk.q),
    exp1: integer(jwk.dp),
    exp2: integer(jwk.dq),
    coefficient: integer(jwk.qi),
  });
  expect(key.getAttribute('publicKeyInfo')).toEqual(toSpki(publicKey));
  // A signature is as long as the modulus: 2048 bits are 256 bytes.
  expect(session.createSign('SHA256_RSA_PKCS', key).once(DATA)).toHaveLength(256);
});

it('keeps no half of a key pair whose other half is refused', () => {
  const reader = new Session(session.lib.C_OpenSession(slot, CKF.SERIAL_SESSION), undefined, session.lib);
  const id = Buffer.from('half');
  const paramsEC = Buffer.from('06082a8648ce3d030107', 'hex');
  // Only the public template asks for a stored object, which a read-only session can't make. The
  // private half could stand by itself, so the search below shows whether it was left behind.
  expect(() => reader.generateKeyPair('EC_KEY_PAIR_GEN', { paramsEC, id, token: true }, { id })).toThrow(
    'CKR_SESSION_READ_ONLY',
  );
  expect(reader.find({ id }).length).toBe(0);
});

it.each([
  {
    name: 'a key of another type than announced',
    act: () => unwrap(toPkcs8(generateKeyPairSync('ec', { namedCurve: 'P-256' }).privateKey), { keyType: 0 }),
    code: CKR.TEMPLATE_INCONSISTENT,
  },
  {
    name: 'bytes that are no key',
    // This decrypts without error, so the refusal comes from reading the key and not from the
    // padding.
    act: () => unwrap(Buffer.from('no key'), { keyType: KeyType.RSA }),
    code: CKR.WRAPPED_KEY_INVALID,
  },
  {
    name: 'a key of a kind it cannot use',
    // A well-formed key whose algorithm the store doesn't take from a wrapping.
    act: () => unwrap(toPkcs8(generateKeyPairSync('ed25519').privateKey), { keyType: KeyType.EC }),
    code: CKR.WRAPPED_KEY_INVALID,
  },
  {
    name: 'a stored key outside the login',
    // The key would be stored and sensitive, yet not private.
    act: () =>
      session.generateKey('AES_KEY_GEN', { valueLen: 32, token: true, private: false, sensitive: true }),
    code: CKR.TEMPLATE_INCONSISTENT,
  },
  {
    name: 'an RSA key that is too small',
    act: () => session.generateKeyPair('RSA_PKCS_KEY_PAIR_GEN', { modulusBits: 512 }, {}),
    code: CKR.KEY_SIZE_RANGE,
  },
])('refuses $name', ({ act, code }) => {
  expect(act).toThrow(expect.objectContaining({ code }));
});
