/*
 * Registers a vitest suite that drives a PKCS#11 library through `Session` and compares many of
 * its results with those of node:crypto. `beforeAll` prepares one token and leaves its user logged
 * in on a session that most tests share. A test that logs out, changes the PIN or opens an
 * operation there must therefore put things back before it ends. The written order matters too:
 * the last test finalizes and closes the library, so nothing that needs it can follow. Expected
 * errors are caught by `failure` and compared by code and, mostly, by method.
 */
import crypto, { type JsonWebKey, type KeyObject } from 'node:crypto';
import { beforeAll, describe, expect, it, type TestContext } from 'vitest';
import {
  CKF,
  CKH,
  CKP,
  CKR,
  CKS,
  CKU,
  EcKdf,
  KeyType,
  MechanismEnum,
  MechanismFlag,
  ObjectClass,
  RsaMgf,
} from './constants';
import { Pkcs11Error } from './error';
import type { MechanismType } from './mechanism-record';
import { isBusy } from './running-calls';
import { Session } from './session';
import type { AttributeTemplate } from './template';
import { type Cryptoki, type Handle, type MechanismParameter, MechParams } from './types';

const SO_PIN = 'officer-1234';
/**
 * The ä takes two bytes in UTF-8, so this PIN has 9 characters but 10 bytes: a library binding
 * that passes the character count as length would cut it short.
 */
const PIN = 'Käse-1234';
const DATA = Buffer.from('to be signed');
/**
 * The curve's object identifier in DER, as `paramsEC` wants it: tag 06, length 08, then eight
 * bytes.
 */
const P256 = Buffer.from('06082a8648ce3d030107', 'hex');
/**
 * Serves as the ML-DSA context, as additional data for AES-GCM, and as the wrong message that a
 * signature must not fit.
 */
const CONTEXT = Buffer.from('a context');

const sha256 = (data: Uint8Array) => crypto.createHash('sha256').update(data).digest();
/**
 * Mechanism parameters are passed as objects with a `toCKI` method; this one hands the plain
 * structure back unchanged.
 */
const asParams = (parameter: MechanismParameter) => ({ toCKI: () => parameter });

interface SignatureCase {
  name: string;
  /**
   * Picks the generator in `KEY_PAIRS`.
   */
  key: 'rsa' | 'ec' | 'mlDsa';
  /**
   * The name is spelled as in `MechanismEnum`, because `need` looks its number up there.
   */
  mechanism: { name: keyof typeof MechanismEnum; params?: ReturnType<typeof asParams> };
  /** What the token signs in place of the data. */
  prepare?: (data: Uint8Array) => Buffer;
  /** The same check by another implementation. */
  verify?: (key: KeyObject, signature: Buffer) => boolean;
}

/**
 * The salt is as long as a SHA-256 hash, 32 bytes, and message and mask both use that hash.
 */
const pssParameter = {
  type: MechParams.RsaPSS,
  hashAlg: MechanismEnum.SHA256,
  mgf: RsaMgf.MGF1_SHA256,
  saltLen: 32,
} as const;
/**
 * PKCS#11 gives r and s end to end, 64 bytes for P-256, while Node expects DER unless told
 * otherwise. Node hashes `DATA` itself, so the check fits both ECDSA rows, whether the test or the
 * token did the hashing.
 */
const verifyEcdsa = (key: KeyObject, signature: Buffer) =>
  crypto.verify('sha256', DATA, { key, dsaEncoding: 'ieee-p1363' }, signature);

/**
 * The ML-DSA row has no `verify`, since `toKeyObject` can convert only RSA and EC keys; there the
 * token's own check has to do.
 */
