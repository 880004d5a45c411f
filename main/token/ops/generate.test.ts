/*
 * Runs key and request generation end to end against the software key store, SoftHSM and a YubiKey
 * setup, and has openssl or the noble libraries check the signatures independently. Each case goes
 * through the token's own methods, then looks at the returned result or searches the session for
 * the objects left behind. The first two groups each share one token, so keys pile up there and
 * the tests pick out their own by CKA_ID. The log is collected throughout and must stay free of
 * the PIN.
 */
import { spawnSync } from 'node:child_process';
import { sha256, sha512 } from '@noble/hashes/sha2.js';
import { ml_dsa65, ml_dsa87 } from '@noble/post-quantum/ml-dsa.js';
import { slh_dsa_sha2_128f, slh_dsa_shake_192f } from '@noble/post-quantum/slh-dsa.js';
import * as pkijs from 'pkijs';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest';
import { KeyTypeStr, UserType } from '../../../common/enums';
import { PQCAlgorithms } from '../../../common/pqc-algorithms';
import { ObjectClass } from '../../../platform/cryptoki/constants';
import {
  initializeToken,
  loadToken,
  makeToken,
  openModule,
  PIN,
  softHsm,
  softwareLibrary,
  typePins,
} from '../../../testbed/harness/tokens';
import type { BaseToken } from '../base-token';
import { CSRGenerator } from '../csr/csr-generator';
import { watchLog } from '../log.fixture';
import { makeYubiKey, SIGNATURE_SLOT_MESSAGE, watchPinWindow } from './keys.fixture';

/**
 * The whole result of a refusal; compared with toEqual, it also proves that no request text slips
 * out beside the error.
 */
const failed = (error: string) => ({ success: false, error, csr: '' });

const P_256 = {
  format: 'PKCS10',
  keyType: 'ECDSA',
  keySize: 256,
  sigAlgo: 'ecdsaWithSha256',
  extractable: false,
};
const RSA_2048 = {
  format: 'PKCS10',
  keyType: 'RSA',
  keySize: 2048,
  sigAlgo: 'sha256WithRsaEncryption',
  extractable: false,
};

/** What openssl says of a request, and the request as text. */
function readRequest(csr: string): string {
  const input = Buffer.from(csr, 'base64');
  // The verdict of -verify and the text of the request can arrive on different streams, so both
  // are joined before anything is searched in them.
  const { stdout, stderr } = spawnSync('openssl', ['req', '-inform', 'DER', '-verify', '-text'], { input });
  return `${stderr}${stdout}`;
}

/**
 * Searches the session directly by CKA_ID, so it sees what is really stored and not what the
 * result claims. A private key shows up only while the user is logged in.
 */
const findKeys = (token: BaseToken, keyId: string) => {
  const id = Buffer.from(keyId, 'hex');
  const find = (type: ObjectClass) => [...token.crypto!.session.find({ class: type, id })];
  return { privateKeys: find(ObjectClass.PRIVATE_KEY), publicKeys: find(ObjectClass.PUBLIC_KEY) };
};

const lines = watchLog();
beforeEach(() => {
  typePins(PIN);
});
// Runs after each test, so a PIN that reaches the log fails the very test that wrote it. The
// stubbed environment is undone here too, or the platform set by one test would leak into the
// next.
afterEach(() => {
  expect(lines.join('\n')).not.toContain(PIN);
  vi.unstubAllEnvs();
});

