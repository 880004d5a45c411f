import { PQCAlgorithms } from '../../../common/pqc-algorithms';
import { CKP } from '../../../platform/cryptoki/constants';

const PARAMETER_SETS: Readonly<Record<string, number>> = CKP;

/** Such as "SLH-DSA-SHA2-128s" and "HASH-SLH-DSA-SHA2-128s-SHA256". */
const toVariantName = (name: string) =>
  name
    .replace(/^id-|with-/g, '')
    .toUpperCase()
    .replace(/(?<=\d)[SF]\b/, (letter) => letter.toLowerCase());

export type PqcVariant = InstanceType<ReturnType<typeof variantsOf>>;

/**
 * The class of one family's parameter sets. The pre-hash variants only name signatures: they have no key size and no
 * parameter set, and 0 for each of them.
 */
export function variantsOf(family: 'ML-DSA' | 'SLH-DSA', keySizeOf: (name: string) => number) {
  const variants = new Map(
    PQCAlgorithms.records()
      .map((entry) => [toVariantName(entry.name), entry] as const)
      .filter(([name]) => name.replace('HASH-', '').startsWith(family)),
  );
  const shown = family.replace('-', '');
  return class {
    static readonly variants = variants;

    readonly name: string;
    readonly oid: string;

    /** Takes names such as "ml_dsa_65" and "id-slh-dsa-sha2-128s" too. */
    constructor(name: string) {
      const wanted = name.toUpperCase().replace(/^ID_/, '').replace(/^ID-/, '').replaceAll('_', '-');
      const found = [...variants].find(([known]) => known.toUpperCase() === wanted);
      if (!found) throw new Error(`Unknown ${shown} variant name '${name}'`);
      this.name = found[0];
      this.oid = found[1].oid;
    }

    static getNameByOID(oid: string): string {
      const found = [...variants].find(([, entry]) => entry.oid === oid);
      if (!found) throw new Error(`Unknown ${shown} variant OID '${oid}'`);
      return found[0];
    }

    static getByOID<Variant>(
      this: { new (name: string): Variant; getNameByOID(oid: string): string },
      oid: string,
    ): Variant {
      return new this(this.getNameByOID(oid));
    }

    /** Bytes of the public key. */
    getKeySize(): number {
      return keySizeOf(this.name);
    }

    getParameterSet(): number {
      return PARAMETER_SETS[this.name.toUpperCase().replaceAll('-', '_')] ?? 0;
    }
  };
}
