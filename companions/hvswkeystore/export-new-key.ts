import { createPrivateKey, type JsonWebKey, type KeyObject } from 'node:crypto';

/**
 * The numbers of a private key that `generateKeyPairSync` has just made.
 *
 * Never export such a key as JWK itself. The runtime holds the key's lock meanwhile, and takes the same lock when it
 * collects what the generator has left behind. Once in some thousand keys it collects during the export, and the whole
 * program stands still for good. A key read from bytes has a lock of its own.
 */
export function exportNewKey(privateKey: KeyObject): JsonWebKey {
  const key = privateKey.export({ format: 'der', type: 'pkcs8' });
  return createPrivateKey({ key, format: 'der', type: 'pkcs8' }).export({ format: 'jwk' });
}
