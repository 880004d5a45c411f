import { generateKeyPairSync, sign } from 'node:crypto';
import { describe, expect, it } from 'vitest';
import { ByteReader, ByteWriter } from './byte-stream';
import {
  CIPHER_ID_AES_256_CTR,
  CIPHER_ID_AES_256_GCM,
  GLCKCipher,
  STREAM_ID_OMIT_IV,
  STREAM_ID_SPLIT_IV,
} from './cipher';
import { bulkStreamToRsaKey, rsaKeyToBulkStream } from './crypt-utils';
import { GLCKKeysets } from './keysets';
import KEYSETS_DATA from './keysets.json';
import { EC_SHUFFLE_MIXED_IDENTIFIER, LINKED_LIST_STANDARD_IDENTIFIER } from './protection';
import { GLCKProtectionHandler } from './protection-handler';
import { GLCKSignatureProcessor } from './signature-sequence';

const keysets = GLCKKeysets.getKeysets(Buffer.from(KEYSETS_DATA.join(''), 'base64'));

it.each([
  { name: 'nothing', stream: [] },
  { name: 'fewer bytes than fill its numbers', stream: [1, 2, 3, 4, 5, 6] },
  { name: 'zero bytes in front', stream: [0, 0, 0, 0, 0, 0, 0, 7] },
  { name: 'bytes that look like signs', stream: Array(20).fill(0xff) },
])('an RSA key carries $name', async ({ stream }) => {
  const key = await bulkStreamToRsaKey(Uint8Array.from(stream));
  expect([...rsaKeyToBulkStream(key)]).toEqual(stream);
});

describe('the linked list', () => {
  const cipher = { streamId: STREAM_ID_OMIT_IV, cipherId: CIPHER_ID_AES_256_GCM } as const;
  const chunks = ['one', 'two', 'six'].map((text) => Buffer.from(text));
  const HEADER_LENGTH = 70;
  const ITEM_LENGTH = 3 + 16 + 4;

  function write(): Buffer {
    const encoder = GLCKProtectionHandler.generate(keysets, LINKED_LIST_STANDARD_IDENTIFIER, cipher);
    const stream = new ByteWriter();
    encoder.encodeHeaderData(stream);
    encoder.encodeData(stream, chunks);
    return stream.toBuffer();
  }

  function read(bytes: Buffer, other = keysets): string[] {
    const stream = new ByteReader(bytes);
    const opened = GLCKProtectionHandler.decodeHeader(other, stream)(stream);
    return opened.map((chunk) => Buffer.from(chunk).toString()).sort();
  }

  it('gives all chunks to a holder of its keyset, and none to others', () => {
    const bytes = write();
    expect(bytes).toHaveLength(HEADER_LENGTH + 2 + 9 * ITEM_LENGTH);
    expect(read(bytes)).toEqual(['one', 'six', 'two']);
    expect(read(bytes, { ...keysets, ALPHA: keysets.ALPHA.map((key) => key.toReversed()) })).toEqual([]);
  });

  it('ends with an error where a record leads out of the list or back', () => {
    const bytes = write();
    // The records' key stream bears changes: each of these sends the reader to another item, or to none.
    const results = Array.from({ length: 9 * 15 }, (_, i) => {
      const damaged = Buffer.from(bytes);
      damaged[HEADER_LENGTH + 2 + (1 + Math.floor(i / 15)) * ITEM_LENGTH - 4]! ^= 1 + (i % 15);
      try {
        return read(damaged).length;
      } catch (error) {
        return String(error);
      }
    });
    expect(results).toContain('Error: GLCKLinkedListProtection.decodeDataList():invalid list.');
  });

  it('refuses a list with so many IV items that nobody could try their orderings', () => {
    const [key, iv] = [Buffer.alloc(32), Buffer.alloc(16)];
    const stream = new ByteWriter().number(4, LINKED_LIST_STANDARD_IDENTIFIER);
    stream.number(4, 0).number(4, 1).number(2, 0);
    stream.number(2, STREAM_ID_OMIT_IV).number(2, CIPHER_ID_AES_256_CTR).bytes(key, iv);
    stream.number(2, STREAM_ID_OMIT_IV).number(2, CIPHER_ID_AES_256_GCM).number(2, 0);
    const index = Object.assign(new GLCKCipher(STREAM_ID_OMIT_IV, CIPHER_ID_AES_256_CTR), { key, iv });
    index.initialize(true);
    // One after the other, and each of type 0.
    for (let next = 1; next <= 20; next++) {
      const record = new ByteWriter().numberLE(3, next < 20 ? next : 0xffffff).number(1, 0);
      stream.bytes(index.encrypt(record.toBuffer(), false));
    }
    expect(() => read(stream.toBuffer())).toThrow(/too many items/);
  });
});

