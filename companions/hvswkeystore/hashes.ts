/*
 * Ties each hash to the numbers of the mechanisms that build on it, so that code which knows one
 * of them can look up the rest. It is plain data without any logic, and a new hash is one more row
 * with all fields filled.
 */
import { MechanismEnum as M, RsaMgf } from '../../platform/cryptoki/constants';

/** A hash and the mechanisms that rest on it. */
export interface Hash {
  /** As node:crypto calls it. */
  name: string;
  /** In bytes. */
  size: number;
  /**
   * The hash by itself, without a key.
   */
  digest: M;
  hmac: M;
  /**
   * RSA with PKCS #1 v1.5 padding, where the mechanism hashes the message itself.
   */
  pkcs1: M;
  pss: M;
  ecdsa: M;
  /**
   * The mask generation function over this same hash. It has an enumeration of its own, so it
   * can't be mixed up with the mechanism numbers above.
   */
  mgf: RsaMgf;
}

/**
 * Sizes don't identify a row: 32 bytes fits both sha256 and sha3-256. Search by name or by
 * mechanism.
 */
export const hashes: readonly Hash[] = [
  {
    name: 'sha1',
    size: 20,
    digest: M.SHA_1,
    hmac: M.SHA_1_HMAC,
    pkcs1: M.SHA1_RSA_PKCS,
    pss: M.SHA1_RSA_PKCS_PSS,
    ecdsa: M.ECDSA_SHA1,
    mgf: RsaMgf.MGF1_SHA1,
  },
  {
    name: 'sha224',
    size: 28,
    digest: M.SHA224,
    hmac: M.SHA224_HMAC,
    pkcs1: M.SHA224_RSA_PKCS,
    pss: M.SHA224_RSA_PKCS_PSS,
    ecdsa: M.ECDSA_SHA224,
    mgf: RsaMgf.MGF1_SHA224,
  },
  {
    name: 'sha256',
    size: 32,
    digest: M.SHA256,
    hmac: M.SHA256_HMAC,
    pkcs1: M.SHA256_RSA_PKCS,
    pss: M.SHA256_RSA_PKCS_PSS,
    ecdsa: M.ECDSA_SHA256,
    mgf: RsaMgf.MGF1_SHA256,
  },
  {
    name: 'sha384',
    size: 48,
    digest: M.SHA384,
    hmac: M.SHA384_HMAC,
    pkcs1: M.SHA384_RSA_PKCS,
    pss: M.SHA384_RSA_PKCS_PSS,
    ecdsa: M.ECDSA_SHA384,
    mgf: RsaMgf.MGF1_SHA384,
  },
  {
    name: 'sha512',
    size: 64,
    digest: M.SHA512,
    hmac: M.SHA512_HMAC,
    pkcs1: M.SHA512_RSA_PKCS,
    pss: M.SHA512_RSA_PKCS_PSS,
    ecdsa: M.ECDSA_SHA512,
    mgf: RsaMgf.MGF1_SHA512,
  },
  {
    name: 'sha3-224',
    size: 28,
    digest: M.SHA3_224,
    hmac: M.SHA3_224_HMAC,
    pkcs1: M.SHA3_224_RSA_PKCS,
    pss: M.SHA3_224_RSA_PKCS_PSS,
    ecdsa: M.ECDSA_SHA3_224,
    mgf: RsaMgf.MGF1_SHA3_224,
  },
  {
    name: 'sha3-256',
    size: 32,
    digest: M.SHA3_256,
    hmac: M.SHA3_256_HMAC,
    pkcs1: M.SHA3_256_RSA_PKCS,
    pss: M.SHA3_256_RSA_PKCS_PSS,
    ecdsa: M.ECDSA_SHA3_256,
    mgf: RsaMgf.MGF1_SHA3_256,
  },
  {
    name: 'sha3-384',
    size: 48,
    digest: M.SHA3_384,
    hmac: M.SHA3_384_HMAC,
    pkcs1: M.SHA3_384_RSA_PKCS,
    pss: M.SHA3_384_RSA_PKCS_PSS,
    ecdsa: M.ECDSA_SHA3_384,
    mgf: RsaMgf.MGF1_SHA3_384,
  },
  {
    name: 'sha3-512',
    size: 64,
    digest: M.SHA3_512,
    hmac: M.SHA3_512_HMAC,
    pkcs1: M.SHA3_512_RSA_PKCS,
    pss: M.SHA3_512_RSA_PKCS_PSS,
    ecdsa: M.ECDSA_SHA3_512,
    mgf: RsaMgf.MGF1_SHA3_512,
  },
];
