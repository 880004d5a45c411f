import { KeyType } from '../../platform/cryptoki/constants';
import type { KeyDescription, RequestedAlgorithm } from './crypto-key';

/** An algorithm as WebCrypto callers give it: a name, or a record whose hash may itself be a name. */
export type AlgorithmArgument = string | (Omit<RequestedAlgorithm, 'hash'> & { hash?: AlgorithmIdentifier });

/** Brings an algorithm argument into record form. */
export function prepareAlgorithm(algorithm: AlgorithmArgument): RequestedAlgorithm {
  if (typeof algorithm === 'string') return { name: algorithm };
  const { hash, ...rest } = algorithm;
  return hash ? { ...rest, hash: prepareAlgorithm(hash) } : rest;
}

const SHA_256 = { name: 'SHA-256' };

/** What a key is for when the caller doesn't say. */
export function defaultAlgorithm({ keyType, sign, verify }: KeyDescription): RequestedAlgorithm {
  const canSign = sign || verify;
  switch (keyType) {
    case KeyType.RSA:
      return { name: canSign ? 'RSASSA-PKCS1-v1_5' : 'RSA-OAEP', hash: SHA_256 };
    case KeyType.EC:
      return { name: canSign ? 'ECDSA' : 'ECDH' };
    case KeyType.GENERIC_SECRET:
    case KeyType.AES:
      return { name: canSign ? 'HMAC' : 'AES-CBC' };
    case KeyType.ML_DSA:
      return { name: 'ML-DSA' };
    case KeyType.SLH_DSA:
      return { name: 'SLH-DSA' };
    default:
      throw new Error(`Unsupported type of key '${KeyType[keyType ?? -1] ?? keyType}'`);
  }
}
