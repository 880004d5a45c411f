import { randomBytes, randomInt } from 'node:crypto';
import { Logger } from '../core/logger';
import { Misc } from '../core/misc';
import { P12_ENC_ALGO_DEFAULT, PKCS12 } from '../pki/pkcs12';
import { ByteReader, ByteWriter } from './byte-stream';
import { CIPHER_ID_AES_256_GCM, STREAM_ID_OMIT_IV, STREAM_ID_SPLIT_IV } from './cipher';
import type { CipherDefinition } from './cipher-processor';
import { randomPassword } from './common-utils';
import { bulkStreamToRsaKey, rsaKeyToBulkStream } from './crypt-utils';
import { decodeItems } from './decoder';
import { encodeItems, makePkcs12s } from './encoder';
import type { GLCKItems } from './items';
import { GLCKKeysets } from './keysets';
import KEYSETS_DATA from './keysets.json';
import {
  EC_SHUFFLE_STANDARD_IDENTIFIER,
  type Kdf,
  type Keysets,
  LINKED_LIST_STANDARD_IDENTIFIER,
  type ProtectionEncoder,
} from './protection';
import { GLCKProtectionHandler } from './protection-handler';

const logger = Logger.getLogger('GLCK');

const UNSIGNED_GLCK_CLIENT_HEADER = 'e2e86675ac112cdbbc9bcf476670a7caa5161e0e';
const UNSIGNED_GLCK_SERVER_HEADER = '5762c68179db33a389309c233ab61749e37abe93';
const SIGNED_GLCK_CLIENT_HEADER = 'aa659533bac35966363ad870a29f907a3d5bd3e4';
const SIGNED_GLCK_SERVER_HEADER = 'bc1a24f27d608837342108c9f3e851029537f676';
const BASE_HEADER_LENGTH = 20;

const GLCK_HEADER_VERSION = 7886;
const CUSTOM_PROTECTION_FLAG_DISABLED = 56;
const BOGUS_HEADER_DATA_COUNT = 4;
const RANDOM_PASSWORD_LENGTH = 11;

const KDF_IDENTIFIER = 4465538;
const KDF_NO_ITERATIONS_MIN = 7;
/** Exclusive. */
const KDF_NO_ITERATIONS_MAX = 9;
const KDF_SEED_LENGTH = 16;

const EPSILON_IDENTIFIER = 3309968;
const EPSILON_LENGTH = 20;

const headerCipher: CipherDefinition = { streamId: STREAM_ID_OMIT_IV, cipherId: CIPHER_ID_AES_256_GCM };
const bulkCipher: CipherDefinition = { streamId: STREAM_ID_SPLIT_IV, cipherId: CIPHER_ID_AES_256_GCM };

/**
 * Files of one private key with its certificates (".glck"). The password guards the key. All else is hidden under
 * keys that every installation has.
 */
export class GLCK {
  /** The base64 of a new container. */
  static async encode(
    data: GLCKItems,
    password: string,
    encAlgo: string = P12_ENC_ALGO_DEFAULT,
  ): Promise<string> {
    logger.debug(`encode():ENTER encAlgo=${encAlgo}`);
    // Takes longest, and most of it on other threads.
    const pkcs12s = makePkcs12s(data, password, encAlgo);
    const keysets = getKeysets();
    const kdf = generateKDF();
    const fakePassword = randomPassword(RANDOM_PASSWORD_LENGTH);
    const bulk = GLCKProtectionHandler.generate(keysets, EC_SHUFFLE_STANDARD_IDENTIFIER, bulkCipher);
    const dataHeader = encodeDataHeader(keysets, fakePassword, bulk, kdf);

    const items = encodeItems({ keysets, kdf, cipher: bulkCipher }, data, await pkcs12s);
    const innerStream = new ByteWriter();
    bulk.encodeData(innerStream, [items], kdf);
    const carrier = await bulkStreamToRsaKey(innerStream.toBuffer());
    const pkcs12 = await PKCS12.generate(carrier, fakePassword, [], encAlgo, 'latin1');
    if (!pkcs12) throw new Error("GLCK.encode():Couldn't generate P12!!");

    const file = new ByteWriter()
      .bytes(Buffer.from(UNSIGNED_GLCK_CLIENT_HEADER, 'hex'))
      .numberLE(2, dataHeader.length)
      .bytes(dataHeader, Buffer.from(pkcs12, 'base64'))
      .toBuffer();
    logger.debug('encode():LEAVE');
    return file.toString('base64');
  }