describe('On a token of the software key store', () => {
  let token: BaseToken;
  beforeAll(async () => {
    token = await makeToken();
  });

  // Sizes come as numbers and as strings, and one algorithm name is in capitals, since callers may
  // send either. The PSS row expects a salt of 0x30, which is 48 bytes, the length of a SHA-384
  // digest.
  it.each([
    { keyType: 'RSA', keySize: 2048, sigAlgo: 'sha256WithRsaEncryption', shows: 'Public-Key: (2048 bit)' },
    { keyType: 'RSA', keySize: '3072', sigAlgo: 'sha384WithRSASSAPSS', shows: 'Salt Length: 0x30' },
    { keyType: 'ECDSA', keySize: 256, sigAlgo: 'ecdsaWithSha256', shows: 'NIST CURVE: P-256' },
    { keyType: 'ECDSA', keySize: '384', sigAlgo: 'ecdsaWithSha384', shows: 'NIST CURVE: P-384' },
    { keyType: 'ECDSA', keySize: '521', sigAlgo: 'ECDSAWITHSHA512', shows: 'NIST CURVE: P-521' },
  ])('openssl verifies a request for $keyType $keySize with $sigAlgo', async (request) => {
    const { keyType, keySize, sigAlgo, shows } = request;
    const { csr, ...result } = await token.generate({
      format: 'PKCS10',
      keyType,
      keySize,
      sigAlgo,
      extractable: false,
    });
    expect(result).toEqual({ success: true, error: '' });
    const text = readRequest(csr);
    expect(text).toContain('verify OK');
    expect(text).toContain(shows);
  });

  // Here the noble libraries verify the signature in place of openssl. The HASH- variants need the
  // prehash form of the scheme with the same digest, and they have object identifiers of their
  // own.
  it.each([
    { keySize: 'ML-DSA-65', sigAlgo: 'ML-DSA', scheme: ml_dsa65, oid: PQCAlgorithms.MLDSA_65.oid },
    {
      keySize: 'ML-DSA-87',
      sigAlgo: 'HASH-ML-DSA-SHA512',
      scheme: ml_dsa87.prehash(sha512),
      oid: PQCAlgorithms.HASH_MLDSA_87_SHA512.oid,
    },
    {
      keySize: 'SLH-DSA-SHAKE-192f',
      sigAlgo: 'slh-dsa',
      scheme: slh_dsa_shake_192f,
      oid: PQCAlgorithms.SLHDSA_SHAKE_192f.oid,
    },
    {
      keySize: 'SLH-DSA-SHA2-128f',
      sigAlgo: 'HASH-SLH-DSA-SHA256',
      scheme: slh_dsa_sha2_128f.prehash(sha256),
      oid: PQCAlgorithms.HASH_SLHDSA_SHA2_128f_SHA256.oid,
    },
  ])('signs the request for a key of the set $keySize with $sigAlgo', async (request) => {
    const { keySize, sigAlgo, scheme, oid } = request;
    // The set name gives the key type: ML-DSA-65 starts with ML, while SLH-DSA-SHAKE-192f does not
    // and so falls to the other branch.
    const keyType = keySize.startsWith('ML') ? KeyTypeStr.ML_DSA : KeyTypeStr.SLH_DSA;
    const { csr, ...result } = await token.generate({
      format: 'PKCS10',
      keyType,
      keySize,
      sigAlgo,
      extractable: false,
    });
    expect(result).toEqual({ success: true, error: '' });
    const parsed = pkijs.CertificationRequest.fromBER(new Uint8Array(Buffer.from(csr, 'base64')));
    const { algorithm, subjectPublicKey } = parsed.subjectPublicKeyInfo;
    // Key and signature must carry the same identifier, also for the prehash variants, where the
    // key is marked with the HASH- identifier.
    expect([algorithm.algorithmId, parsed.signatureAlgorithm.algorithmId]).toEqual([oid, oid]);
    // The signature covers the encoded request info, so the check takes the parsed bytes as they
    // stand instead of encoding them again.
    const signature = parsed.signatureValue.valueBlock.valueHexView;
    expect(scheme.verify(signature, parsed.tbsView, subjectPublicKey.valueBlock.valueHexView)).toBe(true);
  });

  // The refusals come from different stages. An unknown key type or size ends the work early, but
  // the last row has a valid RSA pair and fails only when C_SignInit meets an ECDSA mechanism.
  it.each([
    { keyType: 'DSA', keySize: '2048', sigAlgo: 'dsaWithSha1', error: 'Unknown KeyType=DSA' },
    {
      keyType: 'RSA',
      keySize: '512',
      sigAlgo: 'sha256WithRsaEncryption',
      error: 'The key size is outside the range of supported key sizes.',
    },
    {
      keyType: 'ECDSA',
      keySize: '255',
      sigAlgo: 'ecdsaWithSha256',
      error: 'Unsupported KeySize for ECDSA=255',
    },
    { keyType: 'ML-DSA', keySize: '1952', sigAlgo: 'ML-DSA', error: "Unknown MLDSA variant name '1952'" },
    {
      keyType: 'ML-DSA',
      keySize: 'ML-DSA-44',
      sigAlgo: 'HASH-ML-DSA-SHA256',
      error: "Unknown MLDSA variant name 'HASH-ML-DSA-44-SHA256'",
    },
    { keyType: 'RSA', keySize: '2048', sigAlgo: 'rsa', error: 'Invalid Signature Algo Name rsa' },
    {
      keyType: 'RSA',
      keySize: '2048',
      sigAlgo: 'sha224WithRSASSAPSS',
      error: "CSRGenerator.generate():Couldn't generate RSASSA-PSS params",
    },
    {
      keyType: 'RSA',
      keySize: '2048',
      sigAlgo: 'ecdsaWithSha256',
      error: 'CKR_KEY_TYPE_INCONSISTENT raised by C_SignInit',
    },
  ])('refuses $keyType $keySize with $sigAlgo', async ({ keyType, keySize, sigAlgo, error }) => {
    expect(await token.generate({ format: 'PKCS10', keyType, keySize, sigAlgo, extractable: false })).toEqual(
      failed(error),
    );
  });

  it('makes no key when the user gives up at the PIN window', async () => {
    // Logged out first, because a session that is still logged in would not need the PIN window at
    // all.
    await token.logout();
    typePins('wrong');
    const result = await token.generate({ ...P_256, options: { keyId: 'ab' } });
    expect(result).toEqual(failed('User canceled the login operation.'));
    // Private keys are hidden without a login, so the empty list below would prove nothing if this
    // step were left out.
    await token.login(UserType.USER, PIN);
    expect(findKeys(token, 'ab')).toEqual({ privateKeys: [], publicKeys: [] });
  });

  it('gives both keys the wanted CKA_ID, or one of their own', async () => {
    // The id is the third part of a storage name split at the dashes. A pair gives two entries
    // with the same id.
    const keyIds = () => token.crypto!.keyStorage.keys().then((ids) => ids.map((id) => id.split('-')[2]!));
    const before = new Set(await keyIds());
    await token.generate({ ...P_256, options: { keyId: 'beef' } });
    await token.generate(P_256);
    // Only the difference counts, as earlier tests have left keys on the shared token.
    const added = (await keyIds()).filter((id) => !before.has(id)).sort();
    expect(added).toHaveLength(4);
    expect(added.filter((id) => id === 'beef')).toHaveLength(2);
    // The set folds the two entries of the second pair into one, so an empty rest proves that both
    // halves share the id. Its 64 hex digits are 32 bytes.
    const [own, ...more] = new Set(added.filter((id) => id !== 'beef'));
    expect(own).toMatch(/^[0-9a-f]{64}$/);
    expect(more).toEqual([]);
  });

  it('knows which keys and signatures the token can make', () => {
    const supported = (keyType: string) => token.isKeyAlgoSupported(keyType);
    expect(['RSA', 'ECDSA', 'ML-DSA', 'SLH-DSA'].map(supported)).toEqual([true, true, true, true]);
    expect(['DSA', '', 'rsa'].map(supported)).toEqual([false, false, false]);
    expect(token.isSignAlgoSupported('SHA256withRSAEncryption')).toBe(true);
    // An empty name is answered with false, while an unknown one such as md5 throws; callers must
    // be ready for both.
    expect(token.isSignAlgoSupported('')).toBe(false);
    expect(() => token.isSignAlgoSupported('md5')).toThrow('Invalid Signature Algo Name md5');
    expect([token.getMinKeySize('RSA'), token.getMaxKeySize('ML-DSA')]).toEqual([1024, 2592]);
    expect(() => token.getTargetKeyGenMechanism('rsa')).toThrow('Unsupported type=rsa');
  });
});

