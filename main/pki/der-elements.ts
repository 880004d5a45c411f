export interface DerElement {
  tag: number;
  /** With tag and length. */
  der: Uint8Array<ArrayBuffer>;
  content: Uint8Array<ArrayBuffer>;
}

/** Stands for a length that nobody knew when the element was begun. Two zero bytes end it (X.690, 8.1.3.6). */
const UNKNOWN_LENGTH = 0x80;

/**
 * The elements that lie side by side in the bytes, without a look at what is in them. For structures that are too
 * large for the toolkit. Fails when there are more than `most`.
 */
export function* derElements(bytes: Uint8Array<ArrayBuffer>, most = Infinity): Generator<DerElement> {
  let count = 0;
  for (let start = 0; start < bytes.length; ) {
    count += 1;
    if (count > most) throw new Error(`There are more than ${most} elements`);
    const contentStart = findContent(bytes, start);
    const isUnknown = bytes[start + 1] === UNKNOWN_LENGTH;
    const end = isUnknown ? findEnd(bytes, contentStart) : findNext(bytes, start);
    const content = bytes.subarray(contentStart, isUnknown ? end - 2 : end);
    yield { tag: bytes[start]!, der: bytes.subarray(start, end), content };
    start = end;
  }
}

/** A SEQUENCE of these elements for the toolkit, which reads one of unknown length too. */
export function joinElements(...elements: Uint8Array[]): Uint8Array<ArrayBuffer> {
  return new Uint8Array(Buffer.concat([Uint8Array.of(0x30, UNKNOWN_LENGTH), ...elements, new Uint8Array(2)]));
}

function findContent(bytes: Uint8Array, start: number): number {
  const shortLength = bytes[start + 1] ?? 0;
  return start + 2 + (shortLength > UNKNOWN_LENGTH ? shortLength & 0x7f : 0);
}

/** Where an element of known length ends. */
function findNext(bytes: Uint8Array, start: number): number {
  const contentStart = findContent(bytes, start);
  let length = contentStart === start + 2 ? (bytes[start + 1] ?? Infinity) : 0;
  for (let at = start + 2; at < contentStart; at++) length = 256 * length + (bytes[at] ?? Infinity);
  if (contentStart + length > bytes.length) throw new Error('Invalid ASN.1');
  return contentStart + length;
}

/** Where an element of unknown length ends, whose content begins here. Others of that kind can lie in it. */
function findEnd(bytes: Uint8Array, contentStart: number): number {
  let at = contentStart;
  for (let open = 1; open > 0; ) {
    if (at + 2 > bytes.length) throw new Error('Invalid ASN.1');
    if (bytes[at + 1] === UNKNOWN_LENGTH) {
      open += 1;
      at += 2;
    } else {
      if (bytes[at] === 0 && bytes[at + 1] === 0) open -= 1;
      at = findNext(bytes, at);
    }
  }
  return at;
}
