import {
  type CipherGCM,
  createCipheriv,
  createDecipheriv,
  type Decipher,
  type DecipherGCM,
} from 'node:crypto';

export const CIPHER_ID_AES_256_GCM = 12659;
export const CIPHER_ID_AES_256_CTR = 4521;

const KINDS = {
  [CIPHER_ID_AES_256_GCM]: { name: 'aes-256-gcm', ivLength: 12, tagLength: 16 },
  [CIPHER_ID_AES_256_CTR]: { name: 'aes-256-ctr', ivLength: 16, tagLength: 0 },
} as const;

export type CipherId = keyof typeof KINDS;

export function isCipherId(id: number): id is CipherId {
  return Object.hasOwn(KINDS, id);
}

/** Where the IV of a cipher travels: in its header, half there and half before the body, or nowhere. */
export const STREAM_ID_FULL_IV = 20082;
export const STREAM_ID_SPLIT_IV = 20088;
export const STREAM_ID_OMIT_IV = 20089;

const STREAM_IDS = [STREAM_ID_FULL_IV, STREAM_ID_SPLIT_IV, STREAM_ID_OMIT_IV] as const;

export type StreamId = (typeof STREAM_IDS)[number];

export function isStreamId(id: number): id is StreamId {
  return (STREAM_IDS as readonly number[]).includes(id);
}

/** One cipher with its key and IV. It serves one message after each `initialize`. */
export class GLCKCipher {
  readonly keyLength = 32;
  readonly ivLength: number;
  readonly tagLength: number;
  key?: Uint8Array;
  iv?: Uint8Array;
  /** The first half of a split IV, until the body brings the second. */
  ivHalf?: Uint8Array;
  private encryption?: CipherGCM;
  private decryption?: Decipher;

  constructor(
    readonly streamId: StreamId,
    readonly cipherId: CipherId,
  ) {
    ({ ivLength: this.ivLength, tagLength: this.tagLength } = KINDS[cipherId]);
  }

  initialize(encrypt: boolean): void {
    const { key, iv } = this;
    if (!key || !iv) {
      throw new Error('GLCKCipher.initialize():key|iv|cipherid is null, cipher cannot be initialized!!');
    }
    const { name } = KINDS[this.cipherId];
    this.encryption = encrypt ? (createCipheriv(name, key, iv) as CipherGCM) : undefined;
    this.decryption = encrypt ? undefined : createDecipheriv(name, key, iv);
  }

  /** With its tag at the end, if the cipher has one. Without `isFinal` the next call goes on in the key stream. */
  encrypt(plainText: Uint8Array, isFinal = true): Buffer {
    if (!this.encryption) throw new Error('Cipher not available for encrypt!');
    const parts = [this.encryption.update(plainText)];
    if (isFinal) parts.push(this.encryption.final());
    if (this.tagLength > 0) parts.push(this.encryption.getAuthTag());
    return Buffer.concat(parts);
  }

  /** Nothing when the tag doesn't fit. A cipher without a tag gives something under any key. */
  decrypt(cipherText: Uint8Array, isFinal = true): Buffer | undefined {
    if (!this.decryption) throw new Error('Cipher not available for decrypt!');
    const end = cipherText.length - this.tagLength;
    if (end < 0) return undefined;
    if (this.tagLength > 0) (this.decryption as DecipherGCM).setAuthTag(cipherText.subarray(end));
    const plainText = this.decryption.update(cipherText.subarray(0, end));
    if (!isFinal) return plainText;
    try {
      return Buffer.concat([plainText, this.decryption.final()]);
    } catch {
      return undefined;
    }
  }
}
