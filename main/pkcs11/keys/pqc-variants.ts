import { CKP } from '../../../platform/cryptoki/constants';

/**
 * A parameter set of a post-quantum family. Those with a pre-hash only name signatures: they have no key size and no
 * parameter set, and 0 for each of them.
 */
interface VariantRow {
  name: string;
  /** Last arc of the identifier below 2.16.840.1.101.3.4.3. */
  arc: number;
  /** Bytes of the public key. */
  keySize: number;
  /** CKA_PARAMETER_SET. */
  parameterSet: number;
}

/** FIPS 204. */
export const ML_DSA_VARIANTS: readonly VariantRow[] = [
  { name: 'ML-DSA-44', arc: 17, keySize: 1312, parameterSet: CKP.ML_DSA_44 },
  { name: 'ML-DSA-65', arc: 18, keySize: 1952, parameterSet: CKP.ML_DSA_65 },
  { name: 'ML-DSA-87', arc: 19, keySize: 2592, parameterSet: CKP.ML_DSA_87 },
  { name: 'HASH-ML-DSA-44-SHA512', arc: 32, keySize: 0, parameterSet: 0 },
  { name: 'HASH-ML-DSA-65-SHA512', arc: 33, keySize: 0, parameterSet: 0 },
  { name: 'HASH-ML-DSA-87-SHA512', arc: 34, keySize: 0, parameterSet: 0 },
];

/** FIPS 205. */
export const SLH_DSA_VARIANTS: readonly VariantRow[] = [
  { name: 'SLH-DSA-SHA2-128s', arc: 20, keySize: 32, parameterSet: CKP.SLH_DSA_SHA2_128S },
  { name: 'SLH-DSA-SHA2-128f', arc: 21, keySize: 32, parameterSet: CKP.SLH_DSA_SHA2_128F },
  { name: 'SLH-DSA-SHA2-192s', arc: 22, keySize: 48, parameterSet: CKP.SLH_DSA_SHA2_192S },
  { name: 'SLH-DSA-SHA2-192f', arc: 23, keySize: 48, parameterSet: CKP.SLH_DSA_SHA2_192F },
  { name: 'SLH-DSA-SHA2-256s', arc: 24, keySize: 64, parameterSet: CKP.SLH_DSA_SHA2_256S },
  { name: 'SLH-DSA-SHA2-256f', arc: 25, keySize: 64, parameterSet: CKP.SLH_DSA_SHA2_256F },
  { name: 'SLH-DSA-SHAKE-128s', arc: 26, keySize: 32, parameterSet: CKP.SLH_DSA_SHAKE_128S },
  { name: 'SLH-DSA-SHAKE-128f', arc: 27, keySize: 32, parameterSet: CKP.SLH_DSA_SHAKE_128F },
  { name: 'SLH-DSA-SHAKE-192s', arc: 28, keySize: 48, parameterSet: CKP.SLH_DSA_SHAKE_192S },
  { name: 'SLH-DSA-SHAKE-192f', arc: 29, keySize: 48, parameterSet: CKP.SLH_DSA_SHAKE_192F },
  { name: 'SLH-DSA-SHAKE-256s', arc: 30, keySize: 64, parameterSet: CKP.SLH_DSA_SHAKE_256S },
  { name: 'SLH-DSA-SHAKE-256f', arc: 31, keySize: 64, parameterSet: CKP.SLH_DSA_SHAKE_256F },
  { name: 'HASH-SLH-DSA-SHA2-128s-SHA256', arc: 35, keySize: 0, parameterSet: 0 },
  { name: 'HASH-SLH-DSA-SHA2-128f-SHA256', arc: 36, keySize: 0, parameterSet: 0 },
  { name: 'HASH-SLH-DSA-SHA2-192s-SHA512', arc: 37, keySize: 0, parameterSet: 0 },
  { name: 'HASH-SLH-DSA-SHA2-192f-SHA512', arc: 38, keySize: 0, parameterSet: 0 },
  { name: 'HASH-SLH-DSA-SHA2-256s-SHA512', arc: 39, keySize: 0, parameterSet: 0 },
  { name: 'HASH-SLH-DSA-SHA2-256f-SHA512', arc: 40, keySize: 0, parameterSet: 0 },
  { name: 'HASH-SLH-DSA-SHAKE-128s-SHAKE128', arc: 41, keySize: 0, parameterSet: 0 },
  { name: 'HASH-SLH-DSA-SHAKE-128f-SHAKE128', arc: 42, keySize: 0, parameterSet: 0 },
  { name: 'HASH-SLH-DSA-SHAKE-192s-SHAKE256', arc: 43, keySize: 0, parameterSet: 0 },
  { name: 'HASH-SLH-DSA-SHAKE-192f-SHAKE256', arc: 44, keySize: 0, parameterSet: 0 },
  { name: 'HASH-SLH-DSA-SHAKE-256s-SHAKE256', arc: 45, keySize: 0, parameterSet: 0 },
  { name: 'HASH-SLH-DSA-SHAKE-256f-SHAKE256', arc: 46, keySize: 0, parameterSet: 0 },
];

const toOid = ({ arc }: VariantRow) => `2.16.840.1.101.3.4.3.${arc}`;

/** Takes names such as "ml_dsa_65" and "id-slh-dsa-sha2-128s" too. */
export function findByName(variants: readonly VariantRow[], name: string): VariantRow | undefined {
  const wanted = name.toUpperCase().replace(/^ID_/, '').replace(/^ID-/, '').replaceAll('_', '-');
  return variants.find((row) => row.name.toUpperCase() === wanted);
}

export function findByOid(variants: readonly VariantRow[], oid: string): VariantRow | undefined {
  return variants.find((row) => toOid(row) === oid);
}

/** What the variants of both families have in common. */
export abstract class PqcVariant {
  readonly name: string;
  readonly oid: string;
  // The records of keys travel to the windows, with the name and the identifier alone.
  readonly #row: VariantRow;

  constructor(row: VariantRow) {
    this.name = row.name;
    this.oid = toOid(row);
    this.#row = row;
  }

  /** Bytes of the public key. */
  getKeySize(): number {
    return this.#row.keySize;
  }

  getParameterSet(): number {
    return this.#row.parameterSet;
  }
}
