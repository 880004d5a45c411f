/*
 * Encrypts and decrypts with RSA-OAEP on the token. `wc2pk11` describes each operation: a token
 * without the bare RSA mechanism gets the OAEP mechanism with its parameters, and any other only
 * does the RSA step, around which `encode` and `decode` do the OAEP work in this process.
 */
import * as core from 'webcrypto-core';
import { MechanismEnum } from '../../../platform/cryptoki/constants';
import type { CryptoKey } from '../crypto-key';
import { RsaOaepParams } from '../params';
import { toBytes } from './bytes';
import { cipherProvider, type Operation } from './frame';
import { hashOf, hashParameters } from './hashes';
import { decodeOaep, encodeOaep, oaepRoom } from './oaep';
import { RSA_USAGES, RsaCrypto } from './rsa';

export class RsaOaepProvider extends cipherProvider(core.RsaOaepProvider, RsaCrypto) {
  override usages = RSA_USAGES;

  /** Tokens know few hashes and labels for OAEP; with bare RSA the encoding is done here. */
  get hasRsaPkcsMechanism(): boolean {
    const { lib, handle } = this.container.session.slot;
    return lib.C_GetMechanismList(handle).includes(MechanismEnum.RSA_X_509);
  }

  protected wc2pk11(algorithm: globalThis.RsaOaepParams, key: CryptoKey, data: Uint8Array): Operation {
    const hash = hashOf(key);
    const label = algorithm.label ? toBytes(algorithm.label) : undefined;
    if (!this.hasRsaPkcsMechanism) {
      const params = new RsaOaepParams(...hashParameters(hash), label);
      return { mechanism: { name: 'RSA_PKCS_OAEP', params } };
    }
    // The encoding counts in bytes: 2048 bits are 256.
    const modulusBytes = key.algorithm.modulusLength! / 8;
    const oaep = { hash, label: label ?? new Uint8Array(), modulusBytes };
    // Covers both directions, as ciphertext may fill the whole modulus. The tighter limit for
    // plaintext is checked in `encodeOaep`. A 1024-bit key with SHA-512 has room for 128 - 128 - 2
    // = -2 bytes and fails here.
    if (data.length > modulusBytes || oaepRoom(oaep) < 0) throw new Error('Data too large');
    return {
      mechanism: 'RSA_X_509',
      encode: (message) => encodeOaep(oaep, message),
      decode: (encoded) => decodeOaep(oaep, encoded),
    };
  }
}
