import { diffieHellman, type KeyObject, pbkdf2Sync } from 'node:crypto';
import type { ByteReader, ByteWriter } from './byte-stream';
import type { GLCKCipher } from './cipher';
import { GLCKCipherProcessor } from './cipher-processor';
import type { Kdf } from './protection';

/** What the two EC protections share: a body under a key that two EC keys agree on. */

function agree(cipher: GLCKCipher, privateKey: KeyObject, publicKey: KeyObject, kdf: Kdf): Uint8Array {
  const secret = diffieHellman({ privateKey, publicKey });
  return pbkdf2Sync(secret, kdf.salt, kdf.iterations, cipher.keyLength, 'sha256');
}

export function sealBody(
  stream: ByteWriter,
  cipher: GLCKCipher,
  [privateKey, publicKey]: [KeyObject, KeyObject],
  data: Uint8Array,
  kdf: Kdf | undefined,
): void {
  if (!kdf) throw new Error('GLCK state KDF not initialized!');
  GLCKCipherProcessor.encodeCipherBulkDataPrefix(cipher, stream);
  cipher.key = agree(cipher, privateKey, publicKey, kdf);
  cipher.initialize(true);
  stream.bytes(cipher.encrypt(data));
}

/** What the last fitting pair opens. */
export function openBody(
  stream: ByteReader,
  cipher: GLCKCipher,
  pairs: Iterable<[KeyObject, KeyObject]>,
  kdf: Kdf | undefined,
): Buffer | undefined {
  if (!kdf) throw new Error('GLCK state KDF not initialized!');
  GLCKCipherProcessor.decodeCipherBody(cipher, stream);
  const cipherText = stream.rest();
  let opened: Buffer | undefined;
  for (const [privateKey, publicKey] of pairs) {
    cipher.key = agree(cipher, privateKey, publicKey, kdf);
    cipher.initialize(false);
    opened = cipher.decrypt(cipherText) ?? opened;
  }
  return opened;
}
