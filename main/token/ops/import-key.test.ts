/*
 * Imports private keys into tokens built over a software library or SoftHSM and checks what the
 * token then holds and can do. Most cases send a PKCS#12 file through importCert, expect success
 * with no warning, and count the objects left behind, so a stray temporary key or a second copy
 * shows up. Where a token signs, the signature is checked outside it. To reach the less common
 * paths, replaceCalls swaps single PKCS#11 functions of the library: some refuse their work,
 * others record the templates they are given.
 */
import { createHash } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { Integer, Sequence } from 'asn1js';
import { describe, expect, it, vi } from 'vitest';
import { KeyTypeStr, UserType } from '../../../common/enums';
import { CKA, CKR, ObjectClass } from '../../../platform/cryptoki/constants';
import { Pkcs11Error } from '../../../platform/cryptoki/error';
import type { Cryptoki } from '../../../platform/cryptoki/types';
import { makeToken, PIN, softHsm, softwareLibrary } from '../../../testbed/harness/tokens';
import { Misc } from '../../core/misc';
import { privateKeyInfo, toPKCS8 } from '../../pkcs11/keys/der';
import { PKCS12 } from '../../pki/pkcs12';
import type { BaseToken } from '../base-token';
import { EXPORTABLE, makeCertified } from './certificates.fixture';
import {
  countObjects,
  makeKeyFiles,
  makeMlDsaKey,
  makeSlhDsaKey,
  ONE_OF_EACH,
  PASSWORD,
  renew,
  replaceCalls,
  SOFTWARE,
  UNABLE,
  watchSecrets,
  writePkcs12,
} from './import.fixture';
import { openssl, writeFile } from './keys.fixture';

const DATA = Buffer.from('what the key signs');
const succeeded = { success: true, error: '', warning: '' };

watchSecrets();

/**
 * An empty map passes the expectation as well; the result is then undefined, and the caller fails
 * as soon as it takes a field from it.
 */
async function onlyCertificate(token: BaseToken) {
  const [certificate, ...others] = (await token.loadCertificates()).values();
  expect(others).toEqual([]);
  return certificate!;
}

/** A device that unwraps no keys, and the types of attributes with which it was told to create objects. */
function makeDevice(manufacturer = 'Acme'): { lib: Cryptoki; templates: number[][] } {
  const lib = softwareLibrary({ manufacturer });
  const templates: number[][] = [];
  // The types are noted before the call is passed on, so a creation that the library refuses is
  // recorded too. The templates stand in the order of the calls.
  const C_CreateObject: Cryptoki['C_CreateObject'] = (session, template) => {
    templates.push(template.map(({ type }) => type));
    return lib.C_CreateObject(session, template);
  };
  // UNABLE is spread first, so that the recording C_CreateObject wins over one of the same name.
  return { lib: replaceCalls(lib, { ...UNABLE, C_CreateObject }), templates };
}

// The two tokens stand for the two ways of installPrivateKey: where unwrapping fails, as on
// SoftHSM, the key goes in as an object made from its parts.
describe.each([
  { library: 'the software key store', make: () => makeToken(softwareLibrary(), SOFTWARE) },
  { library: 'SoftHSM, which unwraps no private keys,', make: () => makeToken(softHsm()) },
])('A token of $library', ({ make }) => {
  it.each(['rsa:2048', 'P-256', 'P-521'])(
    'signs with an imported key (%s), and openssl verifies with its certificate',
    async (algorithm) => {
      const token = await make();
      const files = makeKeyFiles(algorithm);
      expect(
        await token.importCert({
          format: 'PKCS12',
          datab64: writePkcs12(files),
          passwd: PASSWORD,
          extractable: false,
        }),
      ).toEqual(succeeded);
      // Success alone would not show a temporary secret key that was left over, or a public key
      // created twice.
      expect(countObjects(token)).toEqual(ONE_OF_EACH);

      const { id, ckaId, privateKeyId, publicKeyId } = await onlyCertificate(token);
      // The third part of a key's id, between dashes, is its CKA_ID. Both keys must have that of
      // the certificate, for this is what ties the three objects together.
      expect([privateKeyId, publicKeyId].map((key) => key.split('-')[2])).toEqual([ckaId, ckaId]);
      const isRsa = algorithm.startsWith('rsa');
      const digest = createHash('sha256').update(DATA).digest('base64');
      // For RSA the token gets the data itself and does the hashing. For ECDSA it gets the
      // finished SHA-256 digest, and skiphash keeps it from hashing a second time. Either way the
      // signature covers one SHA-256 of DATA, which is what openssl computes below.
      const { datab64, error } = isRsa
        ? await token.sign({
            certId: id,
            sigAlgo: 'SHA256WithRSASSAPSS',
            format: 'RSASSA-PSS',
            datab64: DATA.toString('base64'),
          })
        : await token.sign({
            certId: id,
            sigAlgo: 'ecdsaWithSHA256',
            format: 'ECDSA',
            datab64: digest,
            options: { skiphash: true },
          });
      expect(error).toBe('');
      const publicKey = writeFile(openssl('x509', '-in', files.certificate, '-noout', '-pubkey'));
      const signature = writeFile(Buffer.from(datab64, 'base64'));
      // Without this option openssl expects the older PKCS #1 v1.5 padding for an RSA key and
      // would reject a PSS signature.
      const padding = isRsa ? ['-sigopt', 'rsa_padding_mode:pss'] : [];
      openssl('dgst', '-sha256', ...padding, '-verify', publicKey, '-signature', signature, writeFile(DATA));
    },
  );
});