describe('On a token of SoftHSM', () => {
  let token: BaseToken;
  beforeAll(async () => {
    token = await makeToken(softHsm());
  });
  // Closes the module once the group is done; the question mark covers a setup that failed before
  // a token existed.
  afterAll(() => token.module?.finalize());

  it.each([
    { keyType: 'RSA', keySize: 2048, sigAlgo: 'sha512WithRsaEncryption' },
    { keyType: 'RSA', keySize: 2048, sigAlgo: 'sha256WithRSASSAPSS' },
    // With such keys it signs only finished digests.
    { keyType: 'ECDSA', keySize: 256, sigAlgo: 'ecdsaWithSha256' },
  ])('openssl verifies a request with $sigAlgo', async ({ keyType, keySize, sigAlgo }) => {
    expect(token.isSignAlgoSupported(sigAlgo)).toBe(true);
    const { csr } = await token.generate({ format: 'PKCS10', keyType, keySize, sigAlgo, extractable: false });
    expect(readRequest(csr)).toContain('verify OK');
  });

  it('refuses an id under which a key lies already', async () => {
    // The second call must stop at the id check, before a pair is made. One private key afterwards
    // shows that the first was neither doubled nor removed.
    const make = () => token.generate({ ...RSA_2048, options: { keyId: 'dada' } });
    expect(await make()).toMatchObject({ success: true });
    expect(await make()).toEqual(failed('This key ID is already in use on the token. Nothing was changed.'));
    expect(findKeys(token, 'dada').privateKeys).toHaveLength(1);
  });

  it('says which keys and signatures are missing', async () => {
    expect(token.isKeyAlgoSupported('ML-DSA')).toBe(false);
    expect(token.isSignAlgoSupported('sha3_256WithRsaEncryption')).toBe(false);
    const result = await token.generate({
      format: 'PKCS10',
      keyType: 'ML-DSA',
      keySize: 'ML-DSA-65',
      sigAlgo: 'ML-DSA',
      extractable: false,
    });
    // The support check does not stand in the way of the call, so the refusal is the token's own
    // error, passed on as text.
    expect(result).toEqual(failed('CKR_MECHANISM_INVALID raised by C_GenerateKeyPair'));
  });
});

