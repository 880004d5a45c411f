import { ObjectIdentifier } from 'asn1js';
import type { PublicKeyInfo } from 'pkijs';

/** What a key record needs of a SubjectPublicKeyInfo. */
export interface ParsedPublicKey {
  /** OID of the key algorithm. */
  algorithm: string;
  /** OID of the named curve; absent for every key that has none. */
  namedCurve?: string;
  /** The content of the subjectPublicKey BIT STRING. */
  keyBytes: Uint8Array;
}

export function toParsedPublicKey({ algorithm, subjectPublicKey }: PublicKeyInfo): ParsedPublicKey {
  const parameters: unknown = algorithm.algorithmParams;
  return {
    algorithm: algorithm.algorithmId,
    ...(parameters instanceof ObjectIdentifier && { namedCurve: parameters.getValue() }),
    keyBytes: subjectPublicKey.valueBlock.valueHexView,
  };
}
