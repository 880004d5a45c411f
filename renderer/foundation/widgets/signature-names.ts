import { PQCAlgorithms } from '../../../common/pqc-algorithms';

const NAMES: ReadonlyMap<string, string> = new Map([
  ['1.2.840.113549.1.1.2', 'md2WithRSAEncryption'],
  ['1.2.840.113549.1.1.4', 'md5WithRSAEncryption'],
  ['1.2.840.113549.1.1.5', 'sha1WithRSAEncryption'],
  ['1.2.840.113549.1.1.10', 'RSASSA-PSS'],
  ['1.2.840.113549.1.1.11', 'sha256WithRSAEncryption'],
  ['1.2.840.113549.1.1.12', 'sha384WithRSAEncryption'],
  ['1.2.840.113549.1.1.13', 'sha512WithRSAEncryption'],
  ['1.2.840.113549.1.1.14', 'sha224WithRSAEncryption'],
  ['1.2.840.10040.4.3', 'id-dsa-with-sha1'],
  ['1.2.840.10045.4.1', 'ecdsa-with-SHA1'],
  ['1.2.840.10045.4.3.1', 'ecdsa-with-SHA224'],
  ['1.2.840.10045.4.3.2', 'ecdsa-with-SHA256'],
  ['1.2.840.10045.4.3.3', 'ecdsa-with-SHA384'],
  ['1.2.840.10045.4.3.4', 'ecdsa-with-SHA512'],
  ['2.16.840.1.101.3.4.3.1', 'id-dsa-with-sha224'],
  ['2.16.840.1.101.3.4.3.2', 'id-dsa-with-sha256'],
  ['2.16.840.1.101.3.4.3.3', 'id-dsa-with-sha384'],
  ['2.16.840.1.101.3.4.3.4', 'id-dsa-with-sha512'],
  ['2.16.840.1.101.3.4.3.5', 'id_dsa_with_sha3_224'],
  ['2.16.840.1.101.3.4.3.6', 'id_dsa_with_sha3_256'],
  ['2.16.840.1.101.3.4.3.7', 'id_dsa_with_sha3_384'],
  ['2.16.840.1.101.3.4.3.8', 'id_dsa_with_sha3_512'],
  ['2.16.840.1.101.3.4.3.9', 'id_ecdsa_with_sha3_224'],
  ['2.16.840.1.101.3.4.3.10', 'id_ecdsa_with_sha3_256'],
  ['2.16.840.1.101.3.4.3.11', 'id_ecdsa_with_sha3_384'],
  ['2.16.840.1.101.3.4.3.12', 'id_ecdsa_with_sha3_512'],
  ['2.16.840.1.101.3.4.3.13', 'id-rsassa-pkcs1-v1-5-with-sha3-224'],
  ['2.16.840.1.101.3.4.3.14', 'id-rsassa-pkcs1-v1-5-with-sha3-256'],
  ['2.16.840.1.101.3.4.3.15', 'id-rsassa-pkcs1-v1-5-with-sha3-384'],
  ['2.16.840.1.101.3.4.3.16', 'id-rsassa-pkcs1-v1-5-with-sha3-512'],
  ...PQCAlgorithms.oidNameMap,
]);

/** Such as "ecdsa-with-SHA256 (1.2.840.10045.4.3.2)"; an unknown algorithm is only its number. */
export function describeSignatureAlgorithm(oid: string): string {
  const name = NAMES.get(oid);
  return name ? `${name} (${oid})` : oid;
}
