/*
 * Describes RSA signatures, PKCS#1 v1.5 and PSS, to the token. Both providers take the hash from
 * the key and name two mechanisms: one that includes the hash and a bare one, with a function that
 * prepares the data for it in this process.
 */
import * as core from 'webcrypto-core';
import type { CryptoKey } from '../crypto-key';
import { digest } from '../digest';
import { RsaPssParams } from '../params';
import { type Operation, signatureProvider } from './frame';
import { hashOf, hashParameters, spellHash } from './hashes';
import { RSA_USAGES, RsaCrypto } from './rsa';

/** What stands before the hash in a DigestInfo (RFC 8017, section 9.2, note 1). */
const HASH_PREFIXES: Record<string, string> = {
  'SHA-1': '3021300906052b0e03021a05000414',
  'SHA-256': '3031300d060960864801650304020105000420',
  'SHA-384': '3041300d060960864801650304020205000430',
  'SHA-512': '3051300d060960864801650304020305000440',
};

export class RsaSsaProvider extends signatureProvider(core.RsaSsaProvider, RsaCrypto) {
  override usages = RSA_USAGES;

  protected wc2pk11(_algorithm: Algorithm, key: CryptoKey): Operation {
    const hash = hashOf(key);
    return this.crypto.signature(`${spellHash(hash)}_RSA_PKCS`, 'RSA_PKCS', (data) => digestInfo(hash, data));
  }
}

export class RsaPssProvider extends signatureProvider(core.RsaPssProvider, RsaCrypto) {
  override usages = RSA_USAGES;

  /**
   * For the bare mechanism only the hash is taken here. Salt and padding remain the token's work,
   * so `params` names hash and salt length.
   */
  protected wc2pk11({ saltLength }: globalThis.RsaPssParams, key: CryptoKey): Operation {
    const hash = hashOf(key);
    const params = new RsaPssParams(...hashParameters(hash), saltLength);
    const combined = `${spellHash(hash)}_RSA_PKCS_PSS` as const;
    return this.crypto.signature(combined, 'RSA_PKCS_PSS', (data) => digest(hash, data), params);
  }
}

function digestInfo(hash: string, data: Uint8Array): Uint8Array {
  // The prefix ends with the length of the hash that must follow: for SHA-256, 19 bytes and a hash
  // of 32 make 51. A hash without a prefix throws, as a signature can't be formed without it.
  const prefix = HASH_PREFIXES[hash.toUpperCase()];
  if (!prefix) throw new Error(`Cannot get prefix for hash '${hash}'`);
  return Buffer.concat([Buffer.from(prefix, 'hex'), digest(hash, data)]);
}