  /** Takes the base64 of a container. */
  static async decode(data: string, password: string): Promise<GLCKItems> {
    logger.debug('decode():ENTER');
    const file = new ByteReader(Misc.base64ToUint8Array(data));
    assertBaseHeader(file.take(BASE_HEADER_LENGTH).toString('hex'));
    const keysets = getKeysets();
    const dataHeader = new ByteReader(file.take(file.numberLE(2)));
    const chunks = GLCKProtectionHandler.decodeHeader(keysets, dataHeader)(dataHeader).map(readChunk);
    const last = chunks.at(-1);
    if (last?.version !== GLCK_HEADER_VERSION) {
      throw new Error('GLCK.decode():Invalid GLCK data header version!!');
    }
    const carrier = await PKCS12.parse(file.rest().toString('base64'), last.fakePassword);
    if (!carrier.success) throw new Error(`GLCK.decode():PKCS12 parse failed with error ${carrier.error}!`);
    const innerStream = rsaKeyToBulkStream(carrier.pkcs8);
    const { kdf, items } = openInnerStream(
      keysets,
      chunks.map(({ parameters }) => parameters),
      innerStream,
    );
    const result = await decodeItems(keysets, kdf, items, password);
    logger.debug('decode():LEAVE');
    return result;
  }
}

/** With other keysets no file that exists could be read. */
function getKeysets(): Keysets {
  return GLCKKeysets.getKeysets(Buffer.from(KEYSETS_DATA.join(''), 'base64'));
}

function generateKDF(): Kdf {
  return {
    iterations: randomInt(KDF_NO_ITERATIONS_MIN, KDF_NO_ITERATIONS_MAX),
    salt: randomBytes(KDF_SEED_LENGTH),
  };
}

/** Only one of its chunks names the `kdf` under which the inner stream opens. */
function encodeDataHeader(keysets: Keysets, fakePassword: string, bulk: ProtectionEncoder, kdf: Kdf): Buffer {
  const bogus = Array.from({ length: BOGUS_HEADER_DATA_COUNT }, generateKDF);
  const chunks = [...bogus, kdf].map((each) => {
    const chunk = new ByteWriter().number(2, GLCK_HEADER_VERSION).block(1, Buffer.from(fakePassword));
    chunk.number(1, CUSTOM_PROTECTION_FLAG_DISABLED);
    bulk.encodeHeaderData(chunk);
    writeKdf(chunk, each);
    // Nobody reads the rest.
    chunk.number(4, EPSILON_IDENTIFIER).block(2, randomBytes(EPSILON_LENGTH));
    writeKdf(chunk, generateKDF());
    return chunk.toBuffer();
  });
  const header = new ByteWriter();
  const list = GLCKProtectionHandler.generate(keysets, LINKED_LIST_STANDARD_IDENTIFIER, headerCipher);
  list.encodeHeaderData(header);
  list.encodeData(header, chunks);
  return header.toBuffer();
}

function writeKdf(stream: ByteWriter, { iterations, salt }: Kdf): void {
  stream.number(4, KDF_IDENTIFIER).number(4, iterations).block(2, salt);
}

function assertBaseHeader(header: string): void {
  switch (header) {
    case UNSIGNED_GLCK_CLIENT_HEADER:
    case UNSIGNED_GLCK_SERVER_HEADER:
      logger.info('decode():Got Unsigned GLCK header.');
      return;
    case SIGNED_GLCK_CLIENT_HEADER:
    case SIGNED_GLCK_SERVER_HEADER:
      throw new Error('GLCK.decode():Got signed GLCK base header, which is not supported!!');
    default:
      throw new Error('GLCK.decode():Invalid GLCK data header!!');
  }
}

function readChunk(bytes: Uint8Array) {
  const parameters = new ByteReader(bytes);
  const version = parameters.number(2);
  const fakePassword = parameters.block(1).toString('latin1');
  parameters.take(1);
  return { version, fakePassword, parameters };
}

/** Tries every chunk's parameters. One bad chunk spoils the file, even a bogus one. */
function openInnerStream(keysets: Keysets, chunks: ByteReader[], innerStream: Uint8Array) {
  let opened: { kdf: Kdf; items: Uint8Array } | undefined;
  for (const [i, chunk] of chunks.entries()) {
    logger.debug(`process():Trying header#${i}`);
    const decode = GLCKProtectionHandler.decodeHeader(keysets, chunk);
    const kdf = readKdf(chunk);
    const [items] = decode(new ByteReader(innerStream), kdf);
    if (items) opened = { kdf, items };
  }
  if (!opened) throw new Error('GLCKDecoder.process():GLCK OuterBulData decoding failed!!');
  return opened;
}

function readKdf(stream: ByteReader): Kdf {
  if (stream.number(4) !== KDF_IDENTIFIER) {
    throw new Error('GLCKDecoder.process():Invalid KDF identifier found in header!!');
  }
  const iterations = stream.number(4);
  if (iterations < KDF_NO_ITERATIONS_MIN || iterations >= KDF_NO_ITERATIONS_MAX) {
    throw new Error('GLCKDecoder.process():Invalid # of KDF iterations found in header!!');
  }
  return { iterations, salt: stream.block(2) };
}
