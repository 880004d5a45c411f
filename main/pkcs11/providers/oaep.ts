import { randomBytes } from 'node:crypto';
import { digest } from '../digest';
import { ShaCrypto } from './sha';

/** The encoding of RFC 8017, section 7.1, around a bare RSA operation. */
interface Oaep {
  /** By its WebCrypto name. */
  hash: string;
  label: Uint8Array;
  modulusBytes: number;
}

const hashBytes = (name: string) => ShaCrypto.size({ name }) / 8;

/** What fits into one block beside the encoding; less than nothing when the key is too short for it. */
export function oaepRoom({ hash, modulusBytes }: Oaep): number {
  return modulusBytes - 2 * hashBytes(hash) - 2;
}

export function encodeOaep(oaep: Oaep, message: Uint8Array): Buffer {
  const { hash, label } = oaep;
  const padding = oaepRoom(oaep) - message.length;
  if (padding < 0) throw new Error('Data too large');
  const block = Buffer.concat([digest(hash, label), Buffer.alloc(padding), Buffer.of(1), message]);
  const seed = randomBytes(hashBytes(hash));
  const maskedBlock = mask(hash, seed, block);
  return Buffer.concat([Buffer.of(0), mask(hash, maskedBlock, seed), maskedBlock]);
}

export function decodeOaep({ hash, label }: Oaep, encoded: Uint8Array): Uint8Array {
  if (encoded[0] !== 0) throw new Error('Decryption failed');
  const size = hashBytes(hash);
  const maskedBlock = encoded.subarray(1 + size);
  const seed = mask(hash, maskedBlock, encoded.subarray(1, 1 + size));
  const block = mask(hash, seed, maskedBlock);
  if (!digest(hash, label).equals(block.subarray(0, size))) throw new Error('Label hash mismatch');
  const end = block.findIndex((byte, index) => index >= size && byte !== 0);
  if (block[end] !== 1) throw new Error('Invalid padding');
  return block.subarray(end + 1);
}

/** `data` under the mask that grows from `seed`; a second time takes the mask off. */
function mask(hash: string, seed: Uint8Array, data: Uint8Array): Buffer {
  const bits = mgf1(hash, seed, data.length);
  return Buffer.from(data.map((byte, index) => byte ^ bits[index]!));
}

/** RFC 8017, appendix B.2.1. */
export function mgf1(hash: string, seed: Uint8Array, length: number): Buffer {
  const blocks = Array.from({ length: Math.ceil(length / hashBytes(hash)) }, (_, index) => {
    const counter = Buffer.alloc(4);
    counter.writeUInt32BE(index);
    return digest(hash, Buffer.concat([seed, counter]));
  });
  return Buffer.concat(blocks).subarray(0, length);
}
