import type { ASN1ObjectIdentifier } from '../../../common/asn1-object';

/** What PKCS#11 knows of a parameter set. `keySize` are the bytes of the public key. */
interface KeyParameters {
  keySize: number;
  parameterSet: number;
}

export type PqcVariant = InstanceType<ReturnType<typeof variantsOf>>;

/**
 * The class of one family's parameter sets. Look-ups take the first match in `variants`. The pre-hash variants
 * only name signatures: they have no `parameters`, and 0 for each of them.
 */
export function variantsOf(
  family: string,
  variants: ReadonlyMap<string, ASN1ObjectIdentifier>,
  parameters: Readonly<Record<string, KeyParameters>>,
) {
  return class {
    static readonly variants = variants;

    readonly name: string;
    readonly oid: string;

    /** Takes names such as "ml_dsa_65" and "id-slh-dsa-sha2-128s" too. */
    constructor(name: string) {
      const wanted = name.toUpperCase().replace(/^ID_/, '').replace(/^ID-/, '').replaceAll('_', '-');
      const found = [...variants].find(([known]) => known.toUpperCase() === wanted);
      if (!found) throw new Error(`Unknown ${family} variant name '${name}'`);
      this.name = found[0];
      this.oid = found[1].oid;
    }

    static getNameByOID(oid: string): string {
      const found = [...variants].find(([, entry]) => entry.oid === oid);
      if (!found) throw new Error(`Unknown ${family} variant OID '${oid}'`);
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
      return parameters[this.name]?.keySize ?? 0;
    }

    getParameterSet(): number {
      return parameters[this.name]?.parameterSet ?? 0;
    }
  };
}