// An ML-DSA key can be stored as its seed, its expanded form or both. The list in "given" names
// the secret attributes a device must then receive, in the order of the template, since the arrays
// are compared element by element.
describe.each([
  { name: 'ML-DSA, the seed alone', make: () => makeMlDsaKey(true, false), given: [CKA.SEED] },
  { name: 'ML-DSA, the expanded key alone', make: () => makeMlDsaKey(false, true), given: [CKA.VALUE] },
  { name: 'ML-DSA, both', make: () => makeMlDsaKey(true, true), given: [CKA.VALUE, CKA.SEED] },
  { name: 'SLH-DSA', make: makeSlhDsaKey, given: [CKA.VALUE] },
])('A post-quantum key ($name)', ({ make, given }) => {
  it.each([
    { way: 'the token unwrapped it', isDevice: false },
    { way: 'a device got its parts', isDevice: true },
  ])('signs after $way', async ({ isDevice }) => {
    // The device is made in both cases but used in one. For the software store its templates stay
    // empty, so the lookup of the first one below gives undefined.
    const device = makeDevice();
    const token = await (isDevice ? makeToken(device.lib) : makeToken(softwareLibrary(), SOFTWARE));
    const { pkcs8, certificate, isSignature } = await make();
    const file = (await PKCS12.generate(pkcs8, PASSWORD, [certificate]))!;
    expect(
      await token.importCert({ format: 'PKCS12', datab64: file, passwd: PASSWORD, extractable: false }),
    ).toEqual(succeeded);
    expect(countObjects(token)).toEqual(ONE_OF_EACH);
    // Just the first created object counts here, which has to be the private key: the template of
    // a post-quantum public key carries a value as well and would blur the result.
    const secrets = device.templates[0]?.filter((type) => type === CKA.VALUE || type === CKA.SEED);
    expect(secrets).toEqual(isDevice ? given : undefined);

    const { id, keyType } = await onlyCertificate(token);
    const { datab64, error } = await token.sign({
      certId: id,
      sigAlgo: keyType,
      format: keyType,
      datab64: DATA.toString('base64'),
    });
    expect(error).toBe('');
    expect(isSignature(Buffer.from(datab64, 'base64'), DATA)).toBe(true);
  });
});

