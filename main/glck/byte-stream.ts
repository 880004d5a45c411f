/** Reads numbers and byte runs one after another. Numbers are big-endian unless their method says otherwise. */
export class ByteReader {
  private readonly bytes: Buffer;
  private position = 0;

  constructor(bytes: Uint8Array) {
    this.bytes = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length);
  }

  get left(): number {
    return this.bytes.length - this.position;
  }

  take(length: number): Buffer {
    if (length > this.left) throw new Error(`Read past the end: ${length} bytes wanted, ${this.left} left`);
    this.position += length;
    return this.bytes.subarray(this.position - length, this.position);
  }

  rest(): Buffer {
    return this.take(this.left);
  }

  number(width: number): number {
    return this.take(width).readUIntBE(0, width);
  }

  numberLE(width: number): number {
    return this.take(width).readUIntLE(0, width);
  }

  /** Bytes behind their length. */
  block(lengthWidth: number): Buffer {
    return this.take(this.number(lengthWidth));
  }
}

/** The counterpart of `ByteReader`. A number too large for its width throws. */
export class ByteWriter {
  private readonly parts: Uint8Array[] = [];

  bytes(...parts: Uint8Array[]): this {
    this.parts.push(...parts);
    return this;
  }

  number(width: number, value: number): this {
    const bytes = Buffer.alloc(width);
    bytes.writeUIntBE(value, 0, width);
    return this.bytes(bytes);
  }

  numberLE(width: number, value: number): this {
    const bytes = Buffer.alloc(width);
    bytes.writeUIntLE(value, 0, width);
    return this.bytes(bytes);
  }

  block(lengthWidth: number, content: Uint8Array): this {
    return this.number(lengthWidth, content.length).bytes(content);
  }

  toBuffer(): Buffer {
    return Buffer.concat(this.parts);
  }
}
