/*
 * Pins what the builders of RSA, RSA-PSS, ECDSA, ML-DSA and SLH-DSA return for signing and for key
 * generation. The signing tests go from algorithm name, format and options to a mechanism name
 * with its parameters, and some pass that name on to Mechanism.create to prove that it has a
 * number. Options of the two post-quantum families are tested first through their parser and then
 * through the builders that call it. The template tests check the order of attributes as well as
 * their values.
 */
import { describe, expect, it } from 'vitest';
import { CKH, MechanismEnum, RsaMgf } from '../../../platform/cryptoki/constants';
import { Mechanism } from '../mechanism';
import { HashSignAdditionalContextParams, RsaPssParams, SignAdditionalContextParams } from '../params';
import { toDer, toHex } from './der';
import { ECDSA } from './ecdsa';
import { MLDSA } from './ml-dsa';
import { parsePqcSignOptions } from './pqc-sign-options';
import { RSA } from './rsa';
import { RSAPSS } from './rsa-pss';
import { SIGNING_DIGESTS } from './signing-digests';
import { SLHDSA } from './slh-dsa';

/**
 * The text stands for `length` bytes of value 1. 255 bytes make 340 characters, so the limit
 * tested below counts decoded bytes, not characters.
 */
const base64 = (length: number) => Buffer.alloc(length, 1).toString('base64');

it.each([
  {
    builder: RSA,
    format: 'rsassa-pkcs1-v1_5',
    algorithm: 'sha256WithRSAEncryption',
    name: 'SHA256_RSA_PKCS',
    raw: 'RSA_PKCS',
  },
  {
    builder: RSAPSS,
    format: 'RSASSA-PSS',
    algorithm: 'sha384WithRSASSAPSS',
    name: 'SHA384_RSA_PKCS_PSS',
    raw: 'RSA_PKCS_PSS',
  },
  { builder: ECDSA, format: 'ecdsa', algorithm: 'ecdsaWithSha3_256', name: 'ECDSA_SHA3_256', raw: 'ECDSA' },
])('$algorithm signs with $name, and with $raw when the caller has hashed', (row) => {
  const { builder, format, algorithm, name, raw } = row;
  const mechanism = (options?: unknown) => builder.generateParam(algorithm, format, options)?.name;
  expect(mechanism()).toBe(name);
  expect(mechanism({ skiphash: true })).toBe(raw);
  // Only a real boolean skips the hash; the text "true" leaves it on.
  expect(mechanism({ skiphash: 'true' })).toBe(name);
  // An empty text counts as no options.
  expect(mechanism('')).toBe(name);
  expect(builder.generateParam(algorithm, 'other')).toBeUndefined();
  // The digest must be a known one even when the caller has hashed and the raw mechanism wouldn't
  // name it.
  const sha224 = algorithm.replace(/sha(256|384|3_256)/i, 'sha224');
  expect(builder.generateParam(sha224, format, { skiphash: true })).toBeUndefined();
});

// The builders put these names together from text, so the compiler can't notice a digest without a
// matching constant. This loop does when a digest is added to the list.
it('every mechanism name of RSA and EC exists', () => {
  for (const digest of SIGNING_DIGESTS) {
    for (const name of [`${digest}_RSA_PKCS`, `${digest}_RSA_PKCS_PSS`, `ECDSA_${digest}`]) {
      expect(Mechanism.create(name).mechanism).toBeGreaterThan(0);
    }
  }
});

describe('RSA-PSS', () => {
  it('salts with the length of the digest, but with 20 bytes for SHA3-224', () => {
    const salt = (algorithm: string) => RSAPSS.generateParam(algorithm, 'RSASSA-PSS')?.params.saltLength;
    expect([salt('sha512WithRSASSAPSS'), salt('sha3_224WithRSASSAPSS')]).toEqual([64, 20]);
  });

  // SHA-1 and a salt of 20 bytes are default values of these parameters, so the second row shows
  // that defaults are written out too.
  it.each([
    {
      hash: MechanismEnum.SHA256,
      salt: 32,
      der: '304106092a864886f70d01010a3034a00f300d06096086480165030402010500a11c301a06092a864886f70d010108300d06096086480165030402010500a203020120',
    },
    {
      hash: MechanismEnum.SHA1,
      salt: 20,
      der: '303906092a864886f70d01010a302ca00b300906052b0e03021a0500a118301606092a864886f70d010108300906052b0e03021a0500a203020114',
    },
  ])('writes out all parameters with a salt of $salt bytes', ({ hash, salt, der }) => {
    const params = new RsaPssParams(hash, RsaMgf.MGF1_SHA256, salt);
    expect(toHex(toDer(RSAPSS.toASN1(params)))).toBe(der);
  });

  it('has no identifier for a hash it does not know', () => {
    const params = new RsaPssParams(MechanismEnum.MD5, RsaMgf.MGF1_SHA1, 16);
    // The message gives the mechanism number in decimal: 528 is MechanismEnum.MD5.
    expect(() => RSAPSS.toASN1(params)).toThrow('Unknown hashAlgo=528');
  });
});

