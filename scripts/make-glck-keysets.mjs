import { generateKeyPairSync, randomBytes, randomInt } from 'node:crypto';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { runnerImport } from 'vite';
import { root } from './setup.mjs';

/**
 * Made the keysets of the GLCK containers, once. It refuses to do so again: files that people have exported can
 * only be read with the keysets that there are.
 */

const load = async (file) => (await runnerImport(join(root, 'main/glck', file))).module;
const { ByteWriter } = await load('byte-stream.ts');
const { CIPHER_ID_AES_256_GCM, STREAM_ID_FULL_IV, STREAM_ID_OMIT_IV, STREAM_ID_SPLIT_IV } =
  await load('cipher.ts');
const { GLCKCipherProcessor } = await load('cipher-processor.ts');
const { GLCKNvpsProcessor } = await load('item-stream.ts');
const keysets = await load('keysets.ts');
const { EC_PEER_FORCE_IDENTIFIER } = await load('protection.ts');
const { GLCKProtectionHandler } = await load('protection-handler.ts');

const makeKeys = (count, type, options) =>
  Array.from({ length: count }, () => generateKeyPairSync(type, options).privateKey);
const toDer = (key) => key.export({ format: 'der', type: 'pkcs8' });
const ecKeys = (count) => makeKeys(count, 'ec', { namedCurve: 'secp224r1' });

/** The numbers here all need their length before them. */
const berNumber = (stream, value) => stream.number(1, 0x84).number(4, value);

function encrypt(cipher, bytes) {
  cipher.initialize(true);
  return cipher.encrypt(bytes);
}

function makeInnerLayer() {
  const seed = randomBytes(24);
  const parameters = { count: 32, protectionCount: 8, iterations: 100, salt: randomBytes(16), seed };
  const { others } = keysets.deriveKeys(parameters);
  const ivs = others.map(() => randomBytes(16));
  let counter = 1;
  const encipher = (keys) => {
    const entries = new ByteWriter();
    for (const key of keys) {
      const place = counter++ % others.length;
      const cipher = keysets.makeCtrCipher(STREAM_ID_OMIT_IV, others[place], ivs[place]);
      entries.block(2, encrypt(cipher, toDer(key)));
    }
    return [entries.toBuffer()];
  };
  const items = GLCKNvpsProcessor.encode(
    new Map([
      [keysets.IV_PROTECTION_LIST_IDENTIFIER, [Buffer.concat(ivs)]],
      [keysets.KEYSET_IDENTIFIERS.BETA, encipher(ecKeys(16))],
      [
        keysets.KEYSET_IDENTIFIERS.DELTA,
        encipher(makeKeys(4, 'dsa', { modulusLength: 1024, divisorLength: 160 })),
      ],
      [keysets.KEYSET_IDENTIFIERS.GAMMA, encipher(makeKeys(4, 'rsa', { modulusLength: 2048 }))],
    ]),
  );
  const described = new ByteWriter();
  for (const value of [parameters.count, 0, parameters.iterations, keysets.SHA512_ID])
    berNumber(described, value);
  described.block(1, parameters.salt).block(1, seed).number(1, 0).number(2, parameters.protectionCount);
  const block = described.toBuffer();
  return new ByteWriter().numberLE(3, block.length).bytes(block, items).toBuffer();
}

function makeMiddleLayer() {
  const keys = ecKeys(8);
  const injectionPoint = randomInt(1, keys.length + 2);
  const entries = keys.toSpliced(injectionPoint - 1, 0, ...ecKeys(1));
  const stream = new ByteWriter().number(2, injectionPoint).number(2, entries.length);
  for (const entry of entries) stream.block(3, toDer(entry));

  const kdf = { iterations: 100, salt: randomBytes(16) };
  const parameters = new ByteWriter();
  for (const value of [0, kdf.iterations, keysets.SHA256_ID]) berNumber(parameters, value);
  stream.block(3, parameters.bytes(kdf.salt).toBuffer());

  const key = randomBytes(32);
  const definition = { streamId: STREAM_ID_SPLIT_IV, cipherId: CIPHER_ID_AES_256_GCM };
  const protection = GLCKProtectionHandler.generate(
    { ALPHA: [], BETA: keys },
    EC_PEER_FORCE_IDENTIFIER,
    definition,
  );
  protection.encodeHeaderData(stream);
  const body = new ByteWriter();
  protection.encodeData(body, [key], kdf);
  stream.block(3, body.toBuffer());

  const cipher = GLCKCipherProcessor.generateCipherWithIv({ ...definition, streamId: STREAM_ID_FULL_IV });
  cipher.key = key;
  GLCKCipherProcessor.encodeCipherHeader(cipher, stream);
  return stream.bytes(encrypt(cipher, makeInnerLayer())).toBuffer();
}

const [key, iv] = [randomBytes(32), randomBytes(16)];
const content = encrypt(keysets.makeCtrCipher(STREAM_ID_FULL_IV, key, iv), makeMiddleLayer());
const lines = Buffer.concat([key, iv, content])
  .toString('base64')
  .match(/.{1,100}/g);
writeFileSync(join(root, 'main/glck/keysets.json'), `${JSON.stringify(lines, null, 2)}\n`, { flag: 'wx' });
