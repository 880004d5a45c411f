import { randomBytes, randomInt } from 'node:crypto';
import { Misc } from '../core/misc';
import type { ByteReader } from './byte-stream';
import { CIPHER_ID_AES_256_CTR, type GLCKCipher, STREAM_ID_OMIT_IV } from './cipher';
import { GLCKCipherProcessor } from './cipher-processor';
import { drawFromUpperHalf, getPerms, shuffle } from './common-utils';
import { LINKED_LIST_STANDARD_IDENTIFIER, type Protection } from './protection';

const IV_MARKER = 0;
const CHAFF_MARKER = 1;
const DATA_MARKER = 2;

const CHAFF_COUNT = 4;
const IV_COUNT = 2;

/** Stands in the record of the last item. */
const TERMINATOR = 0xffffff;
const RECORD_LENGTH = 4;
const START_INDEX_END = 32768;

/** Far above the 170 of a file of ours: each one more IV item multiplies them. */
const MAX_TRIALS = 20_000;

interface Item {
  type: number;
  chunk: Uint8Array;
}

/**
 * Hides chunks of equal length in a shuffled list, among items of random bytes. Some of these make the IV. An
 * encrypted record beside each item tells what it is, and which one comes next.
 */
export const linkedListProtection: Protection = {
  generate({ ALPHA }, { streamId, cipherId }) {
    const startIndex = randomInt(START_INDEX_END);
    const index = GLCKCipherProcessor.generateCipher(STREAM_ID_OMIT_IV, CIPHER_ID_AES_256_CTR);
    const [indexKey, indexIv] = [randomBytes(index.keyLength), randomBytes(index.ivLength)];
    Object.assign(index, { key: indexKey, iv: indexIv });
    const bulk = GLCKCipherProcessor.generateCipher(streamId, cipherId);
    return {
      encodeHeaderData(stream) {
        stream.number(4, LINKED_LIST_STANDARD_IDENTIFIER);
        // One below the half in which the key lies.
        stream.number(4, ALPHA.length / 2 - 1).number(4, ALPHA.length);
        stream.number(2, startIndex);
        GLCKCipherProcessor.encodeCipherHeader(index, stream);
        stream.bytes(indexKey, indexIv);
        GLCKCipherProcessor.encodeCipherHeader(bulk, stream);
      },
      encodeData(stream, chunks) {
        bulk.key = drawFromUpperHalf(ALPHA);
        const items = shuffle(makeItems(bulk, chunks));
        const records = makeRecords(index, items, startIndex);
        stream.number(2, items[0]!.chunk.length);
        GLCKCipherProcessor.encodeCipherBulkDataPrefix(bulk, stream);
        for (const [i, { chunk }] of items.entries()) stream.bytes(chunk, records[i]!);
      },
    };
  },

  decodeHeader({ ALPHA }, stream) {
    const [firstKey, keyEnd, startIndex] = [stream.number(4), stream.number(4), stream.number(2)];
    const index = GLCKCipherProcessor.decodeCipherHeader(stream);
    index.key = stream.take(index.keyLength);
    index.iv = stream.take(index.ivLength);
    const bulk = GLCKCipherProcessor.decodeCipherHeader(stream);
    return (body) => {
      const chunkLength = body.number(2);
      GLCKCipherProcessor.decodeCipherBody(bulk, body);
      const items = walk(index, body, chunkLength, startIndex);
      const chunksOf = (wanted: number) =>
        items.filter(({ type }) => type === wanted).map(({ chunk }) => chunk);
      const [ivItems, data] = [chunksOf(IV_MARKER), chunksOf(DATA_MARKER)];
      const orderings = ivItems.reduce((product, _, i) => product * (i + 1), 1);
      // Even without data the orderings alone could fill the memory.
      if (orderings * Math.max(data.length * (keyEnd - firstKey), 1) > MAX_TRIALS) {
        throw new Error('GLCKLinkedListProtection.decodeDataList():too many items.');
      }
      const opened: Uint8Array[] = [];
      for (const ordering of getPerms(ivItems)) {
        bulk.iv = deriveIv(bulk, ordering);
        for (const chunk of data) {
          for (let key = firstKey; key < keyEnd; key++) {
            bulk.key = ALPHA[key];
            bulk.initialize(false);
            const plainText = bulk.decrypt(chunk);
            if (plainText) opened.push(plainText);
          }
        }
      }
      return opened;
    };
  },
};

function makeItems(bulk: GLCKCipher, chunks: readonly Uint8Array[]): Item[] {
  const length = chunks[0]!.length + bulk.tagLength;
  const fill = (type: number, count: number): Item[] =>
    Array.from({ length: count }, () => ({ type, chunk: randomBytes(length) }));
  const ivItems = fill(IV_MARKER, IV_COUNT);
  const ivChunks = ivItems.map(({ chunk }) => chunk);
  bulk.iv = deriveIv(bulk, ivChunks);
  const data = chunks.map((plainText): Item => {
    if (plainText.length + bulk.tagLength !== length) {
      throw new Error('GLCKLinkedListProtection.encodeData(): Inconsistent data item length found!!');
    }
    bulk.initialize(true);
    return { type: DATA_MARKER, chunk: bulk.encrypt(plainText) };
  });
  return [...fill(CHAFF_MARKER, CHAFF_COUNT), ...ivItems, ...data];
}

function deriveIv({ ivLength }: GLCKCipher, ivItems: Uint8Array[]): Uint8Array {
  return Misc.calcSHA256(Buffer.concat(ivItems)).subarray(0, ivLength);
}

/** The record of each item, in the order of the list. They are encrypted as one stream, in the order of visits. */
function makeRecords(index: GLCKCipher, items: Item[], startIndex: number): Uint8Array[] {
  const start = startIndex % items.length;
  const visits = [start, ...shuffle([...items.keys()].filter((position) => position !== start))];
  const records: Uint8Array[] = [];
  index.initialize(true);
  for (const [visit, position] of visits.entries()) {
    const record = Buffer.alloc(RECORD_LENGTH);
    record.writeUIntLE(visits[visit + 1] ?? TERMINATOR, 0, 3);
    record[3] = visit ^ position ^ items[position]!.type;
    records[position] = index.encrypt(record, false);
  }
  return records;
}

/** The items that the records lead to, in that order. */
function walk(index: GLCKCipher, body: ByteReader, chunkLength: number, startIndex: number): Item[] {
  const list: { chunk: Uint8Array; record: Uint8Array }[] = [];
  while (body.left > 0) list.push({ chunk: body.take(chunkLength), record: body.take(RECORD_LENGTH) });
  const items = new Map<number, Item>();
  index.initialize(false);
  for (let position = startIndex % list.length; position !== TERMINATOR; ) {
    const item = list[position];
    // Only a damaged file leads out of the list or in circles.
    if (!item || items.has(position)) {
      throw new Error('GLCKLinkedListProtection.decodeDataList():invalid list.');
    }
    const record = index.decrypt(item.record, false);
    if (!record) throw new Error('GLCKLinkedListProtection.decodeDataList():decryption failed.');
    const type = record[3]! ^ ((position ^ items.size) & 0xff);
    items.set(position, { type, chunk: item.chunk });
    position = record.readUIntLE(0, 3);
  }
  return [...items.values()];
}
