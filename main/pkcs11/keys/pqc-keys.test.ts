/*
 * Checks the records of ML-DSA and SLH-DSA keys: how names and OIDs lead to a parameter set, how
 * public keys are measured and split, and how private keys pass through PKCS#8. The private key
 * tests write a key, compare the encoded bytes with fixed ones and read the text back, so an error
 * shared by writer and reader would still show. Keys are just repeated bytes, as these records
 * look at lengths and structure and do no cryptography.
 */
import { PrivateKeyInfo } from 'pkijs';
import { describe, expect, it } from 'vitest';
import { MLDSAPrivateKey, MLDSAPublicKey, MLDSAVariant } from './ml-dsa-keys';
import { createPublicKey } from './public-key';
import { SLHDSAPrivateKey, SLHDSAVariant } from './slh-dsa-keys';

/**
 * Both families share this prefix; the tests add the last number, such as 17 for ML-DSA-44 or 20
 * for the first SLH-DSA set.
 */
const NIST = '2.16.840.1.101.3.4.3';
const filled = (length: number, byte = 7) => new Uint8Array(length).fill(byte);
const decode = (base64: string) => PrivateKeyInfo.fromBER(new Uint8Array(Buffer.from(base64, 'base64')));
const hex = (base64: string) => Buffer.from(base64, 'base64').toString('hex');

describe('parameter sets', () => {
  // Case, underscores and an "id-" in front make no difference to the lookup.
  it.each(['ml-dsa-65', 'ML_DSA_65', 'id-ml-dsa-65'])('"%s" is ML-DSA-65', (name) => {
    const variant = new MLDSAVariant(name);
    expect(variant).toMatchObject({ name: 'ML-DSA-65', oid: `${NIST}.18` });
    expect([variant.getKeySize(), variant.getT1ByteLength(), variant.getParameterSet()]).toEqual([
      1952, 1920, 2,
    ]);
  });

  it('of SLH-DSA keep their own spelling and the numbers of PKCS#11, which alternate the hashes', () => {
    // The name comes from the table and not from the caller, so the final "s" is small again.
    expect(new SLHDSAVariant('slh_dsa_shake_128S')).toMatchObject({ name: 'SLH-DSA-SHAKE-128s' });
    expect(new SLHDSAVariant('SLH-DSA-SHAKE-128s').getParameterSet()).toBe(2);
    expect(SLHDSAVariant.getByOID(`${NIST}.37`).name).toBe('HASH-SLH-DSA-SHA2-192s-SHA512');
  });

  it('with a pre-hash have no size', () => {
    expect(new MLDSAVariant('HASH-ML-DSA-65-SHA512').getKeySize()).toBe(0);
    expect(new MLDSAVariant('HASH-ML-DSA-65-SHA512').getT1ByteLength()).toBe(0);
  });

  it('of another family are refused', () => {
    // 17 and 20 are both valid numbers, but each belongs to the other family.
    expect(() => MLDSAVariant.getByOID(`${NIST}.20`)).toThrow(`Unknown MLDSA variant OID '${NIST}.20'`);
    expect(() => SLHDSAVariant.getByOID(`${NIST}.17`)).toThrow(`Unknown SLHDSA variant OID '${NIST}.17'`);
    // Dropping "id-" isn't enough here: the known spelling has no "with", as in
    // HASH-ML-DSA-65-SHA512.
    expect(() => new MLDSAVariant('id-hash-ml-dsa-44-with-sha512')).toThrow('Unknown MLDSA variant name');
  });
});

describe('a public key', () => {
  it('of ML-DSA is split into rho and t1', () => {
    // Different fill bytes show where the cut falls: 32 + 1280 = 1312 bytes, the size of
    // ML-DSA-44.
    const keyBytes = Uint8Array.from([...filled(32, 1), ...filled(1280, 2)]);
    const key = createPublicKey({ algorithm: `${NIST}.17`, keyBytes }) as MLDSAPublicKey;
    expect(key.getKeySize()).toBe(1312);
    expect([key.rho, key.t1].map((part) => Buffer.from(part).toString('hex'))).toEqual([
      '01'.repeat(32),
      '02'.repeat(1280),
    ]);
    // 04 is the OCTET STRING tag, 82 announces two length bytes, and 0x0520 is 1312.
    expect(key.octedValue()).toBe(`04820520${key.value()}`);
  });

  it('of ML-DSA has the length of its parameter set', () => {
    expect(() => new MLDSAPublicKey({ algorithm: `${NIST}.18`, keyBytes: filled(1951) })).toThrow(
      'Invalid public key length. Expected 1952 bytes for ML-DSA-65, but got 1951',
    );
  });

  it('of SLH-DSA is kept as it is', () => {
    const key = createPublicKey({ algorithm: `${NIST}.31`, keyBytes: filled(64) });
    expect(key?.getKeySize()).toBe(64);
  });

  it('of a family without key records gives none', () => {
    // An unknown family is no error here, unlike an unknown OID given to a variant class.
    expect(createPublicKey({ algorithm: '1.2.840.10040.4.1', keyBytes: filled(1) })).toBeUndefined();
  });
});

