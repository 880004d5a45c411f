/*
 * Fixes the values that go to the native library: mechanism numbers, the exact fields of each
 * parameter record, and the accepted base64 alphabet. The last test runs a collection of
 * mechanisms against a stub library, so no token is needed.
 */
import { expect, it } from 'vitest';
import { CKH, EcKdf, MechanismEnum, RsaMgf } from '../../platform/cryptoki/constants';
import { toHandle } from '../../platform/cryptoki/handle';
import type { Cryptoki } from '../../platform/cryptoki/types';
import { Mechanism, MechanismCollection } from './mechanism';
import {
  AesGcm240Params,
  AesGcmParams,
  BASE64_RE,
  EcdhParams,
  HashSignAdditionalContextParams,
  MechParams,
  RsaOaepParams,
  RsaPssParams,
  SignAdditionalContextParams,
} from './params';

const iv = Buffer.alloc(12);

// A mechanism may come as a name in either case, as a number, or as an object with parameters.
// Null parameters become undefined, raw bytes pass as they are, and a parameter object is turned
// into its record.
it.each([
  { algorithm: 'ecdsa_sha256', record: { mechanism: 0x1044, parameter: undefined } },
  { algorithm: MechanismEnum.SHA_1, record: { mechanism: 0x220, parameter: undefined } },
  { algorithm: { name: 0x220, params: null }, record: { mechanism: 0x220, parameter: undefined } },
  { algorithm: { name: 'AES_CBC_PAD', params: iv }, record: { mechanism: 0x1085, parameter: iv } },
  {
    algorithm: { name: 'ML_DSA', params: new SignAdditionalContextParams() },
    record: {
      mechanism: 0x1d,
      parameter: { type: 29, hedgeVariant: CKH.HEDGE_REQUIRED, pContext: undefined },
    },
  },
])('builds the record of $algorithm', ({ algorithm, record }) => {
  expect(Mechanism.create(algorithm)).toEqual(record);
});

// 544 is 0x220 in decimal, the number of SHA_1. A numeric enum has its numbers as keys and
// inherits "constructor", so a bare property lookup would find both.
it.each(['Foo_Bar', '544', 'constructor'])('refuses the mechanism name %s', (name) => {
  expect(() => Mechanism.create({ name })).toThrow(new TypeError(`Unknown mechanism name '${name}'`));
});

// The 12 bytes of the IV give ivBits 12 * 8 = 96. Cases with few arguments show the defaults, such
// as a tag of 128 bits or a salt of 20 bytes.
it.each([
  {
    params: new AesGcmParams(iv),
    record: { iv, ivBits: 96, aad: new Uint8Array(), tagBits: 128, type: MechParams.AesGCM },
  },
  {
    params: new AesGcm240Params(iv, iv, 96),
    record: { iv, ivBits: 96, aad: iv, tagBits: 96, type: MechParams.AesGCMv240 },
  },
  {
    params: new RsaOaepParams(),
    record: { hashAlg: 0x220, mgf: RsaMgf.MGF1_SHA1, source: 1, sourceData: undefined, type: 4 },
  },
  { params: new RsaPssParams(), record: { hashAlg: 0x220, mgf: 1, saltLen: 20, type: 5 } },
  {
    params: new HashSignAdditionalContextParams(MechanismEnum.SHA256, CKH.HEDGE_PREFERRED, iv),
    record: { type: 30, hedgeVariant: 0, pContext: iv, hash: 0x250 },
  },
])('gives the record of $params.constructor.name', ({ params, record }) => {
  // Comparing entries also checks the order of the fields and the presence of undefined ones,
  // which toEqual on the objects would ignore.
  expect(Object.entries(params.toCKI())).toEqual(Object.entries(record));
});

it('leaves out what an ECDH parameter lacks', () => {
  // The keys are compared because toEqual treats a field set to undefined like one that is absent.
  expect(Object.keys(new EcdhParams(EcKdf.NULL).toCKI()).sort()).toEqual(['kdf', 'type']);
  expect(new EcdhParams(EcKdf.NULL, undefined, iv).toCKI()).toMatchObject({
    type: 6,
    kdf: 1,
    publicData: iv,
  });
});

// The URL alphabet and a trailing line break are refused. The parser of signing options relies on
// this for its context.
it.each([
  ['ab+/', true],
  ['YQ==', true],
  ['ab-_', false],
  ['YQ==\n', false],
])('takes %j as base64: %s', (text, expected) => {
  expect(BASE64_RE.test(text)).toBe(expected);
});

it('lists mechanisms sorted by number, and skips over one that cannot be read', () => {
  const lib = {
    libPath: 'some.so',
    C_GetMechanismInfo: (_slot, type) => {
      if (type === 0x9999) throw new Error('unreadable');
      return { minKeySize: 1, maxKeySize: 2, flags: 3 };
    },
  } as Partial<Cryptoki> as Cryptoki;
  const slot = toHandle(0);

  // The numbers are out of order on purpose of the sorting check, and 0x1234 has no name: the JSON
  // shows its number, the item itself says "unknown".
  const mechanisms = new MechanismCollection([0x1041, 0x0, 0x1040, 0x220, 0x1234], slot, lib);
  expect(MechanismCollection.toJSON(mechanisms.toArray())).toEqual(
    [
      { name: 'RSA_PKCS_KEY_PAIR_GEN', type: 0x0 },
      { name: 'SHA_1', type: 0x220 },
      { name: 'EC_KEY_PAIR_GEN', type: 0x1040 },
      { name: 'ECDSA', type: 0x1041 },
      { name: '0x1234', type: 0x1234 },
    ]
      .map((entry) => ({ ...entry, minKeySize: 1, maxKeySize: 2, flags: 3 }))
      .sort((a, b) => a.type - b.type),
  );
  expect(mechanisms.items(4).name).toBe('unknown');
  expect(mechanisms.indexOf(mechanisms.items(2))).toBe(2);
  // The search starts at index 3, past the item at index 2.
  expect(mechanisms.indexOf(mechanisms.items(2), 3)).toBe(-1);
  // Same number and slot as the item at index 2, but another library path, so it doesn't count as
  // the same mechanism.
  const elsewhere = new MechanismCollection([0x1040], slot, { ...lib, libPath: 'other.so' });
  expect(mechanisms.indexOf(elsewhere.items(0))).toBe(-1);

  // Indexes follow the order given here, so the unreadable 0x9999 stays at 0. tryGetItem answers
  // undefined for it as for an index past the end, while toArray lets the error through.
  const withUnreadable = new MechanismCollection([0x9999, 0x1], slot, lib);
  expect(withUnreadable.tryGetItem(0)).toBeUndefined();
  expect(withUnreadable.tryGetItem(1)?.name).toBe('RSA_PKCS');
  expect(withUnreadable.tryGetItem(2)).toBeUndefined();
  expect(() => withUnreadable.toArray()).toThrow('unreadable');
});
