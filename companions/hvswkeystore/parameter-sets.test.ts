/*
 * Holds the key store's parameter sets against three other sources: the constants, the published
 * lengths and the main program's own variants. The object identifier's last number, the arc, links
 * them, as it leads to the name under which lengths and constants are found.
 */
import { expect, it } from 'vitest';
import { PQCAlgorithms } from '../../common/pqc-algorithms';
import { ML_DSA_VARIANTS, SLH_DSA_VARIANTS } from '../../main/pkcs11/keys/pqc-variants';
import { CKP } from '../../platform/cryptoki/constants';
import { parameterSets } from './post-quantum';

/** Bytes of public key and signature in FIPS 204 and 205. SHA2 and SHAKE have the same ones. */
const LENGTHS: Record<string, [publicKey: number, signature: number]> = {
  'ml-dsa-44': [1312, 2420],
  'ml-dsa-65': [1952, 3309],
  'ml-dsa-87': [2592, 4627],
  '128s': [32, 7856],
  '128f': [32, 17088],
  '192s': [48, 16224],
  '192f': [48, 35664],
  '256s': [64, 29792],
  '256f': [64, 49856],
};

/** Such as "slh-dsa-sha2-128s". */
const nameOf = (arc: number) =>
  PQCAlgorithms.oidNameMap.get(`2.16.840.1.101.3.4.3.${arc}`)?.replace('id-', '');

it('each parameter set has its own identifier, number and signer', () => {
  expect(parameterSets).toHaveLength(Object.keys(CKP).length);
  for (const { number, arc, signer } of parameterSets) {
    const name = nameOf(arc)!;
    const { publicKey, signature } = signer.lengths;
    // The name stands on both sides so that a failure shows which set is wrong. ML-DSA names are
    // found whole; "slh-dsa-sha2-128s" falls back to its last four characters, "128s".
    expect([name, publicKey, signature]).toEqual([name, ...(LENGTHS[name] ?? LENGTHS[name.slice(-4)]!)]);
    // Turns "ml-dsa-44" into the constant's name ML_DSA_44.
    expect([name, CKP[name.replaceAll('-', '_').toUpperCase() as keyof typeof CKP]]).toEqual([name, number]);
  }
});

it('the program knows the same parameter sets, and those with a pre-hash by their names', () => {
  const variants = [...ML_DSA_VARIANTS, ...SLH_DSA_VARIANTS];
  const sets = parameterSets.map(({ arc, number, signer }) => [arc, number, signer.lengths.publicKey]);
  const known = variants.map(({ arc, parameterSet, keySize }) => [arc, parameterSet, keySize]);
  // Goes one way only: the program may know variants that the key store doesn't have.
  expect(known).toEqual(expect.arrayContaining(sets));
  for (const { name, arc } of variants) expect(nameOf(arc)?.replace('with-', '')).toBe(name.toLowerCase());
});
