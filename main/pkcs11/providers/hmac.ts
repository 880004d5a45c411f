/*
 * Ties HMAC to the token. The key half adds a default length, a label and the JWK algorithm name
 * to what SecretKeys does, and the provider picks the mechanism from the hash that the key is
 * bound to, not from the algorithm of the call.
 */
import * as core from 'webcrypto-core';
import { KeyType } from '../../../platform/cryptoki/constants';
import type { CryptoKey } from '../crypto-key';
import { HmacCryptoKey } from '../key-kinds';
import { type Operation, signatureProvider } from './frame';
import { hashOf, spellHash } from './hashes';
import type { NewKey } from './key-family';
import { SecretKeys } from './secret-keys';

class HmacCrypto extends SecretKeys {
  readonly Key = HmacCryptoKey;
  readonly wrongKey = 'key: Is not HMAC CryptoKey';
  protected readonly keyType = KeyType.GENERIC_SECRET;
  protected readonly generator = 'GENERIC_SECRET_KEY_GEN';
  protected override readonly generationError = 'HMAC: Cannot generate new key';

  /** Without a length the key fills a block of its hash. Keys have whole bytes. */
  override generateKey(wanted: NewKey): CryptoKey {
    const { length, hash } = wanted.algorithm;
    // A length of 0 counts as none. Without one SHA-384 gives 1024 bits and SHA-256 gives 512; a
    // wanted 300 is cut to 296 below.
    const bits = length || (/^SHA-(384|512)$/i.test(hash?.name ?? '') ? 1024 : 512);
    return super.generateKey({ ...wanted, algorithm: { ...wanted.algorithm, length: bits - (bits % 8) } });
  }

  protected defaultLabel(): string {
    return 'HMAC';
  }

  protected jwkAlgorithm(key: CryptoKey): string {
    return `HS${hashOf(key).replace(/^SHA-/i, '')}`;
  }
}

export class HmacProvider extends signatureProvider(core.HmacProvider, HmacCrypto) {
  protected wc2pk11(_algorithm: Algorithm, key: CryptoKey): Operation {
    const hash = spellHash(hashOf(key));
    // SHA-1 alone gets an underscore: SHA_1_HMAC, but SHA256_HMAC.
    return { mechanism: `${hash === 'SHA1' ? 'SHA_1' : hash}_HMAC` };
  }
}
