/*
 * Builds constant tables that pair a readable name with a dotted object identifier, grouped by
 * what the identifier stands for. Every member is created once, when the module loads, through
 * `entry`, which fills only `name` and `oid`; the inherited `tag`, `value` and `length` keep their
 * empty defaults. Member name and `name` are separate keys: the digest `SHA256` carries the name
 * "id-sha256". An identifier isn't unique across or even within the tables, so a map keyed by
 * `oid` that is filled in member order with plain overwriting ends with the later member, for
 * example `P256` rather than `secp256r1`.
 */
import { ASN1ObjectIdentifier } from './asn1-object';

/** Algorithm identifiers. The order of the members counts: look-up maps are built from it. */

const entry = (name: string, oid: string) => new ASN1ObjectIdentifier(name, oid);

/** The member names are the digest names. */
export const DigestAlgorithms = {
  MD2: entry('id-md2', '1.2.840.113549.2.2'),
  MD5: entry('id-md5', '1.2.840.113549.2.5'),
  SHA1: entry('id-sha1', '1.3.14.3.2.26'),
  SHA224: entry('id-sha224', '2.16.840.1.101.3.4.2.4'),
  SHA256: entry('id-sha256', '2.16.840.1.101.3.4.2.1'),
  SHA384: entry('id-sha384', '2.16.840.1.101.3.4.2.2'),
  SHA512: entry('id-sha512', '2.16.840.1.101.3.4.2.3'),
  SHA3_224: entry('id-sha3-224', '2.16.840.1.101.3.4.2.7'),
  SHA3_256: entry('id-sha3-256', '2.16.840.1.101.3.4.2.8'),
  SHA3_384: entry('id-sha3-384', '2.16.840.1.101.3.4.2.9'),
  SHA3_512: entry('id-sha3-512', '2.16.840.1.101.3.4.2.10'),
} as const;

/**
 * These identify the kind of key, not a signature made with it: an RSA key is `rsaEncryption`
 * here, while each pairing of RSA with a digest has its own entry in `SignatureAlgorithms`. `ECC`
 * covers elliptic-curve keys of any named curve, so the curve has to be looked up separately in
 * `ECCNamedCurves`. `RSAOAEP` has the same `oid` as `SignatureAlgorithms.RSAESOAEP` but is another
 * object with another `name`; compare the `oid` texts, not the objects or names. Ed25519 and Ed448
 * have no member here, as their table serves for both key and signature.
 */
export const AsymmetricKeyAlgorithms = {
  RSA: entry('rsaEncryption', '1.2.840.113549.1.1.1'),
  RSAOAEP: entry('id-RSAES-OAEP', '1.2.840.113549.1.1.7'),
  DSA: entry('id-dsa', '1.2.840.10040.4.1'),
  DiffieHellman: entry('dh-public-number', '1.2.840.10046.2.1'),
  ECC: entry('id-ecPublicKey', '1.2.840.10045.2.1'),
} as const;

/** The member names are the signature algorithm names. */
export const SignatureAlgorithms = {
  md2WithRsaEncryption: entry('md2WithRSAEncryption', '1.2.840.113549.1.1.2'),
  md5WithRsaEncryption: entry('md5WithRsaEncryption', '1.2.840.113549.1.1.4'),
  sha1WithRsaEncryption: entry('sha1WithRsaEncryption', '1.2.840.113549.1.1.5'),
  sha224WithRsaEncryption: entry('sha224WithRsaEncryption', '1.2.840.113549.1.1.14'),
  sha256WithRsaEncryption: entry('sha256WithRsaEncryption', '1.2.840.113549.1.1.11'),
  sha384WithRsaEncryption: entry('sha384WithRsaEncryption', '1.2.840.113549.1.1.12'),
  sha512WithRsaEncryption: entry('sha512WithRsaEncryption', '1.2.840.113549.1.1.13'),
  sha3_224WithRsaEncryption: entry('sha3_224WithRsaEncryption', '2.16.840.1.101.3.4.3.13'),
  sha3_256WithRsaEncryption: entry('sha3_256WithRsaEncryption', '2.16.840.1.101.3.4.3.14'),
  sha3_384WithRsaEncryption: entry('sha3_384WithRsaEncryption', '2.16.840.1.101.3.4.3.15'),
  sha3_512WithRsaEncryption: entry('sha3_512WithRsaEncryption', '2.16.840.1.101.3.4.3.16'),
  dsaWithSha1: entry('id-dsa-with-sha1', '1.2.840.10040.4.3'),
  dsaWithSha224: entry('id-dsa-with-sha224', '2.16.840.1.101.3.4.3.1'),
  dsaWithSha256: entry('id-dsa-with-sha256', '2.16.840.1.101.3.4.3.2'),
  ecdsaWithSha1: entry('ecdsa-with-SHA1', '1.2.840.10045.4.1'),
  ecdsaWithSha224: entry('ecdsa-with-SHA224', '1.2.840.10045.4.3.1'),
  ecdsaWithSha256: entry('ecdsa-with-SHA256', '1.2.840.10045.4.3.2'),
  ecdsaWithSha384: entry('ecdsa-with-SHA384', '1.2.840.10045.4.3.3'),
  ecdsaWithSha512: entry('ecdsa-with-SHA512', '1.2.840.10045.4.3.4'),
  ecdsaWithSha3_224: entry('ecdsa-with-SHA3_224', '2.16.840.1.101.3.4.3.9'),
  ecdsaWithSha3_256: entry('ecdsa-with-SHA3_256', '2.16.840.1.101.3.4.3.10'),
  ecdsaWithSha3_384: entry('ecdsa-with-SHA3_384', '2.16.840.1.101.3.4.3.11'),
  ecdsaWithSha3_512: entry('ecdsa-with-SHA3_512', '2.16.840.1.101.3.4.3.12'),
  RSAESOAEP: entry('RSAES-OAEP', '1.2.840.113549.1.1.7'),
  RSASSAPSS: entry('RSASSA-PSS', '1.2.840.113549.1.1.10'),
} as const;

