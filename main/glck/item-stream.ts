import { ByteReader, ByteWriter } from './byte-stream';

/** Values under their ids, in the order in which each id came first. An id may have several. */
export type ItemMap = Map<number, Uint8Array[]>;

/** A flat run of values, each behind its id and length. */
export class GLCKNvpsProcessor {
  static encode(items: ItemMap): Buffer {
    const stream = new ByteWriter();
    for (const [id, values] of items) {
      for (const value of values) stream.number(4, id).block(4, value);
    }
    return stream.toBuffer();
  }

  static decode(bytes: Uint8Array): ItemMap {
    const stream = new ByteReader(bytes);
    const items: ItemMap = new Map();
    while (stream.left > 0) {
      const id = stream.number(4);
      if (id === 0) throw new Error('GLCKNvpsProcessor.decode(): Invalid item identifier.');
      const value = stream.block(4);
      const values = items.get(id);
      if (values) values.push(value);
      else items.set(id, [value]);
    }
    return items;
  }
}