it('names an RSA signature by its OID alone', () => {
  // The name is spelled with "Rsa" here and with "RSA" in the signing test above; both must be
  // understood.
  expect(toHex(toDer(RSA.toASN1('sha256WithRsaEncryption')))).toBe('300b06092a864886f70d01010b');
});

describe('signing options', () => {
  it('default to required hedging and no context', () => {
    // An empty text, a missing field and a null hedgeVariant all mean the default. A null
    // contextb64 doesn't: it is refused below.
    for (const options of [undefined, '', {}, { hedgeVariant: null, contextb64: '' }]) {
      expect(parsePqcSignOptions(options)).toEqual({ hedgeVariant: CKH.HEDGE_REQUIRED });
    }
  });

  it('take a context of 255 bytes', () => {
    expect(parsePqcSignOptions({ contextb64: base64(255) }).context).toHaveLength(255);
  });

  // Padding is required, the base64url alphabet is refused, and values aren't converted, so the
  // text "1" is no hedge variant. The row with two bad fields shows that hedgeVariant is checked
  // before the context.
  it.each([
    { options: { contextb64: base64(256) }, error: 'Context string too long: 256 > 255 bytes' },
    { options: { contextb64: 'QUI' }, error: 'Invalid contextb64: not a base64 string' },
    { options: { contextb64: 'Q===' }, error: 'Invalid contextb64: not a base64 string' },
    { options: { contextb64: 'QU_-' }, error: 'Invalid contextb64: not a base64 string' },
    { options: { contextb64: null }, error: 'Invalid contextb64: not a base64 string' },
    { options: { hedgeVariant: '1' }, error: 'Invalid hedgeVariant=1' },
    { options: { hedgeVariant: 3, contextb64: 'Q' }, error: 'Invalid hedgeVariant=3' },
    { options: { hashAlgo: 5 }, error: 'Invalid hashAlgo=5' },
  ])('refuse $options', ({ options, error }) => {
    expect(() => parsePqcSignOptions(options)).toThrow(error);
    // The format doesn't matter to the pre-hash builders.
    expect(() => MLDSA.generateHashParam('', 'ML-DSA', options)).toThrow(error);
    // The empty algorithm name doesn't hide the bad option: options are parsed first, so the
    // caller gets an error and not just undefined.
    expect(() => SLHDSA.generateHashParam('', 'SLH-DSA', options)).toThrow(error);
  });
});

describe.each([
  { builder: MLDSA, family: 'ML-DSA' },
  { builder: SLHDSA, family: 'SLH-DSA' },
])('$family', ({ builder, family }) => {
  // With a text as its pattern, replace changes only the first hyphen, which is enough as each
  // family name has one.
  const member = family.replace('-', '_');
  // "AQI=" holds the bytes 1 and 2. The same options serve both forms, though only the generic
  // pre-hash reads hashAlgo.
  const options = { hedgeVariant: CKH.DETERMINISTIC_REQUIRED, contextb64: 'AQI=', hashAlgo: 'SHA3-256' };

  it('signs in its pure form whatever the algorithm is called', () => {
    const mechanism = builder.generateParam('anything', family.toLowerCase(), options)!;
    expect(mechanism).toEqual({
      name: member,
      params: new SignAdditionalContextParams(CKH.DETERMINISTIC_REQUIRED, Uint8Array.of(1, 2)),
    });
    // The cast only satisfies the compiler; in the second run the member is SLH_DSA.
    expect(Mechanism.create(mechanism).mechanism).toBe(MechanismEnum[member as 'ML_DSA']);
    // The pure builder leaves the pre-hash format alone, so the two forms can't be mixed up.
    expect(builder.generateParam('anything', `HASH-${family}`, options)).toBeUndefined();
  });

  it('takes the pre-hash from the name or, for the generic name, from the options', () => {
    const hash = (algorithm: string) => builder.generateHashParam(algorithm, `hash-${family}`, options);
    const context = Uint8Array.of(1, 2);
    // The hash in the name wins over the SHA3-256 of the options. It is part of the mechanism
    // name, so the parameters don't repeat it.
    expect(hash(`HASH-${family}-sha3-512`)).toEqual({
      name: `HASH_${member}_SHA3_512`,
      params: new SignAdditionalContextParams(CKH.DETERMINISTIC_REQUIRED, context),
    });
    // The generic mechanism says nothing about the hash, so here the parameters must carry it.
    expect(hash(`HASH-${family}`)).toEqual({
      name: `HASH_${member}`,
      params: new HashSignAdditionalContextParams(
        MechanismEnum.SHA3_256,
        CKH.DETERMINISTIC_REQUIRED,
        context,
      ),
    });
    // A hash that isn't supported gives no mechanism, whether it comes from the name or from the
    // options.
    expect(hash(`HASH-${family}-SHA1`)).toBeUndefined();
    expect(
      builder.generateHashParam(`HASH-${family}`, `HASH-${family}`, { hashAlgo: 'SHA1' }),
    ).toBeUndefined();
  });
});

