import { MechanismEnum as M, RsaMgf } from '../../platform/cryptoki/constants';

/** The size of each hash, by its name within the names of mechanisms. */
const SIZES = {
  SHA1: 20,
  SHA224: 28,
  SHA256: 32,
  SHA384: 48,
  SHA512: 64,
  SHA3_224: 28,
  SHA3_256: 32,
  SHA3_384: 48,
  SHA3_512: 64,
};

/** Each with the mechanisms that carry it in their name. */
export const hashes = (Object.keys(SIZES) as (keyof typeof SIZES)[]).map((hash) => {
  const digest = hash === 'SHA1' ? 'SHA_1' : hash;
  return {
    name: hash.toLowerCase().replace('_', '-'),
    size: SIZES[hash],
    digest: M[digest],
    hmac: M[`${digest}_HMAC` as const],
    pkcs1: M[`${hash}_RSA_PKCS` as const],
    pss: M[`${hash}_RSA_PKCS_PSS` as const],
    ecdsa: M[`ECDSA_${hash}` as const],
    mgf: RsaMgf[`MGF1_${hash}` as const],
  };
});

export type Hash = (typeof hashes)[number];
