/*
 * Tests signing and verifying through a token, with judges outside the program: openssl for RSA
 * and ECDSA, the noble library for ML-DSA and SLH-DSA. The keys are made once per group and shared
 * by its tests, so a test that destroys a key makes its own first. PINs are typed in advance
 * through `typePins`, and the log is collected meanwhile and searched for secrets after each test.
 * One group runs on two PKCS#11 libraries, and the tests after it look at repeated PIN questions
 * and at the number of reads.
 */
import { sha512 } from '@noble/hashes/sha2.js';
import { ml_dsa44 } from '@noble/post-quantum/ml-dsa.js';
import { slh_dsa_sha2_128f } from '@noble/post-quantum/slh-dsa.js';
import * as pkijs from 'pkijs';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it } from 'vitest';
import { KeyTypeStr, UserType } from '../../../common/enums';
import { makeToken, PIN, softHsm, softwareLibrary, typePins } from '../../../testbed/harness/tokens';
import type { BaseToken } from '../base-token';
import { watchLog } from '../log.fixture';
import { makeCertified, watchReads } from './certificates.fixture';
import {
  type CertifiedKey,
  makeCertifiedKey,
  makeYubiKey,
  openssl,
  SIGNATURE_SLOT_MESSAGE,
  watchPinWindow,
  writeFile,
} from './keys.fixture';

const DATA = Buffer.from('a contract that nobody else may read');
const datab64 = DATA.toString('base64');
const failed = (error: string) => ({ success: false, error, datab64: '' });

const lines = watchLog();
beforeEach(() => {
  typePins(PIN);
});
afterEach(() => {
  // The data are looked for as base64, as text and as hex, since a log line could show them in any
  // of these forms.
  const text = lines.join('\n');
  for (const secret of [PIN, datab64, DATA.toString(), DATA.toString('hex')])
    expect(text).not.toContain(secret);
});

/**
 * The salt length is told to openssl for PSS only, and it must be the one the token used, or the
 * check fails.
 */
const DIGESTS = [
  { name: 'SHA1', option: '-sha1', saltLength: 20 },
  { name: 'SHA256', option: '-sha256', saltLength: 32 },
  { name: 'SHA384', option: '-sha384', saltLength: 48 },
  { name: 'SHA512', option: '-sha512', saltLength: 64 },
  { name: 'SHA3_224', option: '-sha3-224', saltLength: 20 },
  { name: 'SHA3_256', option: '-sha3-256', saltLength: 32 },
  { name: 'SHA3_384', option: '-sha3-384', saltLength: 48 },
  { name: 'SHA3_512', option: '-sha3-512', saltLength: 64 },
];

/**
 * Three schemes for each digest, 24 cases for the eight. With SHA256 the names become
 * SHA256WithRSAEncryption, SHA256WithRSASSAPSS and ecdsaWithSHA256.
 */
const schemes = ({ name, option, saltLength }: (typeof DIGESTS)[number]) => [
  { format: 'RSASSA-PKCS1-v1_5', sigAlgo: `${name}WithRSAEncryption`, options: [option] },
  {
    format: 'RSASSA-PSS',
    sigAlgo: `${name}WithRSASSAPSS`,
    options: [option, '-sigopt', 'rsa_padding_mode:pss', '-sigopt', `rsa_pss_saltlen:${saltLength}`],
  },
  { format: 'ECDSA', sigAlgo: `ecdsaWith${name}`, options: [option] },
];

/** Throws unless openssl finds the signature good. */
function check(datab64: string, { publicKey }: CertifiedKey, ...options: string[]): void {
  const signature = writeFile(Buffer.from(datab64, 'base64'));
  openssl('dgst', ...options, '-verify', publicKey, '-signature', signature, writeFile(DATA));
}

/** The same for data that is the digest itself. */
function checkDigest(datab64: string, digest: Buffer, { publicKey }: CertifiedKey, ...options: string[]) {
  const signature = writeFile(Buffer.from(datab64, 'base64'));
  const files = ['-inkey', publicKey, '-sigfile', signature, '-in', writeFile(digest)];
  // Unlike dgst, pkeyutl hashes nothing here, so the digest itself is the input. Without a digest
  // option an RSA PKCS#1 v1.5 signature has to hold the bare digest, with no algorithm identifier
  // around it.
  openssl('pkeyutl', '-verify', '-pubin', ...files, ...options);
}