const SIGNATURES: SignatureCase[] = [
  {
    name: 'RSA',
    key: 'rsa',
    mechanism: { name: 'SHA256_RSA_PKCS' },
    verify: (key, signature) => crypto.verify('sha256', DATA, key, signature),
  },
  {
    name: 'RSA-PSS',
    key: 'rsa',
    mechanism: { name: 'SHA256_RSA_PKCS_PSS', params: asParams(pssParameter) },
    // Without a salt length Node finds it from the signature itself, and the mask takes the same
    // hash as the message.
    verify: (key, signature) =>
      crypto.verify('sha256', DATA, { key, padding: crypto.constants.RSA_PKCS1_PSS_PADDING }, signature),
  },
  {
    name: 'ECDSA over a hash',
    key: 'ec',
    mechanism: { name: 'ECDSA' },
    prepare: sha256,
    verify: verifyEcdsa,
  },
  { name: 'ECDSA', key: 'ec', mechanism: { name: 'ECDSA_SHA256' }, verify: verifyEcdsa },
  {
    name: 'ML-DSA with a context',
    key: 'mlDsa',
    mechanism: {
      name: 'ML_DSA',
      params: asParams({
        type: MechParams.SignAdditionalContext,
        hedgeVariant: CKH.HEDGE_REQUIRED,
        pContext: CONTEXT,
      }),
    },
  },
];

/**
 * What the program expects of every PKCS#11 library. `load` gives a library, not initialised, that has a free
 * slot. Mechanisms that the library lacks are skipped.
 */
