import { createCipheriv, createDecipheriv, randomBytes, scryptSync } from 'node:crypto';

const ALGORITHM = 'aes-256-gcm';
const NONCE_SIZE = 12;
const TAG_SIZE = 16;
export const KEY_SIZE = 32;

/** Nonce, cipher text and tag in one. `place` ties them to where they stand, so that none can be swapped. */
export function seal(key: Uint8Array, place: string, data: Uint8Array): Buffer {
  const nonce = randomBytes(NONCE_SIZE);
  const cipher = createCipheriv(ALGORITHM, key, nonce).setAAD(Buffer.from(place));
  return Buffer.concat([nonce, cipher.update(data), cipher.final(), cipher.getAuthTag()]);
}

/** What was sealed, or nothing when key, place or bytes are wrong. */
export function unseal(key: Uint8Array, place: string, sealed: Uint8Array): Buffer | undefined {
  if (sealed.length < NONCE_SIZE + TAG_SIZE) return undefined;
  const end = sealed.length - TAG_SIZE;
  const decipher = createDecipheriv(ALGORITHM, key, sealed.subarray(0, NONCE_SIZE), {
    authTagLength: TAG_SIZE,
  });
  decipher.setAAD(Buffer.from(place)).setAuthTag(sealed.subarray(end));
  try {
    return Buffer.concat([decipher.update(sealed.subarray(NONCE_SIZE, end)), decipher.final()]);
  } catch {
    return undefined;
  }
}

/** How a PIN or password becomes a key: scrypt with r = 8 and p = 1. */
export interface Stretching {
  salt: string;
  /** N of scrypt. */
  cost: number;
}

/** Whoever gets hold of the files must pay so much for each guess. */
export const GUESSING_COST = 2 ** 17;
const KEY_COST = 2 ** 10;

/** Programs give tokens PINs of 128 random bits, in hexadecimal. Nobody can guess one, and their logins are many. */
export function costOf(pin: string): number {
  return /^[0-9a-f]{32,}$/.test(pin) ? KEY_COST : GUESSING_COST;
}

export function newStretching(cost: number): Stretching {
  return { salt: randomBytes(16).toString('base64'), cost };
}

export function stretch(secret: string, { salt, cost }: Stretching): Buffer {
  const options = { N: cost, r: 8, p: 1, maxmem: 256 * cost * 8 };
  return scryptSync(Buffer.from(secret, 'utf8'), Buffer.from(salt, 'base64'), KEY_SIZE, options);
}