describe('On a token of the software key store', () => {
  let token: BaseToken;
  // By family name, filled in `beforeAll`. The tables for `it.each` are built earlier, so tests
  // look their key up while they run.
  const keys: Record<string, CertifiedKey> = {};

  beforeAll(async () => {
    token = await makeToken();
    keys['RSA'] = await makeCertifiedKey(token, KeyTypeStr.RSA, '2048', '01');
    keys['ECDSA'] = await makeCertifiedKey(token, KeyTypeStr.ECDSA, '384', '02');
    keys['ML-DSA'] = await makeCertifiedKey(token, KeyTypeStr.ML_DSA, 'ML-DSA-44', '03');
    keys['SLH-DSA'] = await makeCertifiedKey(token, KeyTypeStr.SLH_DSA, 'SLH-DSA-SHA2-128f', '04');
  });

  it.each(DIGESTS.flatMap(schemes))('openssl verifies $sigAlgo', async ({ format, sigAlgo, options }) => {
    const key = keys[format === 'ECDSA' ? 'ECDSA' : 'RSA']!;
    // The lower-case format shows that the lookup ignores case: rsassa-pss has to find RSASSA-PSS.
    const result = await token.sign({ certId: key.certId, sigAlgo, format: format.toLowerCase(), datab64 });
    expect(result).toMatchObject({ success: true, error: '' });
    check(result.datab64, key, ...options);
  });

  it.each([
    { format: 'RSASSA-PKCS1-v1_5', sigAlgo: 'sha256WithRSAEncryption', options: [] },
    {
      format: 'RSASSA-PSS',
      sigAlgo: 'sha256WithRSASSAPSS',
      options: ['rsa_padding_mode:pss', 'digest:sha256', 'rsa_pss_saltlen:32'],
    },
    { format: 'ECDSA', sigAlgo: 'ecdsaWithSHA256', options: [] },
  ])('signs a finished digest as it is with $format', async ({ format, sigAlgo, options }) => {
    const key = keys[format === 'ECDSA' ? 'ECDSA' : 'RSA']!;
    const digest = openssl('dgst', '-sha256', '-binary', writeFile(DATA));
    // The 32 bytes of the SHA-256 digest must be signed as they are; if they were hashed again,
    // the check against `digest` would fail.
    const skip = { skiphash: true };
    const result = await token.sign({
      certId: key.certId,
      sigAlgo,
      format,
      datab64: digest.toString('base64'),
      options: skip,
    });
    expect(result).toMatchObject({ success: true, error: '' });
    checkDigest(result.datab64, digest, key, ...options.flatMap((option) => ['-pkeyopt', option]));
  });

  it.each([
    { format: 'ML-DSA', sigAlgo: 'ML-DSA', scheme: ml_dsa44 },
    { format: 'HASH-ML-DSA', sigAlgo: 'HASH-ML-DSA-SHA512', scheme: ml_dsa44.prehash(sha512) },
    { format: 'HASH-ML-DSA', sigAlgo: 'HASH-ML-DSA', scheme: ml_dsa44.prehash(sha512) },
    { format: 'SLH-DSA', sigAlgo: 'SLH-DSA', scheme: slh_dsa_sha2_128f },
    { format: 'HASH-SLH-DSA', sigAlgo: 'HASH-SLH-DSA-SHA512', scheme: slh_dsa_sha2_128f.prehash(sha512) },
  ])('binds $sigAlgo signatures to their context', async ({ format, sigAlgo, scheme }) => {
    // The prehash variants use the key of the plain family: HASH-ML-DSA becomes ML-DSA.
    const key = keys[format.replace('HASH-', '')]!;
    const context = Buffer.from('invoices');
    const options = { contextb64: context.toString('base64'), hashAlgo: 'SHA512' };
    // Without a hash in its name the mechanism takes the finished digest.
    const signed = sigAlgo === 'HASH-ML-DSA' ? Buffer.from(sha512(DATA)).toString('base64') : datab64;
    const result = await token.sign({ certId: key.certId, sigAlgo, format, datab64: signed, options });
    expect(result).toMatchObject({ success: true, error: '' });
    const { valueHexView } = pkijs.PublicKeyInfo.fromBER(key.spki).subjectPublicKey.valueBlock;
    const signature = Buffer.from(result.datab64, 'base64');
    // For the prehash schemes noble hashes DATA itself, also where the token got the finished
    // digest. Without the context the same signature must not count.
    expect(scheme.verify(signature, DATA, valueHexView, { context })).toBe(true);
    expect(scheme.verify(signature, DATA, valueHexView)).toBe(false);
  });

  // A row names only what differs from the defaults of the test below. The last one gets as far as
  // the token, which refuses the RSA key for ECDSA.
  it.each([
    { name: 'an unknown certificate', certId: 'x509-01-ff', error: 'Certificate does not exist on token.' },
    { name: 'no algorithm', sigAlgo: '', error: 'Failed to find signature algorithm.' },
    { name: 'an unknown format', format: 'DSA', error: 'Failed to create signer.' },
    { name: 'a format of other algorithms', format: 'ECDSA', error: 'Failed to create signer.' },
    {
      name: 'a digest that signs nothing',
      sigAlgo: 'md5WithRSAEncryption',
      error: 'Failed to create signer.',
    },
    {
      name: 'a key of another family',
      format: 'ECDSA',
      sigAlgo: 'ecdsaWithSHA256',
      error: 'CKR_KEY_TYPE_INCONSISTENT raised by C_SignInit',
    },
  ])(
    'refuses $name',
    async ({ certId, sigAlgo = 'sha256WithRSAEncryption', format = 'RSASSA-PSS', error }) => {
      const id = certId ?? keys['RSA']!.certId;
      expect(await token.sign({ certId: id, sigAlgo, format, datab64 })).toEqual(failed(error));
      // `verify` must refuse for the same reasons, but its answer has no datab64, and the token
      // names the other call, C_VerifyInit.
      const { datab64: _, ...refusal } = failed(error.replace('C_SignInit', 'C_VerifyInit'));
      expect(await token.verify({ certId: id, sigAlgo, format, datab64, sigb64: datab64 })).toEqual(refusal);
    },
  );

  it('tells a signature that matches from one that does not', async () => {
    const { certId } = keys['RSA']!;
    const scheme = { certId, sigAlgo: 'sha256WithRSAEncryption', format: 'RSASSA-PKCS1-v1_5' };
    const { datab64: signature } = await token.sign({ ...scheme, datab64 });
    expect(await token.verify({ ...scheme, datab64, sigb64: signature })).toEqual({
      success: true,
      error: '',
    });
    const other = Buffer.from('other data').toString('base64');
    // A mismatch is an answer, not a failure, so the error stays empty. The refusals above carry a
    // text.
    const unlike = { success: false, error: '' };
    expect(await token.verify({ ...scheme, datab64: other, sigb64: signature })).toEqual(unlike);
    // Ten bytes where RSA-2048 has 256, then none at all: a signature of the wrong length counts
    // as a mismatch too.
    expect(await token.verify({ ...scheme, datab64, sigb64: other })).toEqual(unlike);
    expect(await token.verify({ ...scheme, datab64, sigb64: '' })).toEqual(unlike);
  });

  it('gives no signature that nobody could verify', async () => {
    const { certId, objects } = await makeCertifiedKey(token, KeyTypeStr.ECDSA, '256', '05');
    // The private key can still sign, but the check that `sign` makes afterwards finds no public
    // key, and the signature is withheld.
    token.crypto!.session.destroy(objects.publicKey);
    expect(await token.sign({ certId, sigAlgo: 'ecdsaWithSHA256', format: 'ECDSA', datab64 })).toEqual(
      failed('Failed to verify the generated signature.'),
    );
    // PKCS#11 gives access to private objects only to a logged-in user, so the login comes before
    // the private key is destroyed.
    await token.login(UserType.USER, PIN);
    token.crypto!.session.destroy(objects.privateKey);
    expect(await token.sign({ certId, sigAlgo: 'ecdsaWithSHA256', format: 'ECDSA', datab64 })).toEqual(
      failed('Failed to find private key.'),
    );
  });
});

