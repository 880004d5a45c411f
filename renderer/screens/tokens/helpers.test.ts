/*
 * Checks the limits on PIN length, the choice of signature algorithms and the test for
 * post-quantum support in the operating system. The tokens are copies of one example whose id and
 * key store are replaced, because the choice of algorithms depends on the kind of key store. The
 * platform is faked through the global navigator and restored after each test of the algorithms.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { KeyTypeStr } from '../../../common/enums';
import { exampleTokens } from '../../../testbed/example-state';
import { TokenDto } from '../../foundation/records/token-dto';
import { getSupportedAlgos, isPQCSupportedByOS, isValidPIN } from './helpers';

const tokenOf = (id: string) => {
  // The key store is the part before the first hyphen: "ETOKEN-0" gives "ETOKEN".
  const [keyStoreId = ''] = id.split('-');
  return new TokenDto({ ...exampleTokens[0]!, id, keyStoreId });
};

it.each([
  { pin: '', error: 'input.required' },
  { pin: '123', error: 'input.too-short 4' },
  { pin: '1234', error: '' },
  { pin: '12345678', error: '' },
  { pin: '123456789', error: 'input.too-long 8' },
])('a PIN of $pin.length characters: "$error"', ({ pin, error }) => {
  // Both limits are inclusive, so 4 and 8 characters pass while 3 and 9 don't.
  const token = tokenOf('HVSWKS-0');
  token.tokenInfo = { ...token.tokenInfo, minPinLen: 4, maxPinLen: 8 };
  // Joins the key and its values, so that "input.too-short 4" also proves which limit was handed
  // to the translation.
  const t = (key: string, values: object = {}) => [key, ...Object.values(values)].join(' ');
  expect(isValidPIN(token, pin, t as never)).toEqual({ valid: error === '', error });
});

describe('signature algorithms', () => {
  const namesFor = (id: string, keyType: KeyTypeStr, calledFrom: 'genSign' | 'GenCsrModal' = 'genSign') =>
    getSupportedAlgos(tokenOf(id), keyType, calledFrom).map(({ value }) => value);
  // A platform other than Windows, so the rule about RSA-PSS with SHA-3 plays no part unless a
  // test sets its own.
  beforeEach(() => void vi.stubGlobal('navigator', { platform: 'MacIntel' }));
  afterEach(() => void vi.unstubAllGlobals());

  it('of an eToken leave SHA-1 out', () => {
    expect(namesFor('HVSWKS-0', KeyTypeStr.ECDSA)).toContain('ecdsaWithSha1');
    expect(namesFor('ETOKEN-0', KeyTypeStr.ECDSA)).toEqual([
      'ecdsaWithSha256',
      'ecdsaWithSha384',
      'ecdsaWithSha512',
      'ecdsaWithSha3_256',
      'ecdsaWithSha3_384',
      'ecdsaWithSha3_512',
    ]);
  });

  // The combination is left out only when both conditions hold: the platform is Windows, and the
  // key store is that of the system or the TPM.
  it.each([
    { id: 'WINOS-0', platform: 'Win32', hasPssWithSha3: false },
    { id: 'TPM-0', platform: 'Win32', hasPssWithSha3: false },
    { id: 'HVSWKS-0', platform: 'Win32', hasPssWithSha3: true },
    { id: 'MACOS-0', platform: 'MacIntel', hasPssWithSha3: true },
  ])('of $id on $platform have RSA-PSS with SHA-3: $hasPssWithSha3', ({ id, platform, hasPssWithSha3 }) => {
    vi.stubGlobal('navigator', { platform });
    const names = namesFor(id, KeyTypeStr.RSA);
    expect(names.includes('sha3_256WithRSASSAPSS')).toBe(hasPssWithSha3);
    // RSA-PSS with SHA-2 and the older RSA padding with SHA-3 must remain, so the rule may not
    // remove more than the one pairing.
    expect(names).toEqual(expect.arrayContaining(['sha256WithRSASSAPSS', 'sha3_256WithRsaEncryption']));
  });

  it('for a post-quantum key are the pre-hash forms too, but not in a request', () => {
    expect(namesFor('HVSWKS-0', KeyTypeStr.ML_DSA)).toEqual(
      expect.arrayContaining(['ML-DSA', 'HASH-ML-DSA-SHA3-256', 'HASH-ML-DSA-SHAKE128']),
    );
    expect(namesFor('HVSWKS-0', KeyTypeStr.ML_DSA, 'GenCsrModal')).toEqual(['ML-DSA']);
    // A token without the mechanism.
    const token = tokenOf('ETOKEN-0');
    // For a request the key type itself is the answer and the token isn't asked, so even an empty
    // list of mechanisms leaves one algorithm.
    token.mechanism = [];
    expect(getSupportedAlgos(token, KeyTypeStr.SLH_DSA, 'GenCsrModal')).toEqual([
      { id: 'GenCsrModal-signAlgo-id-SLH-DSA', label: 'SLH-DSA', value: 'SLH-DSA' },
    ]);
  });
});

// Only the third number of the version counts: 26099 is one too low, whatever follows it. Where
// that number is missing, as in "10.0", Windows is taken to be recent enough. For macOS the answer
// is no regardless of the build, and an unknown system gets the benefit of the doubt.
it.each([
  { os: 'Microsoft Windows 11 Pro', build: '10.0.26099.9999', isSupported: false },
  { os: 'Microsoft Windows 11 Pro', build: '10.0.26100.1742', isSupported: true },
  { os: 'Microsoft Windows 11 Pro', build: '10.0', isSupported: true },
  { os: 'Microsoft Windows 11 Pro', build: undefined, isSupported: true },
  { os: 'macOS 26.1', build: '25B78', isSupported: false },
  { os: undefined, build: undefined, isSupported: true },
])('$os $build uses post-quantum certificates: $isSupported', ({ os, build, isSupported }) => {
  expect(isPQCSupportedByOS(os, build)).toBe(isSupported);
});
