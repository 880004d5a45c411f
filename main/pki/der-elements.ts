interface DerElement {
  tag: number;
  /** With tag and length. */
  der: Uint8Array<ArrayBuffer>;
  content: Uint8Array<ArrayBuffer>;
}

/**
 * The elements that lie side by side in the bytes, without a look at what is in them. For structures that are too
 * large for the toolkit.
 */
export function* derElements(bytes: Uint8Array<ArrayBuffer>): Generator<DerElement> {
  for (let start = 0; start < bytes.length; ) {
    const [tag = 0, shortLength = 0] = bytes.subarray(start, start + 2);
    const isLong = shortLength > 0x7f;
    const contentStart = start + 2 + (isLong ? shortLength & 0x7f : 0);
    const length = isLong
      ? bytes.subarray(start + 2, contentStart).reduce((sum, byte) => 256 * sum + byte, 0)
      : shortLength;
    const end = contentStart + length;
    // 0x80 stands for an unknown length, which DER doesn't have.
    if (shortLength === 0x80 || end > bytes.length) throw new Error('The bytes are no DER');
    yield { tag, der: bytes.subarray(start, end), content: bytes.subarray(contentStart, end) };
    start = end;
  }
}