describe('Only certain tokens let the caller choose how the key is protected', () => {
  // The expected values are extractable, sensitive and alwaysAuth, in that order. All rows ask for
  // strong protection, but only Windows CryptoAPI on win sets alwaysAuth. Where the choice isn't
  // offered, as on lin, the wish for an extractable key is dropped and the key comes out as
  // [false, true, false].
  it.each([
    { system: 'mac', label: 'Halvern Vaultline', extractable: true, expected: [true, false, false] },
    { system: 'mac', label: 'Halvern Vaultline', extractable: false, expected: [false, true, false] },
    { system: 'win', label: 'Halvern Vaultline', extractable: true, expected: [true, false, false] },
    { system: 'mac', label: 'MacOS Crypto', extractable: true, expected: [true, true, false] },
    { system: 'win', label: 'Windows CryptoAPI', extractable: false, expected: [false, true, true] },
    { system: 'win', label: 'MacOS Crypto', extractable: true, expected: [false, true, false] },
    { system: 'lin', label: 'Halvern Vaultline', extractable: true, expected: [false, true, false] },
  ])('$label on $system, extractable $extractable', async ({ system, label, extractable, expected }) => {
    // The platform is set before the module is opened and the token loaded, so that both see the
    // system named in the row.
    vi.stubEnv('NODE_ENV', 'development');
    vi.stubEnv('HKW_PLATFORM', system);
    const module = openModule(softwareLibrary(), { type: 'SWToken' });
    const token = await loadToken(module, initializeToken(module, label));
    const options = { keyId: '01', strongKeyProtection: true };
    // The stand-in would want the PIN for the request, and a key without one goes again.
    vi.spyOn(CSRGenerator, 'generate').mockResolvedValueOnce('AAAA');
    // The mocked request is not empty, so it counts as a success and the pair stays on the token
    // to be examined.
    await token.generate({ ...P_256, extractable, options });
    const { privateKeys } = findKeys(token, '01');
    const attributes = privateKeys[0]!.getAttributes(['extractable', 'sensitive', 'alwaysAuth']);
    expect(Object.values(attributes)).toEqual(expected);
  });
});