it('the generic pre-hash without a hash is an error for ML-DSA and no mechanism for SLH-DSA', () => {
  expect(() => MLDSA.generateHashParam('HASH-ML-DSA', 'HASH-ML-DSA')).toThrow(
    'HASH-ML-DSA requires hashAlgo',
  );
  expect(SLHDSA.generateHashParam('HASH-SLH-DSA', 'HASH-SLH-DSA')).toBeUndefined();
});

// Each row holds a function rather than a finished pair, because the test below needs a second
// pair from the same arguments.
describe('templates for a new key pair', () => {
  it.each([
    {
      family: 'RSA',
      pair: () => RSA.getTemplateForKeyGen('beef', '2048'),
      pub: 'keyType label id token encrypt verify modulusBits publicExponent',
      prv: 'keyType label id token private sensitive decrypt sign',
      holds: { modulusBits: 2048, publicExponent: Uint8Array.of(1, 0, 1) },
    },
    {
      family: 'ECDSA',
      pair: () => ECDSA.getTemplateForKeyGen('beef', '384'),
      pub: 'keyType paramsEC label id token verify encrypt wrap derive',
      prv: 'keyType label id token private sensitive sign decrypt unwrap derive',
      holds: { paramsEC: Uint8Array.of(0x06, 0x05, 0x2b, 0x81, 0x04, 0x00, 0x22) },
    },
    {
      family: 'ML-DSA',
      pair: () => MLDSA.getTemplateForKeyGen('beef', 'ML-DSA-87'),
      pub: 'keyType label id parameterSet token verify',
      prv: 'keyType label id token private sensitive sign',
      holds: { parameterSet: 3 },
    },
    {
      family: 'SLH-DSA',
      pair: () => SLHDSA.getTemplateForKeyGen('beef', 'SLH-DSA-SHAKE-256f'),
      pub: 'keyType label id token verify parameterSet',
      prv: 'keyType label id token private sensitive sign',
      holds: { parameterSet: 12 },
    },
  ])('of $family share one id and one UUID', ({ family, pair, pub, prv, holds }) => {
    const { pubTemplate, prvTemplate } = pair();
    // Joining the keys checks their order too, which toMatchObject would pass over.
    expect(Object.keys(pubTemplate).join(' ')).toBe(pub);
    expect(Object.keys(prvTemplate).join(' ')).toBe(prv);
    expect(pubTemplate).toMatchObject({ ...holds, id: Uint8Array.of(0xbe, 0xef) });
    // If the label lacked the expected prefix, nothing would be removed and the anchored pattern
    // in the next line would fail.
    const uuid = pubTemplate.label.replace(`${family}-PUBLIC-`, '');
    // The 7 is the version digit of a UUID v7.
    expect(uuid).toMatch(/^[0-9a-f]{8}-[0-9a-f]{4}-7[0-9a-f]{3}-/);
    expect(prvTemplate.label).toBe(`${family}-PRIVATE-${uuid}`);
    // The key id is "beef" both times, so only a fresh UUID tells the labels apart.
    expect(pair().pubTemplate.label).not.toBe(pubTemplate.label);
  });

  it('of EC keys take the size only as a text', () => {
    // The cast gets a number past the compiler. The curves are stored under texts and a Map
    // doesn't convert, so 256 finds nothing although "256" would.
    expect(() => ECDSA.getTemplateForKeyGen('beef', 256 as never)).toThrow(
      'Unsupported KeySize for ECDSA=256',
    );
  });
});