// Each row asks for strong protection, yet alwaysAuth is expected just for the Platform type under
// Windows. An extractable key becomes readable (not sensitive) on a SWToken but stays sensitive on
// Platform, and a HWToken turns the wish for an extractable key down without an error.
it.each([
  {
    type: 'SWToken',
    system: 'macOS',
    extractable: true,
    is: { extractable: true, sensitive: false, alwaysAuth: false },
  },
  {
    type: 'SWToken',
    system: 'macOS',
    extractable: false,
    is: { extractable: false, sensitive: true, alwaysAuth: false },
  },
  {
    type: 'Platform',
    system: 'macOS',
    extractable: true,
    is: { extractable: true, sensitive: true, alwaysAuth: false },
  },
  {
    type: 'Platform',
    system: 'Windows',
    extractable: false,
    is: { extractable: false, sensitive: true, alwaysAuth: true },
  },
  {
    type: 'HWToken',
    system: 'Windows',
    extractable: true,
    is: { extractable: false, sensitive: true, alwaysAuth: false },
  },
])('protects a key on a $type under $system (extractable $extractable)', async (row) => {
  // For the code under test, macOS in a row means no more than "not Windows", as isWin is the one
  // check replaced here.
  vi.spyOn(Misc, 'isWin').mockReturnValue(row.system === 'Windows');
  const token = await makeToken(softwareLibrary(), { type: row.type });
  await token.login(UserType.USER, PIN);
  const file = writePkcs12(makeKeyFiles());
  const options = { strongKeyProtection: true };
  expect(
    await token.importCert({
      format: 'PKCS12',
      datab64: file,
      passwd: PASSWORD,
      extractable: row.extractable,
      options,
    }),
  ).toEqual(succeeded);
  const [key] = token.crypto!.session.find({ class: ObjectClass.PRIVATE_KEY });
  expect(key!.getAttributes(['extractable', 'sensitive', 'alwaysAuth'])).toEqual(row.is);
});

// Covers both directions at once: the file written by exportCert must be readable by importCert,
// and its EC key must survive the change from a software store to a device.
it('reaches a device from a file that the program exported', async () => {
  const source = await makeToken(softwareLibrary(), SOFTWARE);
  const { der } = await makeCertified(source, KeyTypeStr.ECDSA, '384', 'c0ffee', EXPORTABLE);
  await source.loadCertificates();
  const { exported } = await source.exportCert({
    format: 'PKCS12',
    datab64: Buffer.from(der).toString('base64'),
    passwd: PASSWORD,
  });
  const token = await makeToken(softHsm());
  expect(
    await token.importCert({ format: 'PKCS12', datab64: exported, passwd: PASSWORD, extractable: false }),
  ).toEqual(succeeded);
  expect(await onlyCertificate(token)).toMatchObject({ privateKey: true, canSign: true });
});

// The first import brings a certificate without a private key, the second a renewed one with it.
// Afterwards both entries must report a private key, the earlier certificate included, although it
// arrived alone.
it('belongs to a certificate whose public key came to a device before it', async () => {
  const token = await makeToken(softHsm());
  const files = makeKeyFiles();
  const earlier = readFileSync(files.certificate, 'base64');
  expect(await token.importCert({ format: 'X509', datab64: earlier })).toEqual(succeeded);
  const file = writePkcs12(renew(files));
  expect(
    await token.importCert({ format: 'PKCS12', datab64: file, passwd: PASSWORD, extractable: false }),
  ).toEqual(succeeded);
  const certificates = [...(await token.loadCertificates()).values()];
  expect(certificates).toMatchObject([{ privateKey: true }, { privateKey: true }]);
});

/**
 * A well-formed PKCS#8 wrapper around the bare INTEGER 5. An RSA key has to be a sequence of
 * numbers, so that content can't be read as one. For DSA an integer is the usual shape, so that
 * row is about the algorithm.
 */
const noKey = (oid: string) => toPKCS8(privateKeyInfo(oid, undefined, new Integer({ value: 5 })));

it.each([
  { name: 'nothing', pkcs8: '' },
  { name: 'a DSA key', pkcs8: noKey('1.2.840.10040.4.1') },
  { name: 'an RSA key that is none', pkcs8: noKey('1.2.840.113549.1.1.1') },
])('refuses $name', async ({ pkcs8 }) => {
  const token = await makeToken(makeDevice().lib);
  await token.login(UserType.USER, PIN);
  // Called directly, because importCert would stop earlier, at a file without a key or
  // certificate, and never get to this step. The login is therefore done by hand above.
  const install = token._installPrivateKey({
    session: token.crypto!.session,
    pkcs8,
    extractable: false,
    options: {},
  });
  await expect(install).rejects.toThrow('Failed to import the private key.');
  expect(countObjects(token)).toMatchObject({ private: 0, secret: 0 });
});

