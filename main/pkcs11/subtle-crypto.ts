/*
 * Runs the WebCrypto operations through the providers registered for one token container. After a
 * key pair is generated or an extractable public key is imported, the public key is exported and
 * hashed, and the result is written as the id of the token objects. Both halves of a pair get the
 * same id, by which they can be matched later.
 */
import * as core from 'webcrypto-core';
import type { Crypto } from './crypto';
import { CryptoKey } from './crypto-key';
import { digest, ID_DIGEST } from './digest';
import { createProviders } from './providers';

const KEY_ID_BYTES = 16;

/** The WebCrypto operations of a token. New keys get a CKA_ID that follows from the public key. */
export class SubtleCrypto extends core.SubtleCrypto {
  constructor(readonly container: Crypto) {
    super();
    for (const provider of createProviders(container)) this.providers.set(provider);
  }

  override async generateKey(
    algorithm: AlgorithmIdentifier,
    extractable: boolean,
    usages: Iterable<KeyUsage>,
  ): Promise<CryptoKeyPair & CryptoKey> {
    const keys = await super.generateKey(algorithm, extractable, usages);
    // A secret key comes back as a single key without `publicKey`, so it skips this step.
    if ('publicKey' in keys) {
      const id = await this.computeId(keys.publicKey);
      for (const key of [keys.publicKey, keys.privateKey]) setId(key as CryptoKey, id);
    }
    return keys as CryptoKeyPair & CryptoKey;
  }

  override async importKey(
    format: KeyFormat,
    data: BufferSource | JsonWebKey,
    algorithm: AlgorithmIdentifier,
    extractable: boolean,
    usages: KeyUsage[],
  ): Promise<CryptoKey> {
    const key = (await super.importKey(format, data, algorithm, extractable, usages)) as CryptoKey;
    // The id is computed from an export, which WebCrypto refuses for a key that isn't extractable.
    if (key.type === 'public' && extractable) setId(key, await this.computeId(key));
    return key;
  }

  async computeId(publicKey: globalThis.CryptoKey): Promise<Buffer> {
    const spki = await this.exportKey('spki', publicKey);
    return digest(ID_DIGEST, new Uint8Array(spki)).subarray(0, KEY_ID_BYTES);
  }
}

/**
 * The attribute is written first, because `key.id` is then derived from the token object that
 * holds it.
 */
function setId(key: CryptoKey, id: Buffer): void {
  key.p11Object.setAttribute('id', id);
  key.id = CryptoKey.getID(key.p11Object);
}
