/*
 * Runs AES-CBC, AES-GCM and AES-ECB on the token. Each provider translates the caller's parameters
 * into a mechanism, and the cipher frame does the rest: it encodes the input, runs the operation
 * and decodes what was decrypted. AesCrypto supplies what the three share about their keys.
 */
import * as core from 'webcrypto-core';
import { KeyType } from '../../../platform/cryptoki/constants';
import type { CryptoKey } from '../crypto-key';
import { AesCryptoKey } from '../key-kinds';
import { AesGcm240Params, AesGcmParams } from '../params';
import { toBytes } from './bytes';
import { cipherProvider, type Operation } from './frame';
import type { KeyRequest } from './key-family';
import { SecretKeys } from './secret-keys';

const BLOCK_BYTES = 16;

class AesCrypto extends SecretKeys {
  readonly Key = AesCryptoKey;
  readonly wrongKey = 'key: Is not a PKCS11 CryptoKey';
  protected readonly keyType = KeyType.AES;
  protected readonly generator = 'AES_KEY_GEN';
  protected override readonly generationError = 'Aes: Can not generate new key';

  protected defaultLabel({ length }: Pick<KeyRequest, 'length'>): string {
    return `AES-${length}`;
  }

  protected jwkAlgorithm({ algorithm }: CryptoKey): string {
    // An AES-GCM key of 256 bits becomes A256GCM.
    return `A${algorithm.length}${algorithm.name.slice('AES-'.length)}`;
  }

  protected override checkKeyByteLength(length: number): void {
    // Counted in bytes, for keys of 128, 192 and 256 bits.
    if (![16, 24, 32].includes(length)) throw new core.OperationError('keyData: Is wrong key length');
  }
}

export class AesCbcProvider extends cipherProvider(core.AesCbcProvider, AesCrypto) {
  protected override wrongKey(): string {
    return 'Object is not an instance of PKCS#11 CryptoKey';
  }

  protected wc2pk11({ iv }: AesCbcParams): Operation {
    // This mechanism pads on the token, so no encode or decode step is given.
    return { mechanism: { name: 'AES_CBC_PAD', params: toBytes(iv) } };
  }
}

export class AesGcmProvider extends cipherProvider(core.AesGcmProvider, AesCrypto) {
  protected wc2pk11({ iv, additionalData, tagLength = 128 }: globalThis.AesGcmParams): Operation {
    const { major, minor } = this.container.module.cryptokiVersion;
    // Version 2.20 takes the older structure and 2.40 the newer. Version 3.0 qualifies by its
    // major number, though its minor is below 40.
    const Params = major > 2 || (major === 2 && minor >= 40) ? AesGcm240Params : AesGcmParams;
    // Undefined, unlike null, lets the constructor's default of no additional data apply.
    const data = additionalData ? toBytes(additionalData) : undefined;
    return { mechanism: { name: 'AES_GCM', params: new Params(toBytes(iv), data, tagLength) } };
  }
}

/** Tokens have no padding for this mode, so it is done here (RFC 5652, section 6.3). */
export class AesEcbProvider extends cipherProvider(core.AesEcbProvider, AesCrypto) {
  protected wc2pk11(): Operation {
    return { mechanism: 'AES_ECB', encode: addPadding, decode: removePadding };
  }
}

function addPadding(data: Uint8Array): Uint8Array {
  // Gives 1 to 16: 20 bytes get 12 more, and 16 bytes get a whole block, so the last byte tells
  // the count in every case.
  const count = BLOCK_BYTES - (data.length % BLOCK_BYTES);
  return Buffer.concat([data, Buffer.alloc(count, count)]);
}

function removePadding(data: Uint8Array): Uint8Array {
  // The last byte is the count: 32 bytes that end in 12 give back 20. The lower bound of 0 is
  // needed because subarray counts a negative end from the back; empty data stays empty.
  return data.subarray(0, Math.max(0, data.length - (data.at(-1) ?? 0)));
}
