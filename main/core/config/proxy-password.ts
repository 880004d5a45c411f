import { createCipheriv, createDecipheriv, createHash, createHmac, randomBytes } from 'node:crypto';
import type { ProxyAuthInfo } from '../../../common/configuration';
import { PROXY_PASSWORD_PHRASE } from '../build-settings';
import { Misc } from '../misc';

/**
 * How proxy passwords are stored, exported and handed to local clients: AES-256-CBC under the SHA-256 of a key
 * text, as base64 of initialisation vector and ciphertext. The key text is the lower-case hex form of an
 * HMAC-SHA256 over an empty message.
 */

type Credentials = Pick<ProxyAuthInfo, 'userName' | 'password'>;

const IV_LENGTH = 16;

/** @param keyMaterial the identity of this computer, or the pass key of exported settings */
function deriveEncKey(keyMaterial: string, userName: string): Buffer {
  return hmacOfNothing(keyMaterial + userName + Misc.getSystemUserNames() + PROXY_PASSWORD_PHRASE);
}

export function encryptPassword({ userName, password }: Credentials, keyMaterial: string): string {
  if (!password || !userName) return '';
  return encrypt(deriveEncKey(keyMaterial, userName).toString('hex'), password);
}

export function decryptPassword({ userName, password }: Credentials, keyMaterial: string): string {
  if (!password || !userName) return '';
  return decrypt(deriveEncKey(keyMaterial, userName).toString('hex'), password);
}

/** For a local API client, which knows the phrase and chose the nonce. */
export function encryptPasswordForApi(
  { userName, password }: Credentials,
  nonce: string,
  phrase: string,
): string {
  if (!password || !userName) return '';
  return encrypt(hmacOfNothing(nonce + phrase).toString('hex'), password);
}

function encrypt(keyText: string, plainText: string): string {
  if (!keyText) return '';
  try {
    const iv = randomBytes(IV_LENGTH);
    const cipher = createCipheriv('aes-256-cbc', aesKey(keyText), iv);
    return Buffer.concat([iv, cipher.update(plainText, 'utf8'), cipher.final()]).toString('base64');
  } catch (error) {
    throw new Error(`Encryption failed: ${Misc.getErrMsg(error)}`, { cause: error });
  }
}

function decrypt(keyText: string, encrypted: string): string {
  if (!keyText) return '';
  try {
    const bytes = Misc.base64ToUint8Array(encrypted);
    const decipher = createDecipheriv('aes-256-cbc', aesKey(keyText), bytes.subarray(0, IV_LENGTH));
    const plain = Buffer.concat([decipher.update(bytes.subarray(IV_LENGTH)), decipher.final()]);
    // One wrong key in 256 leaves a valid padding: what it gives is hardly ever valid UTF-8.
    return new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(plain);
  } catch (error) {
    throw new Error(`Decryption failed: ${Misc.getErrMsg(error)}`, { cause: error });
  }
}

function hmacOfNothing(key: string): Buffer {
  return createHmac('sha256', key).digest();
}

/** The digest of the text itself, not of the bytes that its hexadecimal digits spell. */
function aesKey(keyText: string): Buffer {
  return createHash('sha256').update(keyText).digest();
}
