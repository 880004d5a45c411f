import type { ASN1ObjectIdentifier } from '../../../common/asn1-object';

/** The parameter sets of one post-quantum family by name. Look-ups take the first match. */
export type PqcVariants = ReadonlyMap<string, ASN1ObjectIdentifier>;

/** The table's own spelling of a name such as "ml_dsa_65" or "id-slh-dsa-sha2-128s". */
export function findVariantName(variants: PqcVariants, name: string): string | undefined {
  const wanted = name.toUpperCase().replace(/^ID_/, '').replace(/^ID-/, '').replaceAll('_', '-');
  return [...variants.keys()].find((known) => known.toUpperCase() === wanted);
}

export function findVariantByOid(variants: PqcVariants, oid: string): string | undefined {
  return [...variants].find(([, entry]) => entry.oid === oid)?.[0];
}