it('an EC protection opens under its own parameters alone', () => {
  const cipher = { streamId: STREAM_ID_SPLIT_IV, cipherId: CIPHER_ID_AES_256_GCM } as const;
  const encoder = GLCKProtectionHandler.generate(keysets, EC_SHUFFLE_MIXED_IDENTIFIER, cipher);
  const [header, body] = [new ByteWriter(), new ByteWriter()];
  encoder.encodeHeaderData(header);
  const kdf = { iterations: 7, salt: Buffer.from('salt') };
  encoder.encodeData(body, [Buffer.from('secret')], kdf);
  expect([header.toBuffer().length, body.toBuffer().length]).toEqual([96, 6 + 12 + 16]);
  const decode = GLCKProtectionHandler.decodeHeader(keysets, new ByteReader(header.toBuffer()));
  const open = (iterations: number) =>
    decode(new ByteReader(body.toBuffer()), { ...kdf, iterations }).map((data) =>
      Buffer.from(data).toString(),
    );
  expect([open(8), open(7)]).toEqual([[], ['secret']]);
});

it('a protection that nobody knows is named', () => {
  const header = new ByteReader(Buffer.from('30a554fb', 'hex'));
  expect(() => GLCKProtectionHandler.decodeHeader(keysets, header)).toThrow(
    'GLCKProtectionHandler.decodeHeader():Missing data handler, 0x30a554fb!',
  );
});

describe('a signature sequence', () => {
  const SEQUENCE = 462393322;
  const [DATA, RSA, DSA] = [892631438, 564112744, 816141563];
  const data = Buffer.from('data');
  const foreign = generateKeyPairSync('rsa', { modulusLength: 2048 }).privateKey;

  function read(id: number, ...entries: [number, Uint8Array][]): string {
    const stream = new ByteWriter().number(4, id);
    for (const [entry, content] of entries) stream.number(4, entry).block(2, content);
    return Buffer.from(GLCKSignatureProcessor.decodeSignatureSequence(keysets, stream.toBuffer())).toString();
  }

  it('gives its data when a key of the right keyset has made each signature', () => {
    const signatures: [number, Uint8Array][] = [
      [RSA, sign('sha256', data, keysets.GAMMA[3]!)],
      [DSA, sign('sha1', data, keysets.DELTA[0]!)],
    ];
    expect(read(SEQUENCE, ...signatures, [DATA, data])).toBe('data');
  });

  it.each([
    { name: 'under another id', id: 1, entry: DATA, content: data, error: /expected 0x1b8f8fea, got 0x1!/ },
    {
      name: 'with an unknown signature',
      id: SEQUENCE,
      entry: 5,
      content: data,
      error: /Invalid Signature validator/,
    },
    {
      name: 'signed by a stranger',
      id: SEQUENCE,
      entry: RSA,
      content: sign('sha256', data, foreign),
      error: /RSA_SHA256_Validate\(\):RSA Signature Verification failed!!/,
    },
  ])('$name is refused', ({ id, entry, content, error }) => {
    expect(() => read(id, [DATA, data], [entry, content])).toThrow(error);
  });
});
