import { describe, expect, it } from 'vitest';
import { PQCAlgorithms } from './pqc-algorithms';

describe('post-quantum algorithms', () => {
  it('fall into four sets that do not overlap', () => {
    const { mldsaOidSet, slhdsaOidSet, hashMldsaOidSet, hashSlhdsaOidSet } = PQCAlgorithms;
    const sets = [mldsaOidSet, slhdsaOidSet, hashMldsaOidSet, hashSlhdsaOidSet];
    expect(sets.map((set) => set.size)).toEqual([3, 12, 3, 12]);
    expect(new Set(sets.flatMap((set) => [...set]))).toEqual(new Set(PQCAlgorithms.nameOidMap.values()));
    expect(PQCAlgorithms.oidNameMap.get('2.16.840.1.101.3.4.3.43')).toBe(
      'id-hash-slh-dsa-shake-192s-with-shake256',
    );
  });

  it('know no empty or absent OID', () => {
    expect(PQCAlgorithms.isMLDSAOid('')).toBe(false);
    expect(PQCAlgorithms.isHashSLHDSAOid(undefined)).toBe(false);
  });
});