// `load` is a function so that a library is loaded in `beforeAll` and not while the tests are
// collected.
describe.each([
  { name: 'the software key store', load: () => softwareLibrary() },
  { name: 'SoftHSM', load: softHsm },
])('On a token of $name', ({ load }) => {
  let token: BaseToken;
  let rsa: CertifiedKey;
  const scheme = { sigAlgo: 'sha256WithRSAEncryption', format: 'RSASSA-PKCS1-v1_5' };

  beforeAll(async () => {
    token = await makeToken(load());
    // The id matters below: key 02 is the one whose PIN is asked again when the slot's maker reads
    // Yubico.
    rsa = await makeCertifiedKey(token, KeyTypeStr.RSA, '2048', '02');
  });
  afterAll(() => token.module?.finalize());

  it('openssl verifies RSA and ECDSA signatures', async () => {
    // Index 2 is SHA384, and the slice leaves out ECDSA, which the RSA key can't do.
    for (const { format, sigAlgo, options } of schemes(DIGESTS[2]!).slice(0, 2)) {
      const result = await token.sign({ certId: rsa.certId, sigAlgo, format, datab64 });
      check(result.datab64, rsa, ...options);
    }
    const ec = await makeCertifiedKey(token, KeyTypeStr.ECDSA, '521', '03');
    const digest = openssl('dgst', '-sha512', '-binary', writeFile(DATA));
    const request = { certId: ec.certId, sigAlgo: 'ecdsaWithSHA512', format: 'ECDSA' };
    const options = { skiphash: true };
    const result = await token.sign({ ...request, datab64: digest.toString('base64'), options });
    checkDigest(result.datab64, digest, ec);
    // SoftHSM signs only finished digests with such keys.
    const whole = await token.sign({ ...request, datab64 });
    check(whole.datab64, ec, '-sha512');
  });

  it('signs after requests that broke off', async () => {
    // Each broken request has to leave the lock free and the session usable, which the successful
    // signature at the end proves.
    await token.logout();
    typePins('wrong');
    const canceled = failed('User canceled the login operation.');
    expect(await token.sign({ certId: rsa.certId, ...scheme, datab64 })).toEqual(canceled);
    await token.login(UserType.USER, PIN);
    const noData = undefined as unknown as string;
    expect((await token.sign({ certId: rsa.certId, ...scheme, datab64: noData })).success).toBe(false);

    const { slot } = token.crypto!;
    const { manufacturerID } = slot;
    // Under this name the PIN is asked for once more, after the signer has been created.
    // `typePins` has none to give, so the request breaks off between the start of the operation
    // and the signature.
    slot.manufacturerID = 'Yubico';
    const asked = typePins();
    expect(await token.sign({ certId: rsa.certId, ...scheme, datab64 })).toEqual(canceled);
    expect(asked.userTypes).toEqual([UserType.CONTEXT_SPECIFIC]);
    // The slot object is shared, so the name goes back before the last signature, which must need
    // no PIN.
    slot.manufacturerID = manufacturerID;
    expect((await token.sign({ certId: rsa.certId, ...scheme, datab64 })).success).toBe(true);
  });
});

