import { expect, it } from 'vitest';
import { KeyTypeStr } from '../../../../common/enums';
import { exampleTokens } from '../../../../testbed/harness/example-state';
import { TokenDto } from '../../../foundation/records/token-dto';
import { keySizesOf, keyTypesOf } from './key-choices';

const { RSA, ECDSA, ML_DSA, SLH_DSA } = KeyTypeStr;
const tokenWith = (...mechanisms: [name: string, minKeySize: number, maxKeySize: number][]) =>
  new TokenDto({
    ...exampleTokens[0]!,
    mechanism: mechanisms.map(([name, minKeySize, maxKeySize]) => ({
      name: `${name}_KEY_PAIR_GEN`,
      minKeySize,
      maxKeySize,
      type: 0,
      flags: 0,
    })),
  });

it('offers the kinds of key that the token can generate, always in one order', () => {
  const token = tokenWith(['SLH_DSA', 32, 64], ['EC', 256, 521], ['RSA_PKCS', 1024, 4096]);
  expect(keyTypesOf(token).map(({ value }) => value)).toEqual([RSA, ECDSA, SLH_DSA]);
  expect(keyTypesOf(tokenWith())).toEqual([]);
});

it.each([
  { type: RSA, mechanism: 'RSA_PKCS', limits: [3000, 3072], labels: '2048 3072' },
  { type: ECDSA, mechanism: 'EC', limits: [256, 384], labels: 'P-256 P-384' },
  { type: ML_DSA, mechanism: 'ML_DSA', limits: [1312, 2592], labels: 'ML-DSA-44 ML-DSA-65 ML-DSA-87' },
  { type: ML_DSA, mechanism: 'ML_DSA', limits: [1952, 1952], labels: 'ML-DSA-65' },
  {
    type: SLH_DSA,
    mechanism: 'SLH_DSA',
    limits: [32, 48],
    labels:
      'SLH-DSA-SHA2-128s SLH-DSA-SHA2-128f SLH-DSA-SHA2-192s SLH-DSA-SHA2-192f ' +
      'SLH-DSA-SHAKE-128s SLH-DSA-SHAKE-128f SLH-DSA-SHAKE-192s SLH-DSA-SHAKE-192f',
  },
] as const)('offers $labels for $type between $limits', ({ type, mechanism, limits, labels }) => {
  const sizes = keySizesOf(tokenWith([mechanism, ...limits]), type);
  expect(sizes.map(({ label }) => label).join(' ')).toBe(labels);
});
