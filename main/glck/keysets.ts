import { createPrivateKey, type KeyObject, pbkdf2Sync } from 'node:crypto';
import { Logger } from '../core/logger';
import { ByteReader } from './byte-stream';
import {
  CIPHER_ID_AES_256_CTR,
  type GLCKCipher,
  STREAM_ID_FULL_IV,
  STREAM_ID_OMIT_IV,
  type StreamId,
} from './cipher';
import { GLCKCipherProcessor } from './cipher-processor';
import { GLCKNvpsProcessor, type ItemMap } from './item-stream';
import type { Kdf, Keysets } from './protection';
import { GLCKProtectionHandler } from './protection-handler';

const logger = Logger.getLogger('GLCKKeysets');

const IV_PROTECTION_LIST_IDENTIFIER = 514001913;
/** In the order in which their entries were enciphered. */
const KEYSET_IDENTIFIERS = { BETA: 195986710, DELTA: 736542058, GAMMA: 629108953 } as const;

const SHA256_ID = 327683;
const SHA512_ID = 327685;

export interface KeyParameters {
  /** How many keys ALPHA has. */
  count: number;
  /** How many keys protect the other keysets. */
  protectionCount: number;
  iterations: number;
  salt: Uint8Array;
  seed: Uint8Array;
}

/** Unpacks the three enciphered layers in which the program carries its keysets. */
export class GLCKKeysets {
  static getKeysets(data: Uint8Array): Keysets {
    const inner = new ByteReader(openInnerLayer(openOuterLayer(data)));
    const parameters = readKeyParameters(inner.take(inner.numberLE(3)));
    const { matching: ALPHA, others } = deriveKeys(parameters);
    const items = GLCKNvpsProcessor.decode(inner.rest());
    const ivs = new ByteReader(findItem(items, IV_PROTECTION_LIST_IDENTIFIER, 'IV data'));
    const ciphers = others.map((key) => makeCtrCipher(STREAM_ID_OMIT_IV, key, ivs.take(16)));
    let counter = 1;
    const read = (name: keyof typeof KEYSET_IDENTIFIERS) => {
      const entries = new ByteReader(
        findItem(items, KEYSET_IDENTIFIERS[name], `encoded ${name} keyset data`),
      );
      const keys: KeyObject[] = [];
      while (entries.left > 0) {
        const entry = entries.block(2);
        if (entry.length > 0) keys.push(readKey(decipher(ciphers[counter++ % ciphers.length]!, entry)));
      }
      return keys;
    };
    const keysets = { ALPHA, BETA: read('BETA'), DELTA: read('DELTA'), GAMMA: read('GAMMA') };
    const counts = Object.entries(keysets).map(([name, keys]) => `${name}=${keys.length}`);
    logger.silly(`getKeysets():${counts.join(' ')}`);
    return keysets;
  }
}

function readKey(key: Buffer): KeyObject {
  return createPrivateKey({ key, format: 'der', type: 'pkcs8' });
}

function makeCtrCipher(streamId: StreamId, key: Uint8Array, iv: Uint8Array): GLCKCipher {
  const cipher = GLCKCipherProcessor.generateCipher(streamId, CIPHER_ID_AES_256_CTR);
  return Object.assign(cipher, { key, iv });
}

function decipher(cipher: GLCKCipher, bytes: Uint8Array): Buffer {
  cipher.initialize(false);
  const plainText = cipher.decrypt(bytes);
  if (!plainText) throw new Error('GLCKKeysets.getKeysets(): AES Decryption failed!!');
  return plainText;
}

function openOuterLayer(data: Uint8Array): Buffer {
  const stream = new ByteReader(data);
  return decipher(makeCtrCipher(STREAM_ID_FULL_IV, stream.take(32), stream.take(16)), stream.rest());
}

/** Its key is protected by EC keys of its own, of which one plays no part. */
function openInnerLayer(bytes: Uint8Array): Buffer {
  const stream = new ByteReader(bytes);
  const [injectionPoint, count] = [stream.number(2), stream.number(2)];
  const keys = Array.from({ length: count }, () => stream.block(3)).toSpliced(injectionPoint - 1, 1);
  const kdf = readKdf(stream.block(3));
  const openKey = GLCKProtectionHandler.decodeHeader({ ALPHA: [], BETA: keys.map(readKey) }, stream);
  const [key] = openKey(new ByteReader(stream.block(3)), kdf);
  if (!key) throw new Error('Key data not defined!!');
  const cipher = GLCKCipherProcessor.decodeCipherHeader(stream);
  cipher.key = key;
  return decipher(cipher, stream.rest());
}

function readKdf(bytes: Uint8Array): Kdf {
  const stream = new ByteReader(bytes);
  readBerNumber(stream);
  const iterations = readBerNumber(stream);
  const hash = readBerNumber(stream);
  if (hash !== SHA256_ID) {
    throw new Error(
      `GLCKKeysets.getKeysets():Unexpected MessageDigest  algo id=${hash}, expected ${SHA256_ID}(sha-256)!`,
    );
  }
  return { iterations, salt: stream.rest() };
}

function readKeyParameters(bytes: Uint8Array): KeyParameters {
  const stream = new ByteReader(bytes);
  const count = readBerNumber(stream);
  readBerNumber(stream);
  const iterations = readBerNumber(stream);
  const hash = readBerNumber(stream);
  if (hash !== SHA512_ID) {
    throw new Error(
      `GLCKKeysets.decodeKeyParams():Unexpected MessageDigest  algo id=${hash}, expected ${SHA512_ID}(sha-512)!`,
    );
  }
  const [salt, seed] = [stream.block(1), stream.block(1)];
  stream.take(1);
  return { count, iterations, salt, seed, protectionCount: stream.number(2) };
}

/** A small number is its own byte; before a larger one stands its length with the top bit set. */
function readBerNumber(stream: ByteReader): number {
  const first = stream.number(1);
  return first < 0x80 ? first : stream.number(first & 0x7f);
}

/** A chain of keys, each made from the one before. A byte of the seed sorts them into two lists. */
function deriveKeys({ count, protectionCount, iterations, salt, seed }: KeyParameters) {
  const matching: Uint8Array[] = [];
  const others: Uint8Array[] = [];
  let key = seed;
  let step = 1;
  for (; matching.length < count || others.length < protectionCount; step++) {
    key = pbkdf2Sync(key, salt, iterations, 32, 'sha512');
    const place = step % seed.length;
    const isMatch = place === 0 || key.includes(seed[place - 1]!);
    const [list, size] = isMatch ? [matching, count] : [others, protectionCount];
    if (list.length < size) list.push(key);
  }
  logger.debug(`generateKeystream():${step - 1} steps`);
  return { matching, others };
}

function findItem(items: ItemMap, id: number, name: string): Uint8Array {
  const [value] = items.get(id) ?? [];
  if (!value) {
    throw new Error(`GLCKKeysets.getKeysets():Couldn't get ${name} while decoding the keyset stream!!`);
  }
  return value;
}
