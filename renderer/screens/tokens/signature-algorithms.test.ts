/*
 * Checks which signature algorithms are offered for a key, depending on the kind of token, the
 * platform and the place that asks. Tokens are made from an example by their id alone, and the
 * platform is faked through the global navigator.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { KeyTypeStr } from '../../../common/enums';
import { exampleTokens } from '../../../testbed/harness/example-state';
import { TokenDto } from '../../foundation/records/token-dto';
import { getSupportedAlgos } from './signature-algorithms';

const tokenOf = (id: string) => {
  // The part before the hyphen names the key store: "ETOKEN-0" gives "ETOKEN".
  const [keyStoreId = ''] = id.split('-');
  return new TokenDto({ ...exampleTokens[0]!, id, keyStoreId });
};

describe('signature algorithms', () => {
  const namesFor = (id: string, keyType: KeyTypeStr, calledFrom: 'genSign' | 'GenCsrModal' = 'genSign') =>
    getSupportedAlgos(tokenOf(id), keyType, calledFrom).map(({ value }) => value);
  // void keeps the hook from returning what stubGlobal gives, as Vitest would run a returned
  // function as a clean-up. The Mac is the default, so a test for Windows has to stub the platform
  // again.
  beforeEach(() => void vi.stubGlobal('navigator', { platform: 'MacIntel' }));
  afterEach(() => void vi.unstubAllGlobals());

  it('of an eToken leave SHA-1 out', () => {
    // The other key store still offers SHA-1, which shows that the eToken's shorter list below
    // comes from the filter.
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

  it.each([
    { id: 'WINOS-0', platform: 'Win32', hasPssWithSha3: false },
    { id: 'TPM-0', platform: 'Win32', hasPssWithSha3: false },
    { id: 'HVSWKS-0', platform: 'Win32', hasPssWithSha3: true },
    { id: 'MACOS-0', platform: 'MacIntel', hasPssWithSha3: true },
  ])('of $id on $platform have RSA-PSS with SHA-3: $hasPssWithSha3', ({ id, platform, hasPssWithSha3 }) => {
    vi.stubGlobal('navigator', { platform });
    const names = namesFor(id, KeyTypeStr.RSA);
    expect(names.includes('sha3_256WithRSASSAPSS')).toBe(hasPssWithSha3);
    // Plain RSA with SHA-3 and RSA-PSS with SHA-2 stay on offer in each case; the limit concerns
    // their combination alone.
    expect(names).toEqual(expect.arrayContaining(['sha256WithRSASSAPSS', 'sha3_256WithRsaEncryption']));
  });

  it('for a post-quantum key are the pre-hash forms too, but not in a request', () => {
    expect(namesFor('HVSWKS-0', KeyTypeStr.ML_DSA)).toEqual(
      expect.arrayContaining(['ML-DSA', 'HASH-ML-DSA-SHA3-256', 'HASH-ML-DSA-SHAKE128']),
    );
    // A request gets the key type itself as its one algorithm.
    expect(namesFor('HVSWKS-0', KeyTypeStr.ML_DSA, 'GenCsrModal')).toEqual(['ML-DSA']);
    // A token without the mechanism.
    const token = tokenOf('ETOKEN-0');
    // With no mechanisms the token could name no algorithm, so the result must come from the key
    // type, without asking the token.
    token.mechanism = [];
    expect(getSupportedAlgos(token, KeyTypeStr.SLH_DSA, 'GenCsrModal')).toEqual([
      { id: 'GenCsrModal-signAlgo-id-SLH-DSA', label: 'SLH-DSA', value: 'SLH-DSA' },
    ]);
  });
});