export function describeCryptoki(name: string, load: () => Cryptoki): void {
  describe(`${name} as a PKCS#11 library`, () => {
    // Set in `beforeAll`, which runs after the `describe` body. The tables given to `it.for` are
    // built earlier, so they may touch these variables only inside functions.
    let library: Cryptoki;
    let slot: Handle;
    let session: Session;

    // 0x4 and 0x2 make 0x6. PKCS#11 demands the serial flag for every session; without the
    // read-write flag neither token objects nor PINs could be changed.
    const open = () =>
      new Session(library.C_OpenSession(slot, CKF.SERIAL_SESSION | CKF.RW_SESSION), undefined, library);
    // `skip` ends the test at once, so this has to come before any work with the mechanism. The
    // list is asked first because the info call fails for a mechanism that the slot doesn't offer.
    const need = (context: TestContext, mechanism: keyof typeof MechanismEnum, flag: MechanismFlag) => {
      const type = MechanismEnum[mechanism];
      const offered = library.C_GetMechanismList(slot).includes(type);
      if (!offered || !(library.C_GetMechanismInfo(slot, type).flags & flag)) context.skip();
    };

    beforeAll(() => {
      library = load();
      library.C_Initialize();
      slot = library.C_GetSlotList(true).find((candidate) => !isInitialized(library, candidate))!;
      library.C_InitToken(slot, SO_PIN, 'Tøken');
      const officer = open();
      // Only the officer can give the user his first PIN. He has to log out before the user logs
      // in, because a login holds for all of the program's sessions with the token, not for one.
      officer.login(SO_PIN, CKU.SO);
      officer.initPin(PIN);
      officer.logout();
      officer.close();
      session = open();
      session.login(PIN);
    });

    it('shows the initialised token and a new free slot', () => {
      const token = library.C_GetTokenInfo(slot);
      expect(token).toMatchObject({ label: 'Tøken' });
      expect(token.flags & CKF.TOKEN_INITIALIZED).toBeTruthy();
      expect(token.serialNumber).not.toBe('');
      // Initialising a slot's token must make another free slot appear: the tests for a refused
      // session and for the asynchronous calls each look for one.
      expect(library.C_GetSlotList(true).some((candidate) => !isInitialized(library, candidate))).toBe(true);
    });

    it.for(SIGNATURES)('signs with $name', ({ key, mechanism, prepare, verify }, context) => {
      need(context, mechanism.name, MechanismFlag.SIGN);
      const { publicKey, privateKey } = KEY_PAIRS[key](session);
      // For plain ECDSA this is the 32-byte hash of `DATA`; the other mechanisms take the data as
      // it is.
      const data = prepare?.(DATA) ?? DATA;

      const signature = session.createSign(mechanism, privateKey).once(data);

      const check = (signed: Uint8Array, value: Uint8Array) =>
        session.createVerify(mechanism, publicKey).once(signed, value);
      expect(check(data, signature)).toBe(true);
      // The wrong message is prepared in the same way, so for plain ECDSA it has a hash's length
      // too and is turned down for its content, not its size.
      expect(check(prepare?.(CONTEXT) ?? CONTEXT, signature)).toBe(false);
      // A signature that is one byte short, such as 255 of 256 bytes for RSA, has to give false
      // and not an error.
      expect(check(data, signature.subarray(1))).toBe(false);
      // Gets no data: the outside check works on `DATA` itself, even where the token was given a
      // hash.
      if (verify) expect(verify(toKeyObject(publicKey), signature)).toBe(true);
    });

    it('signs no data at all, and data in parts', (context) => {
      need(context, 'SHA256_RSA_PKCS', MechanismFlag.SIGN);
      const { publicKey, privateKey } = KEY_PAIRS.rsa(session);
      // Zero bytes are a valid message and must not be taken for a missing one. The mechanism's
      // name is accepted in lower case as well.
      const empty = session.createSign('sha256_rsa_pkcs', privateKey).once(Buffer.alloc(0));
      expect(crypto.verify('sha256', Buffer.alloc(0), toKeyObject(publicKey), empty)).toBe(true);
      const signing = session.createSign('sha256_rsa_pkcs', privateKey);
      // Splits the 12 bytes into 5 and 7. The signature must be that of the whole, as if given at
      // once.
      signing.update(DATA.subarray(0, 5));
      signing.update(DATA.subarray(5));
      expect(crypto.verify('sha256', DATA, toKeyObject(publicKey), signing.final())).toBe(true);
    });

    // Node uses SHA-1 for OAEP unless told otherwise, so the token's parameters name SHA-1 for
    // both the hash and the mask.
    it.for([
      { name: 'RSA_PKCS', padding: crypto.constants.RSA_PKCS1_PADDING, params: undefined },
      {
        name: 'RSA_PKCS_OAEP',
        padding: crypto.constants.RSA_PKCS1_OAEP_PADDING,
        params: asParams({
          type: MechParams.RsaOAEP,
          hashAlg: MechanismEnum.SHA1,
          mgf: RsaMgf.MGF1_SHA1,
          source: 1,
        }),
      },
    ] as const)('decrypts with $name', ({ name: mechanism, padding, params }, context) => {
      need(context, mechanism, MechanismFlag.DECRYPT);
      const { publicKey, privateKey } = KEY_PAIRS.rsa(session);
      // Node encrypts with the public key, so the library needs to offer only decryption.
      const encrypted = crypto.publicEncrypt({ key: toKeyObject(publicKey), padding }, DATA);
      expect(session.createDecipher({ name: mechanism, params }, privateKey).once(encrypted)).toEqual(DATA);
    });

    // `tagLength` also tells the two modes apart: 0 means CBC, which has neither tag nor
    // additional data.
    it.for([
      { name: 'AES_CBC_PAD', cipher: 'aes-256-cbc', tagLength: 0 },
      { name: 'AES_GCM', cipher: 'aes-256-gcm', tagLength: 16 },
    ] as const)('encrypts and decrypts with $name', ({ name: mechanism, cipher, tagLength }, context) => {
      need(context, mechanism, MechanismFlag.ENCRYPT);
      const value = crypto.randomBytes(32);
      // GCM gets the usual 12 bytes, which makes `ivBits` 96; CBC needs a full AES block of 16.
      const iv = crypto.randomBytes(tagLength ? 12 : 16);
      const aad = CONTEXT;
      const gcm = { type: MechParams.AesGCMv240, iv, ivBits: iv.length * 8, aad, tagBits: 128 } as const;
      // CBC takes the bare initial value as its parameter, GCM a whole structure.
      const algorithm = { name: mechanism, params: tagLength ? asParams(gcm) : iv };
      const key = session.create(secretKey(value));

      const encrypted = session.createCipher(algorithm, key).once(DATA);

      // The cast only gives the cipher the GCM methods in TypeScript; for CBC the conditions below
      // keep them from being called.
      const expected = crypto.createCipheriv(cipher as 'aes-256-gcm', value, iv);
      if (tagLength) expected.setAAD(aad);
      const body = [expected.update(DATA), expected.final()];
      // The token returns the tag behind the ciphertext, and Node has it ready only after `final`.
      // The 12 bytes of `DATA` thus become 12 + 16 = 28 with GCM, and one padded block of 16 with
      // CBC.
      if (tagLength) body.push(expected.getAuthTag());
      expect(encrypted).toEqual(Buffer.concat(body));
      expect(session.createDecipher(algorithm, key).once(encrypted)).toEqual(DATA);
    });

    // The key wrap row has no `params`, so the token uses its default initial value, and the `iv`
    // given to Node has to equal that default. For CBC both sides get the same 16 bytes.
    it.for([
      { name: 'AES_CBC_PAD', cipher: 'aes-256-cbc', iv: Buffer.alloc(16, 7), params: Buffer.alloc(16, 7) },
      { name: 'AES_KEY_WRAP_PAD', cipher: 'id-aes256-wrap-pad', iv: Buffer.from('a65959a6', 'hex') },
    ] as const)('unwraps a private key with $name', ({ name: mechanism, cipher, iv, ...rest }, context) => {
      need(context, mechanism, MechanismFlag.UNWRAP);
      const { publicKey, privateKey } = crypto.generateKeyPairSync('rsa', { modulusLength: 2048 });
      const value = crypto.randomBytes(32);
      const wrapping = crypto.createCipheriv(cipher, value, iv);
      const wrapped = Buffer.concat([
        wrapping.update(privateKey.export({ format: 'der', type: 'pkcs8' })),
        wrapping.final(),
      ]);

      const algorithm: MechanismType = {
        name: mechanism,
        params: 'params' in rest ? rest.params : undefined,
      };
      // The template states class and key type, which the token can't take from the encrypted
      // bytes beforehand; modulus and exponents come out of the unwrapped PKCS#8 structure.
      const unwrapped = session.unwrapKey(algorithm, session.create(secretKey(value)), wrapped, {
        class: ObjectClass.PRIVATE_KEY,
        keyType: KeyType.RSA,
        token: false,
        private: true,
        sensitive: true,
        sign: true,
      });

      // The unwrapped key is sensitive and can't be compared directly. A signature that fits the
      // original public key proves that it arrived intact.
      const signature = session.createSign('SHA256_RSA_PKCS', unwrapped).once(DATA);
      expect(crypto.verify('sha256', DATA, publicKey, signature)).toBe(true);
    });

    it('derives the secret that two EC keys share', (context) => {
      need(context, 'ECDH1_DERIVE', MechanismFlag.DERIVE);
      const { publicKey, privateKey } = session.generateKeyPair(
        'EC_KEY_PAIR_GEN',
        { paramsEC: P256, token: false },
        { token: false, private: true, derive: true },
      );
      const peer = crypto.createECDH('prime256v1');
      // Wraps the peer's point as a DER OCTET STRING: tag 04, length 0x41 = 65, then the 65 bytes
      // of the uncompressed point, 67 in all.
      const publicData = Buffer.concat([Buffer.from('0441', 'hex'), peer.generateKeys()]);
      // With the NULL derivation function the secret is the bare shared x coordinate, 32 bytes for
      // P-256, which `valueLen` keeps whole. It is extractable and not sensitive so that its value
      // can be read below.
      const secret = session.deriveKey(
        { name: 'ECDH1_DERIVE', params: asParams({ type: MechParams.EcDH, kdf: EcKdf.NULL, publicData }) },
        privateKey,
        {
          class: ObjectClass.SECRET_KEY,
          keyType: KeyType.GENERIC_SECRET,
          token: false,
          sensitive: false,
          extractable: true,
          valueLen: 32,
        },
      );
      // Cuts off the tag and length, 04 41, and leaves the 65-byte point that `computeSecret`
      // takes.
      const point = publicKey.getAttribute('pointEC').subarray(2);
      expect(secret.getAttribute('value')).toEqual(peer.computeSecret(point));
    });

    it('hashes, and gives random bytes', () => {
      expect(session.createDigest('sha256').once(DATA)).toEqual(sha256(DATA));
      // Two equal draws of 32 bytes won't happen by chance, so equality would mean a constant
      // output.
      expect(session.generateRandom(32)).not.toEqual(session.generateRandom(32));
    });

    it('finds objects by their attributes, more than one call can give', () => {
      // The index goes into two bytes, high byte first, to make each `objectId` unique: 299
      // becomes 01 2b. One byte would repeat itself after 256 objects.
      const created = Array.from({ length: 300 }, (_, index) =>
        session.create({ ...dataObject('many'), objectId: Buffer.from([index >> 8, index & 0xff]) }),
      );
      const found = session.find({ class: ObjectClass.DATA, label: 'many' });
      expect(found.length).toBe(300);
      // Tokens promise no order of results, so the test asks only that the last object is among
      // them.
      expect(found.indexOf(created[299]!)).toBeGreaterThanOrEqual(0);

      // Whoever goes through them may search again meanwhile.
      for (const object of found) {
        // PKCS#11 allows one open search per session. This inner search works only if the outer
        // `find` had closed its own before returning.
        const objectId = object.getAttribute('objectId');
        expect(session.find({ label: 'many', objectId }).length).toBe(1);
      }
      for (const object of created) session.destroy(object);
      expect(session.find({ label: 'many' }).length).toBe(0);
    });

    it('keeps attributes of every kind', () => {
      // Months count from 0, so this is 5 March, at local midnight: a PKCS#11 date carries no time
      // of day.
      const startDate = new Date(2026, 2, 5);
      const object = session.create({
        ...secretKey(crypto.randomBytes(16)),
        private: false,
        label: 'Schlüssel',
        id: Buffer.alloc(0),
        startDate,
      });
      // An empty value and a missing one must stay distinct: `id` comes back as an empty buffer,
      // the `endDate` that was never set as undefined. `valueLen` wasn't given either; the token
      // takes it from the 16 bytes of the value.
      expect(
        object.getAttributes(['class', 'label', 'id', 'startDate', 'endDate', 'valueLen', 'encrypt']),
      ).toEqual({
        class: ObjectClass.SECRET_KEY,
        label: 'Schlüssel',
        id: Buffer.alloc(0),
        startDate,
        endDate: undefined,
        valueLen: 16,
        encrypt: true,
      });
      object.setAttribute('label', 'other');
      expect(object.getAttribute('label')).toBe('other');
      // The template names only what differs; the rest, here the length, comes from the source
      // object.
      const copy = session.copy(object, { label: 'copy' });
      expect(copy.getAttributes(['label', 'valueLen'])).toEqual({ label: 'copy', valueLen: 16 });
    });

    it('withholds the secrets of a key', () => {
      const { privateKey } = KEY_PAIRS.rsa(session);
      // One withheld attribute makes the whole request fail, although the label alone could be
      // read.
      expect(failure(() => privateKey.getAttributes(['label', 'privateExponent']))).toMatchObject({
        code: CKR.ATTRIBUTE_SENSITIVE,
      });
      // The tolerant variant yields the readable values and drops both the withheld exponent and
      // `certType`, which a key doesn't have.
      expect(privateKey.tryGetAttributes(['label', 'privateExponent', 'certType', 'sensitive'])).toEqual({
        label: 'RSA',
        sensitive: true,
      });
    });

    it('shows private objects only after login, and admits only the right PIN', () => {
      // It has to lie on the token: a private session object would be destroyed by the logout and
      // could not be found again after the login.
      session.create({ ...dataObject('hidden'), token: true, private: true });
      expect(session.state).toBe(CKS.RW_USER_FUNCTIONS);
      session.logout();
      expect(session.state).toBe(CKS.RW_PUBLIC_SESSION);
      expect(session.find({ label: 'hidden' }).length).toBe(0);
      expect(failure(() => session.login('wrong PIN'))).toMatchObject({
        code: CKR.PIN_INCORRECT,
        method: 'C_Login',
        message: 'CKR_PIN_INCORRECT raised by C_Login',
      });
      // Also restores the login that the tests after this one count on.
      session.login(PIN);
      const found = session.find({ label: 'hidden' });
      expect(found.length).toBe(1);
      // A token object outlives its session, so it has to be removed explicitly.
      session.destroy(found.items(0));
    });

    // Each `act` must raise its error from the named function; steps before the last only prepare
    // for it.
    it.for<{ name: string; act: () => unknown; code: CKR; method: string }>([
      {
        name: 'a second login',
        act: () => session.login(PIN),
        code: CKR.USER_ALREADY_LOGGED_IN,
        method: 'C_Login',
      },
      {
        name: 'an object that is gone',
        act: () => {
          const object = session.create(dataObject('gone'));
          session.destroy(object);
          object.getAttribute('label');
        },
        code: CKR.OBJECT_HANDLE_INVALID,
        method: 'C_GetAttributeValue',
      },
      {
        name: 'a second operation inside an open one',
        act: () => {
          const { privateKey } = KEY_PAIRS.rsa(session);
          const first = session.createSign('SHA256_RSA_PKCS', privateKey);
          try {
            session.createSign('SHA256_RSA_PKCS', privateKey);
          } finally {
            // Completes the first signature even though the second attempt throws. Otherwise the
            // operation would stay open on the shared session and the next signature there would
            // be refused too. The error still reaches `failure`.
            first.once(DATA);
          }
        },
        code: CKR.OPERATION_ACTIVE,
        method: 'C_SignInit',
      },
      {
        name: 'a session on a free slot',
        act: () => {
          const free = library.C_GetSlotList(true).find((candidate) => !isInitialized(library, candidate))!;
          library.C_OpenSession(free, CKF.SERIAL_SESSION);
        },
        code: CKR.TOKEN_NOT_RECOGNIZED,
        method: 'C_OpenSession',
      },
    ])('refuses $name', ({ act, code, method }) => {
      expect(failure(act)).toMatchObject({ code, method });
    });

    it('changes the PIN', () => {
      session.setPin(PIN, 'another PIN');
      session.logout();
      expect(failure(() => session.login(PIN))).toMatchObject({ code: CKR.PIN_INCORRECT });
      session.login('another PIN');
      // Puts back what `beforeAll` set up: `PIN` is valid again and the user stays logged in.
      session.setPin('another PIN', PIN);
    });

    it('does the same beside the event loop, with the same errors', async () => {
      const free = library.C_GetSlotList(true).find((candidate) => !isInitialized(library, candidate))!;
      // Works on a second token, so the login and the PIN of the shared session remain untouched.
      expect(await library.C_InitTokenAsync(free, 'officer PIN', 'Second')).toBe('Second');
      const second = new Session(
        library.C_OpenSession(free, CKF.SERIAL_SESSION | CKF.RW_SESSION),
        undefined,
        library,
      );
      await second.loginAsync('officer PIN', CKU.SO);
      await second.initPinAsync('typed PIN');
      second.logout();
      await expect(second.loginAsync('wrong PIN')).rejects.toMatchObject({
        code: CKR.PIN_INCORRECT,
        method: 'C_Login',
      });
      // Not awaited yet, so that the library can be seen as busy while the call runs; once it has
      // settled, the library must be idle again.
      const login = second.loginAsync('typed PIN');
      expect(isBusy(library)).toBe(true);
      await login;
      expect(isBusy(library)).toBe(false);
      await expect(second.loginAsync('typed PIN')).rejects.toMatchObject({
        code: CKR.USER_ALREADY_LOGGED_IN,
      });
      await second.setPinAsync('typed PIN', PIN);

      const template = { modulusBits: 2048, publicExponent: Buffer.of(1, 0, 1), verify: true };
      const { publicKey, privateKey } = await second.generateKeyPairAsync(
        'RSA_PKCS_KEY_PAIR_GEN',
        template,
        privateTemplate,
      );
      // Only opens the operation. PKCS#11 keeps it with the session, which is why the next call
      // can finish it with nothing but the session's handle.
      second.createSign('SHA256_RSA_PKCS', privateKey);
      const signature = await library.C_SignAsync(second.handle, DATA);
      expect(second.createVerify('SHA256_RSA_PKCS', publicKey).once(DATA, signature)).toBe(true);
      second.close();
    });

    it('answers no call after it was closed', () => {
      library.C_Finalize();
      library.close();
      // Calls on the library and on a session opened earlier must both end in a `Pkcs11Error`, not
      // in a call into a library that is unloaded.
      for (const call of [() => library.C_GetInfo(), () => session.find(), () => session.close()]) {
        expect(failure(call)).toBeInstanceOf(Pkcs11Error);
      }
      // Serialising a library shows its path and nothing else, even after closing. Comparing the
      // strings also rules out extra fields.
      expect(JSON.stringify(library)).toBe(JSON.stringify({ libPath: library.libPath }));
    });
  });
}