it('asks again for the PIN of a key in the signature slot of a YubiKey, and says why', async () => {
  const token = await makeYubiKey();
  const signing = await makeCertifiedKey(token, KeyTypeStr.ECDSA, '256', '02');
  const other = await makeCertifiedKey(token, KeyTypeStr.ECDSA, '256', '03');
  const sign = ({ certId }: CertifiedKey) =>
    token.sign({ certId, sigAlgo: 'ecdsaWithSHA256', format: 'ECDSA', datab64 });
  await token.login(UserType.USER, PIN);

  typePins(PIN);
  const window = watchPinWindow();
  check((await sign(signing)).datab64, signing, '-sha256');
  expect(window).toEqual({ shown: [SIGNATURE_SLOT_MESSAGE], next: '' });
  // Key 03 is outside the signature slot: it signs without another window, and the count stays at
  // one.
  check((await sign(other)).datab64, other, '-sha256');
  expect(window.shown).toHaveLength(1);

  typePins('wrong');
  const refused = watchPinWindow();
  // The cancelled request must leave no reason behind for a later window, and the right PIN must
  // work straight after.
  expect(await sign(signing)).toEqual(failed('User canceled the login operation.'));
  expect(refused.next).toBe('');
  typePins(PIN);
  expect((await sign(signing)).success).toBe(true);
});

it('asks for the PIN before each use of a key that wants it, whoever has made the hardware token', async () => {
  // Here the key demands the PIN, not the maker's name: the software library is told so for ids 02
  // and 03.
  const token = await makeToken(softwareLibrary({ alwaysAuthenticate: ['02', '03'] }));
  const key = await makeCertifiedKey(token, KeyTypeStr.ECDSA, '256', '02');
  await token.login(UserType.USER, PIN);
  typePins(PIN);
  const window = watchPinWindow();
  const scheme = { sigAlgo: 'ecdsaWithSHA256', format: 'ECDSA' };
  check((await token.sign({ certId: key.certId, ...scheme, datab64 })).datab64, key, '-sha256');
  const request = { format: 'PKCS10', keyType: 'ECDSA', keySize: '256', extractable: false };
  // Making a PKCS10 request signs with the new key, so this is the second use and gives the second
  // entry in `shown`.
  const { error } = await token.generate({ ...request, sigAlgo: scheme.sigAlgo, options: { keyId: '03' } });
  expect(error).toBe('');
  const reason = 'This key requires the PIN before each use.';
  expect(window).toEqual({ shown: [reason, reason], next: '' });
});

it('reads as much for a signature on a token with many certificates as on one with a single one', async () => {
  let reads = 0;
  const lib = watchReads(softwareLibrary(), () => reads++);
  const token = await makeToken(lib, { id: 'HVSWKS', type: 'SWToken' });
  const countReads = async () => {
    const [certificate] = [...(await token.loadCertificates()).values()];
    // Reset after the loading, so that only the reads of `sign` count, its own verification
    // included.
    reads = 0;
    const { success } = await token.sign({
      certId: certificate!.id,
      sigAlgo: 'ecdsaWithSHA256',
      format: 'ECDSA',
      datab64,
    });
    return success && reads;
  };
  await makeCertified(token);
  const forOne = await countReads();
  // Five certificates now instead of one. An equal count means that signing doesn't read through
  // the others.
  for (const keyId of ['01', '02', '03', '04']) await makeCertified(token, KeyTypeStr.ECDSA, '256', keyId);
  expect(await countReads()).toBe(forOne);
});
