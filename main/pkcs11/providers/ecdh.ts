/*
 * Computes ECDH secrets on the token. The derivation leaves a temporary secret object in the
 * session, whose value is read, cut to the requested length and copied out before the object is
 * destroyed. Key handling comes from EcCrypto through the key frame.
 */
import * as core from 'webcrypto-core';
import { EcKdf, KeyType, ObjectClass } from '../../../platform/cryptoki/constants';
import type { CryptoKey } from '../crypto-key';
import { EcdhParams } from '../params';
import { toArrayBuffer } from './bytes';
import { EcCrypto } from './ec';
import { EC_USAGES } from './ecdsa';
import { keyProvider } from './frame';

/**
 * Lengths in bytes of one coordinate: 384 bits make 48, and 521 round up to 66.
 */
const SECRET_BYTES: Record<string, number> = { 'P-384': 48, 'P-521': 66 };
const OTHER_SECRET_BYTES = 32;

export class EcdhProvider extends keyProvider(core.EcdhProvider, EcCrypto) {
  override usages = EC_USAGES;
  override namedCurves = core.EcCurves.names;

  async onDeriveBits(
    algorithm: EcdhKeyDeriveParams,
    baseKey: core.CryptoKey,
    length: number,
  ): Promise<ArrayBuffer> {
    const { session } = this.container;
    const privateKey = baseKey as CryptoKey;
    const publicData = (algorithm.public as CryptoKey).key.getAttribute('pointEC');
    const params = new EcdhParams(EcKdf.NULL, undefined, publicData);
    // The secret must be extractable and not sensitive, or its value could not be read below.
    const secret = session.deriveKey({ name: 'ECDH1_DERIVE', params }, privateKey.key, {
      token: false,
      sensitive: false,
      class: ObjectClass.SECRET_KEY,
      keyType: KeyType.GENERIC_SECRET,
      extractable: true,
      encrypt: true,
      decrypt: true,
      valueLen: SECRET_BYTES[privateKey.algorithm.namedCurve ?? ''] ?? OTHER_SECRET_BYTES,
    });
    try {
      const value = secret.getAttribute('value');
      // A P-256 secret has 256 bits, so a request for 384 fails here and isn't answered with
      // fewer.
      if (value.length * 8 < length) {
        throw new core.OperationError(`length: The secret has only ${value.length * 8} bits`);
      }
      return toArrayBuffer(value.subarray(0, length / 8));
    } finally {
      // Runs after a failure too, so that no secret object stays behind in the session.
      session.destroy(secret);
    }
  }
}