it('tells a YubiKey only what it takes, and leaves the public key to it', async () => {
  const withheld = [CKA.PRIVATE, CKA.UNWRAP, CKA.MODULUS, CKA.PRIVATE_EXPONENT];
  // With Yubico as the maker, importX509Cert creates no public key object, hence the count of 0.
  // The other maker serves as the control: the same file must yield the public key and all four
  // attributes.
  for (const [maker, objects, expected] of [
    ['Yubico', { ...ONE_OF_EACH, public: 0 }, []],
    ['Acme', ONE_OF_EACH, withheld],
  ] as const) {
    const { lib, templates } = makeDevice(maker);
    const token = await makeToken(lib);
    const file = writePkcs12(makeKeyFiles('rsa:2048'));
    expect(
      await token.importCert({ format: 'PKCS12', datab64: file, passwd: PASSWORD, extractable: false }),
    ).toEqual(succeeded);
    expect(countObjects(token)).toEqual(objects);
    // CKA.SENSITIVE picks out the private key among the recorded templates. If none had it, the
    // filter below would give undefined, which does not equal the empty list, so the YubiKey row
    // can't pass by accident.
    const keyTemplate = templates.find((types) => types.includes(CKA.SENSITIVE));
    expect(keyTemplate?.filter((type) => withheld.includes(type))).toEqual(expected);
  }
});

// The numbers are powers of two and form no usable key, so the replaced call only notes the length
// of each attribute and answers with a made-up handle instead of creating anything.
it('gives a YubiKey every part of an RSA key in the length of its primes', async () => {
  const lengths = new Map<number, number | undefined>();
  const lib = replaceCalls(softwareLibrary({ manufacturer: 'Yubico' }), {
    C_CreateObject(_session, template) {
      for (const { type, value } of template) lengths.set(type, value?.length);
      return Buffer.alloc(8);
    },
  });
  const token = await makeToken(lib);
  // Byte lengths in the order of an RSA private key: version, modulus, both exponents, the two
  // primes, their two exponents, the coefficient. The shift sets the top bit of the last byte
  // needed: 127 gives 1 << 1015, a number of exactly 127 bytes. That exponent and the coefficient
  // of 126 bytes must reach the token filled up to 128, the length of the primes.
  const bytes = [1, 256, 3, 256, 128, 128, 127, 128, 126];
  const numbers = bytes.map((length) => Integer.fromBigInt(1n << BigInt(8 * length - 1)));
  const key = privateKeyInfo('1.2.840.113549.1.1.1', undefined, new Sequence({ value: numbers }));
  const { session } = token.crypto!;
  const request = { session, objectId: Buffer.of(1), datab64: toPKCS8(key), extractable: false, isHW: true };
  expect(await token.importPrivateKeyDirect({ ...request, strongKeyProtection: false })).toBe(true);
  const parts = [CKA.PRIME_1, CKA.PRIME_2, CKA.EXPONENT_1, CKA.EXPONENT_2, CKA.COEFFICIENT];
  expect(parts.map((type) => lengths.get(type))).toEqual([128, 128, 128, 128, 128]);
});

// If the failed removal of the temporary key counted as a failed unwrapping, installPrivateKey
// would go on to its second way and create the private key again. The expected counts allow one
// leftover secret key but no second private key.
it('keeps one copy of the key when the temporary key beside it stays', async () => {
  const lib = replaceCalls(softwareLibrary(), {
    C_DestroyObject() {
      throw new Pkcs11Error(CKR.DEVICE_ERROR, 'C_DestroyObject');
    },
  });
  const token = await makeToken(lib);
  const file = writePkcs12(makeKeyFiles());
  expect(
    await token.importCert({ format: 'PKCS12', datab64: file, passwd: PASSWORD, extractable: false }),
  ).toEqual(succeeded);
  expect(countObjects(token)).toEqual({ ...ONE_OF_EACH, secret: 1 });
});

// The same refused calls as in makeDevice, where the import still succeeds. For a software store
// the second way doesn't help, and neither the public key nor the certificate may remain without
// the private key.
it('leaves nothing on a store that refuses the key', async () => {
  const token = await makeToken(replaceCalls(softwareLibrary(), UNABLE), SOFTWARE);
  const result = await token.importCert({
    format: 'PKCS12',
    datab64: writePkcs12(makeKeyFiles()),
    passwd: PASSWORD,
    extractable: false,
  });
  expect(result).toEqual({ success: false, error: 'Failed to import the private key.', warning: '' });
  expect(countObjects(token)).toEqual({ private: 0, public: 0, secret: 0, certificates: 0 });
});
