import { ASN1ObjectIdentifier } from './asn1-object';

const entry = (name: string, arc: number) => new ASN1ObjectIdentifier(name, `2.16.840.1.101.3.4.3.${arc}`);

/**
 * ML-DSA (FIPS 204) and SLH-DSA (FIPS 205). The member names of the pre-hash SLH-DSA sets end in _SHA256 or
 * _SHAKE128 whatever the set; the name texts carry the true pre-hash.
 */
export class PQCAlgorithms {
  static readonly MLDSA_44 = entry('id-ml-dsa-44', 17);
  static readonly MLDSA_65 = entry('id-ml-dsa-65', 18);
  static readonly MLDSA_87 = entry('id-ml-dsa-87', 19);
  static readonly SLHDSA_SHA2_128s = entry('id-slh-dsa-sha2-128s', 20);
  static readonly SLHDSA_SHA2_128f = entry('id-slh-dsa-sha2-128f', 21);
  static readonly SLHDSA_SHA2_192s = entry('id-slh-dsa-sha2-192s', 22);
  static readonly SLHDSA_SHA2_192f = entry('id-slh-dsa-sha2-192f', 23);
  static readonly SLHDSA_SHA2_256s = entry('id-slh-dsa-sha2-256s', 24);
  static readonly SLHDSA_SHA2_256f = entry('id-slh-dsa-sha2-256f', 25);
  static readonly SLHDSA_SHAKE_128s = entry('id-slh-dsa-shake-128s', 26);
  static readonly SLHDSA_SHAKE_128f = entry('id-slh-dsa-shake-128f', 27);
  static readonly SLHDSA_SHAKE_192s = entry('id-slh-dsa-shake-192s', 28);
  static readonly SLHDSA_SHAKE_192f = entry('id-slh-dsa-shake-192f', 29);
  static readonly SLHDSA_SHAKE_256s = entry('id-slh-dsa-shake-256s', 30);
  static readonly SLHDSA_SHAKE_256f = entry('id-slh-dsa-shake-256f', 31);
  static readonly HASH_MLDSA_44_SHA512 = entry('id-hash-ml-dsa-44-with-sha512', 32);
  static readonly HASH_MLDSA_65_SHA512 = entry('id-hash-ml-dsa-65-with-sha512', 33);
  static readonly HASH_MLDSA_87_SHA512 = entry('id-hash-ml-dsa-87-with-sha512', 34);
  static readonly HASH_SLHDSA_SHA2_128s_SHA256 = entry('id-hash-slh-dsa-sha2-128s-with-sha256', 35);
  static readonly HASH_SLHDSA_SHA2_128f_SHA256 = entry('id-hash-slh-dsa-sha2-128f-with-sha256', 36);
  static readonly HASH_SLHDSA_SHA2_192s_SHA256 = entry('id-hash-slh-dsa-sha2-192s-with-sha512', 37);
  static readonly HASH_SLHDSA_SHA2_192f_SHA256 = entry('id-hash-slh-dsa-sha2-192f-with-sha512', 38);
  static readonly HASH_SLHDSA_SHA2_256s_SHA256 = entry('id-hash-slh-dsa-sha2-256s-with-sha512', 39);
  static readonly HASH_SLHDSA_SHA2_256f_SHA256 = entry('id-hash-slh-dsa-sha2-256f-with-sha512', 40);
  static readonly HASH_SLHDSA_SHAKE_128s_SHAKE128 = entry('id-hash-slh-dsa-shake-128s-with-shake128', 41);
  static readonly HASH_SLHDSA_SHAKE_128f_SHAKE128 = entry('id-hash-slh-dsa-shake-128f-with-shake128', 42);
  static readonly HASH_SLHDSA_SHAKE_192s_SHAKE128 = entry('id-hash-slh-dsa-shake-192s-with-shake256', 43);
  static readonly HASH_SLHDSA_SHAKE_192f_SHAKE128 = entry('id-hash-slh-dsa-shake-192f-with-shake256', 44);
  static readonly HASH_SLHDSA_SHAKE_256s_SHAKE128 = entry('id-hash-slh-dsa-shake-256s-with-shake256', 45);
  static readonly HASH_SLHDSA_SHAKE_256f_SHAKE128 = entry('id-hash-slh-dsa-shake-256f-with-shake256', 46);

  static readonly nameOidMap: ReadonlyMap<string, string> = new Map(
    PQCAlgorithms.records().map(({ name, oid }) => [name, oid]),
  );
  static readonly oidNameMap: ReadonlyMap<string, string> = new Map(
    PQCAlgorithms.records().map(({ name, oid }) => [oid, name]),
  );
  static readonly mldsaOidSet = PQCAlgorithms.oidsOf('id-ml-dsa-');
  static readonly slhdsaOidSet = PQCAlgorithms.oidsOf('id-slh-dsa-');
  static readonly hashMldsaOidSet = PQCAlgorithms.oidsOf('id-hash-ml-dsa-');
  static readonly hashSlhdsaOidSet = PQCAlgorithms.oidsOf('id-hash-slh-dsa-');

  static isMLDSAOid(oid: string | undefined): boolean {
    return PQCAlgorithms.mldsaOidSet.has(oid ?? '');
  }

  static isSLHDSAOid(oid: string | undefined): boolean {
    return PQCAlgorithms.slhdsaOidSet.has(oid ?? '');
  }

  static isHashMLDSAOid(oid: string | undefined): boolean {
    return PQCAlgorithms.hashMldsaOidSet.has(oid ?? '');
  }

  static isHashSLHDSAOid(oid: string | undefined): boolean {
    return PQCAlgorithms.hashSlhdsaOidSet.has(oid ?? '');
  }

  private static records(): ASN1ObjectIdentifier[] {
    return Object.values(PQCAlgorithms).filter((member) => member instanceof ASN1ObjectIdentifier);
  }

  private static oidsOf(prefix: string): ReadonlySet<string> {
    return new Set(
      PQCAlgorithms.records()
        .filter(({ name }) => name.startsWith(prefix))
        .map(({ oid }) => oid),
    );
  }
}