describe('On a device', () => {
  it.each([
    { keyType: 'RSA', keySize: 2048, sigAlgo: 'sha256WithRsaEncryption', wraps: true },
    { keyType: 'ML-DSA', keySize: 'ML-DSA-44', sigAlgo: 'ML-DSA', wraps: false },
  ])('$keyType keys wrap others: $wraps', async ({ keyType, keySize, sigAlgo, wraps }) => {
    // A fresh token for each row, since both rows use the id 01 and the second would otherwise be
    // refused as taken.
    const token = await makeToken();
    await token.generate({
      format: 'PKCS10',
      keyType,
      keySize,
      sigAlgo,
      extractable: true,
      options: { keyId: '01' },
    });
    const { privateKeys, publicKeys } = findKeys(token, '01');
    expect(publicKeys[0]!.getAttribute('wrap')).toBe(wraps);
    // The caller asked for an extractable key, yet this kind of token keeps it inside. Only the
    // RSA pair may wrap and unwrap, as ML-DSA keys can do nothing but sign.
    expect(privateKeys[0]!.getAttributes(['unwrap', 'extractable'])).toEqual({
      unwrap: wraps,
      extractable: false,
    });
  });

  it.each(['Yubico YubiKey CCID', 'Contactless Reader'])(
    'puts the keys into the named slot of a YubiKey in "%s"',
    async (reader) => {
      const token = await makeYubiKey(reader);
      const make = (slot?: string) => token.generate({ ...RSA_2048, options: { slot, keyId: 'aa' } });
      expect(await make()).toEqual(failed('Slot Option is required for YubiKey'));
      // The name toString exists on any plain object, so a careless lookup would find something;
      // it has to be refused like any other unknown slot.
      expect(await make('toString')).toEqual(failed('Unknown Slot for YubiKey'));
      expect(readRequest((await make('KeyManagement')).csr)).toContain('verify OK');
      // The request names the id aa, but the pair lies under 03: on this device the slot decides
      // the place.
      const { privateKeys, publicKeys } = findKeys(token, '03');
      expect(privateKeys[0]!.getAttribute('unwrap')).toBe(false);
      expect(publicKeys[0]!.getAttribute('wrap')).toBe(false);
    },
  );

  it('asks for the PIN again to sign the request of the signature slot', async () => {
    const token = await makeYubiKey();
    const make = () => token.generate({ ...P_256, options: { slot: 'DigitalSignature' } });
    // With the login done beforehand, a window that still appears belongs to the signing and not
    // to the start of the work.
    await token.login(UserType.USER, PIN);
    typePins('wrong');
    expect(await make()).toEqual(failed('User canceled the login operation.'));
    typePins(PIN);
    // Watching starts only after the failed attempt, so the list holds the windows of the second
    // one: exactly one, with the message for this slot.
    const window = watchPinWindow();
    expect(readRequest((await make()).csr)).toContain('verify OK');
    expect(window).toEqual({ shown: [SIGNATURE_SLOT_MESSAGE], next: '' });
  });
});
