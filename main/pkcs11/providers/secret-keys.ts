/*
 * Makes, imports and exports keys whose whole content is the token's `value` attribute. Import
 * turns 'raw' or 'jwk' data into bytes, checks their length and creates the key; export reads the
 * bytes back. Subclasses supply the JWK "alg" and may restrict the length.
 */
import * as core from 'webcrypto-core';
import type { CryptoKey } from '../crypto-key';
import { toBase64url, toBytes } from './bytes';
import { KeyFamily, type NewKey } from './key-family';

/** Keys that are one byte string. */
export abstract class SecretKeys extends KeyFamily {
  /** The "alg" of the key as a JSON web key. */
  protected abstract jwkAlgorithm(key: CryptoKey): string;

  generateKey(wanted: NewKey): CryptoKey {
    // WebCrypto counts the length in bits, the token in bytes: 256 becomes 32.
    const valueLen = wanted.algorithm.length! / 8;
    const template = { ...this.createTemplate('generate', 'secret', wanted), valueLen };
    const object = this.generate(() => this.container.session.generateKey(this.generator, template));
    return new this.Key(object, wanted.algorithm);
  }

  importKey(format: string, data: JsonWebKey | BufferSource, wanted: NewKey): CryptoKey {
    const value = readSecret(format, data);
    this.checkKeyByteLength(value.length);
    // The length follows from the data and replaces any in the request: 32 bytes make a key of 256
    // bits.
    const algorithm = { ...wanted.algorithm, length: value.length * 8 };
    return this.createKey('secret', { value }, { ...wanted, algorithm });
  }

  exportKey(format: string, key: CryptoKey): JsonWebKey | Uint8Array {
    assertFormat(format);
    // Read for both formats; 'jwk' only wraps the same bytes in base64url.
    const value = key.key.getAttribute('value');
    if (format === 'raw') return value;
    const k = toBase64url(value);
    return { kty: 'oct', k, alg: this.jwkAlgorithm(key), ext: true, key_ops: key.usages };
  }

  /**
   * Accepts any length unless a subclass overrides it. It runs before the key is created, so
   * throwing here leaves nothing on the token.
   */
  protected checkKeyByteLength(_length: number): void {}
}

function readSecret(format: string, data: JsonWebKey | BufferSource): Uint8Array {
  assertFormat(format);
  if (format === 'raw') return toBytes(data as BufferSource);
  const { k } = data as JsonWebKey;
  if (k === undefined) throw new core.OperationError('jwk.k: Cannot get required property');
  return Buffer.from(k, 'base64url');
}

function assertFormat(format: string): void {
  if (format !== 'jwk' && format !== 'raw') {
    throw new core.OperationError("format: Must be 'jwk' or 'raw'");
  }
}