/** RFC 8410: each names a key and what it signs. They have no digest to choose. */
export const EdwardsAlgorithms = {
  Ed25519: entry('id-Ed25519', '1.3.101.112'),
  Ed448: entry('id-Ed448', '1.3.101.113'),
} as const;

/** The schemes of PKCS#5 (RFC 8018) and PKCS#12 (RFC 7292). */
export const PasswordBaseEncryptionAlgorithms = {
  pbeWithMd2AndDesCbc: entry('pbeWithMD2AndDES-CBC', '1.2.840.113549.1.5.1'),
  pbeWithMd5AndDesCbc: entry('pbeWithMd5AndDES-CBC', '1.2.840.113549.1.5.3'),
  pbeWithSha1AndDesCbc: entry('pbeWithSha1AndDES-CBC', '1.2.840.113549.1.5.10'),
  pbeWithMd2AndRc2Cbc: entry('pbeWithMd2AndRC2-CBC', '1.2.840.113549.1.5.4'),
  pbeWithMd5AndRc2Cbc: entry('pbeWithMD5AndRC2-CBC', '1.2.840.113549.1.5.6'),
  pbeWithSha1AndRc2Cbc: entry('pbeWithSHA1AndRC2-CBC', '1.2.840.113549.1.5.11'),
  pbeWithSha1And40BitRc2Cbc: entry('pbeWithSHAAnd40BitRC2-CBC', '1.2.840.113549.1.12.1.6'),
  pbeWithSha1And128BitRc2Cbc: entry('pbeWithSHAAnd128BitRC2-CBC', '1.2.840.113549.1.12.1.5'),
  pbeWithSha1And40BitRc4: entry('pbeWithSHAAnd40BitRC4', '1.2.840.113549.1.12.1.2'),
  pbeWithSha1And128BitRc4: entry('pbeWithSHAAnd128BitRC4', '1.2.840.113549.1.12.1.1'),
  pbeWithSha1And3DesCbc: entry('pbeWithSHA1And3-KeyTripleDES-CBC', '1.2.840.113549.1.12.1.3'),
} as const;

/**
 * Ciphers that are named on their own, without a digest or a way to derive the key, unlike the
 * password-based schemes above, which fix both in one identifier. For AES the identifier also
 * settles the key length: the one ending in 2 means 128 bits, the one ending in 42 means 256, and
 * 192 bits has no member, so a look-up of it in this table finds nothing. `RC2` doesn't settle the
 * length; that, like the initialization vector of each CBC cipher here, has to come from the
 * parameters beside the identifier.
 */
export const SymmetricEncryptionAlgorithms = {
  DESCBC: entry('des-cbc', '1.3.14.3.2.7'),
  DESEDE3CBC: entry('des-ede3-cbc', '1.2.840.113549.3.7'),
  RC2: entry('rc2-cbc', '1.2.840.113549.3.2'),
  AESCBC128: entry('aes128-cbc-pad', '2.16.840.1.101.3.4.1.2'),
  AESCBC256: entry('aes256-cbc-pad', '2.16.840.1.101.3.4.1.42'),
} as const;

/** The NIST curves stand here under their SEC 2 and their FIPS names. */
export const ECCNamedCurves = {
  secp192r1: entry('secp192r1', '1.2.840.10045.3.1.1'),
  secp224r1: entry('secp224r1', '1.3.132.0.33'),
  secp256r1: entry('secp256r1', '1.2.840.10045.3.1.7'),
  P256: entry('P-256', '1.2.840.10045.3.1.7'),
  secp384r1: entry('secp384r1', '1.3.132.0.34'),
  P384: entry('P-384', '1.3.132.0.34'),
  secp521r1: entry('secp521r1', '1.3.132.0.35'),
  P521: entry('P-521', '1.3.132.0.35'),
  K256: entry('K-256', '1.3.132.0.10'),
} as const;
