import { createCipheriv, createDecipheriv, createHash, hkdfSync, randomBytes } from 'node:crypto';
import { Misc } from '../../core/misc';
import { parseSmallJson } from './small-json';

const CIPHER = 'aes-256-gcm';
const KEY_LENGTH = 32;
const IV_LENGTH = 16;
const TAG_LENGTH = 16;

/** Base64 of IV, ciphertext and tag. `context` is authenticated with it. */
export function seal(key: Uint8Array, context: Uint8Array, text: string): string {
  const iv = randomBytes(IV_LENGTH);
  const cipher = createCipheriv(CIPHER, key, iv, { authTagLength: TAG_LENGTH }).setAAD(context);
  const content = [cipher.update(text, 'utf8'), cipher.final()];
  return Buffer.concat([iv, ...content, cipher.getAuthTag()]).toString('base64');
}

/** The JSON value in a sealed payload. Throws for one that was made with another key or context. */
export function open(key: Uint8Array, context: Uint8Array, payload: string): unknown {
  const bytes = Misc.base64ToUint8Array(payload);
  const decipher = createDecipheriv(CIPHER, key, bytes.subarray(0, IV_LENGTH), { authTagLength: TAG_LENGTH });
  decipher.setAAD(context).setAuthTag(bytes.subarray(-TAG_LENGTH));
  const text = [decipher.update(bytes.subarray(IV_LENGTH, -TAG_LENGTH)), decipher.final()];
  return parseSmallJson(Buffer.concat(text));
}

/** HKDF of RFC 5869 with SHA-256. */
export function deriveKey(secret: Uint8Array, salt: Uint8Array, label: string): Buffer {
  return Buffer.from(hkdfSync('sha256', secret, salt, label, KEY_LENGTH));
}

/** Of the handshake's payloads. Everybody can derive it: it only tells whether both sides speak the same protocol. */
export function deriveNonceKey(nonce: Uint8Array, label: string): Buffer {
  const hash = createHash('sha256').update(nonce).digest();
  return deriveKey(Buffer.concat([nonce, hash]), hash, label);
}
