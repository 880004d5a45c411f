import { randomBytes } from 'node:crypto';
import type { ByteReader, ByteWriter } from './byte-stream';
import {
  type CipherId,
  GLCKCipher,
  isCipherId,
  isStreamId,
  STREAM_ID_FULL_IV,
  STREAM_ID_OMIT_IV,
  STREAM_ID_SPLIT_IV,
  type StreamId,
} from './cipher';

/** Which cipher a layer is to use. */
export interface CipherDefinition {
  streamId: StreamId;
  cipherId: CipherId;
}

/** How a cipher travels: its ids and IV in a header, and before the body what the header leaves out of the IV. */
export class GLCKCipherProcessor {
  static generateCipher(streamId: number, cipherId: number): GLCKCipher {
    const fail = (kind: string, id: number, end: string): never => {
      throw new Error(`GLCKCipherProcessor.generateCipher():Invalid ${kind} id=0x${id.toString(16)}${end}`);
    };
    if (!isStreamId(streamId)) return fail('stream', streamId, '!!');
    if (!isCipherId(cipherId)) return fail('cipher', cipherId, '');
    return new GLCKCipher(streamId, cipherId);
  }

  /** A new cipher with an IV of its own. */
  static generateCipherWithIv({ streamId, cipherId }: CipherDefinition): GLCKCipher {
    const cipher = new GLCKCipher(streamId, cipherId);
    cipher.iv = randomBytes(cipher.ivLength);
    return cipher;
  }

  static encodeCipherHeader(cipher: GLCKCipher, stream: ByteWriter): void {
    stream.number(2, cipher.streamId).number(2, cipher.cipherId);
    if (cipher.streamId === STREAM_ID_OMIT_IV) return;
    if (!cipher.iv) throw new Error('GLCKCipherProcessor.encodeCipherHeader():IV missing');
    const isWhole = cipher.streamId === STREAM_ID_FULL_IV;
    stream.bytes(isWhole ? cipher.iv : cipher.iv.subarray(0, cipher.ivLength / 2));
  }

  static encodeCipherBulkDataPrefix(cipher: GLCKCipher, stream: ByteWriter): void {
    if (cipher.streamId !== STREAM_ID_SPLIT_IV) return;
    if (!cipher.iv) throw new Error('GLCKCipherProcessor.encodeCipherBulkDataPrefix():IV missing');
    stream.bytes(cipher.iv.subarray(cipher.ivLength / 2));
  }

  static decodeCipherHeader(stream: ByteReader): GLCKCipher {
    const cipher = GLCKCipherProcessor.generateCipher(stream.number(2), stream.number(2));
    if (cipher.streamId === STREAM_ID_FULL_IV) cipher.iv = stream.take(cipher.ivLength);
    if (cipher.streamId === STREAM_ID_SPLIT_IV) cipher.ivHalf = stream.take(cipher.ivLength / 2);
    return cipher;
  }

  static decodeCipherBody(cipher: GLCKCipher, stream: ByteReader): void {
    if (cipher.streamId !== STREAM_ID_SPLIT_IV) return;
    if (!cipher.ivHalf) throw new Error('GLCKCipherProcessor.decodeCipherBody():IVHalf missing.');
    cipher.iv = Buffer.concat([cipher.ivHalf, stream.take(cipher.ivLength / 2)]);
  }
}