function isInitialized(library: Cryptoki, slot: Handle): boolean {
  return (library.C_GetTokenInfo(slot).flags & CKF.TOKEN_INITIALIZED) !== 0;
}

/**
 * Turns a thrown error into a value for matching. If nothing is thrown it throws itself, so an
 * unexpected success can't pass unnoticed.
 */
function failure(act: () => unknown): unknown {
  try {
    act();
  } catch (error) {
    return error;
  }
  // Stands outside the `try`; inside, it would be caught and returned as if the call had failed.
  throw new Error('The call succeeded');
}

/**
 * A session object, which disappears at the latest when its session closes; tests override `token`
 * and `private` where they need more.
 */
const dataObject = (label: string): AttributeTemplate => ({
  class: ObjectClass.DATA,
  token: false,
  private: false,
  label,
  value: DATA,
});

/**
 * The length of `value` decides the AES variant: 16 bytes make AES-128, 32 bytes AES-256. `unwrap`
 * is there for the test that unwraps a private key.
 */
const secretKey = (value: Buffer): AttributeTemplate => ({
  class: ObjectClass.SECRET_KEY,
  keyType: KeyType.AES,
  token: false,
  encrypt: true,
  decrypt: true,
  unwrap: true,
  value,
});

const privateTemplate: AttributeTemplate = { token: false, private: true, sensitive: true, sign: true };