describe('an ML-DSA private key in PKCS#8', () => {
  const seed = filled(32, 3);
  const value = filled(2560, 4);

  // The last row has a seed one byte short. It is dropped, so the start equals that of the row
  // without a seed.
  it.each([
    { form: 'seed', seed, value: undefined, start: '3034020100300b060960864801650304031104228020' },
    { form: 'both', seed, value, start: '30820a3e020100300b060960864801650304031104820a2a30820a260420' },
    {
      form: 'expanded key',
      seed: undefined,
      value,
      start: '30820a18020100300b060960864801650304031104820a0404820a00',
    },
    {
      form: 'expanded key',
      seed: filled(31),
      value,
      start: '30820a18020100300b060960864801650304031104820a0404820a00',
    },
  ])('in the form "$form" reads back what was written', ({ seed, value, start }) => {
    const text = MLDSAPrivateKey.buildPKCS8(value, `${NIST}.17`, seed);
    // The start covers the headers, which differ between the three forms.
    expect(hex(text).startsWith(start)).toBe(true);
    const key = MLDSAPrivateKey.fromPrivateKeyInfo(decode(text));
    expect(key.variant.name).toBe('ML-DSA-44');
    expect(key.getSeed()).toEqual(seed?.length === 32 ? seed : undefined);
    // Without an expanded key the value is an empty array, while a missing seed is undefined.
    expect(key.getPrivateKeyValue()).toEqual(value ?? new Uint8Array());
  });

  // In the first row 0x21 is the length 33, so the block itself is well formed and only the seed
  // check can refuse it.
  it.each([
    { name: 'a seed of 33 bytes', inner: `8021${'00'.repeat(33)}`, error: /expected 32, got 33/ },
    { name: 'a sequence of one element', inner: '30020400', error: /Unsupported ML-DSA private key/ },
    { name: 'a number', inner: '020101', error: /Unsupported ML-DSA private key/ },
    { name: 'bytes cut off', inner: '0420aa', error: /Failed to parse ML-DSA private key inner ASN.1/ },
  ])('refuses $name', ({ inner, error }) => {
    const key = new MLDSAPrivateKey(new MLDSAVariant('ML-DSA-44'));
    expect(() => key.parsePrivateKeyData(Buffer.from(inner, 'hex'))).toThrow(error);
  });

  it('cannot be written from nothing', () => {
    expect(() => MLDSAPrivateKey.buildPKCS8(undefined, `${NIST}.17`, filled(31))).toThrow(
      'neither seed nor value',
    );
  });
});

describe('an SLH-DSA private key in PKCS#8', () => {
  it('is written wrapped and read back', () => {
    const text = SLHDSAPrivateKey.buildPKCS8(filled(64), `${NIST}.20`);
    // The key is wrapped twice: 0x40 is its 64 bytes, and 0x42 adds the two header bytes of the
    // inner OCTET STRING.
    expect(hex(text)).toBe(`3054020100300b060960864801650304031404420440${'07'.repeat(64)}`);
    expect(SLHDSAPrivateKey.fromPrivateKeyInfo(decode(text)).getPrivateKeyValue()).toEqual(filled(64));
  });

  it('is read bare too, even when it begins like an OCTET STRING', () => {
    const key = new SLHDSAPrivateKey(new SLHDSAVariant('SLH-DSA-SHA2-128f'));
    // 0x3e is 62, so the first key looks like a complete OCTET STRING of 2 + 62 = 64 bytes. It
    // must still come back whole, so the header alone can't decide whether a key is wrapped.
    for (const start of [[0x04, 0x3e], [0x04, 0x02], [0xff]]) {
      const bare = Uint8Array.from([...start, ...filled(64 - start.length)]);
      expect(key.parsePrivateKeyData(bare)).toEqual(bare);
    }
  });
});