/**
 * Functions and not ready keys, because a session exists only once `beforeAll` has run. Each call
 * makes a new pair of session objects, so tests share no keys.
 */
const KEY_PAIRS = {
  rsa: (session: Session) =>
    session.generateKeyPair(
      'RSA_PKCS_KEY_PAIR_GEN',
      {
        modulusBits: 2048,
        publicExponent: Buffer.from([1, 0, 1]),
        token: false,
        verify: true,
        encrypt: true,
      },
      { ...privateTemplate, label: 'RSA', decrypt: true },
    ),
  ec: (session: Session) =>
    session.generateKeyPair(
      'EC_KEY_PAIR_GEN',
      { paramsEC: P256, token: false, verify: true },
      privateTemplate,
    ),
  mlDsa: (session: Session) =>
    session.generateKeyPair(
      'ML_DSA_KEY_PAIR_GEN',
      { parameterSet: CKP.ML_DSA_65, token: false, verify: true },
      privateTemplate,
    ),
};

/** The public key as another implementation takes it. */
function toKeyObject(key: ReturnType<typeof KEY_PAIRS.rsa>['publicKey']): KeyObject {
  // JSON Web Keys hold their numbers in base64url without padding.
  const text = (bytes: Buffer) => bytes.toString('base64url');
  let jwk: JsonWebKey;
  if (key.getAttribute('keyType') === KeyType.RSA) {
    const { modulus, publicExponent } = key.getAttributes(['modulus', 'publicExponent']);
    jwk = { kty: 'RSA', n: text(modulus), e: text(publicExponent) };
  } else {
    // An OCTET STRING of 65 bytes: 04 41, then the point 04, x, y.
    const point = key.getAttribute('pointEC').subarray(3);
    // After the three leading bytes 64 remain: 0 to 31 are x, 32 to 63 are y. The split and the
    // curve's name hold for P-256 alone.
    jwk = { kty: 'EC', crv: 'P-256', x: text(point.subarray(0, 32)), y: text(point.subarray(32)) };
  }
  return crypto.createPublicKey({ key: jwk, format: 'jwk' });
}
