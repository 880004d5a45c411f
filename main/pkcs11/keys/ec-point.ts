const UNCOMPRESSED = 0x04;

/** A point of an elliptic curve by its affine coordinates, in hex. */
export class ECPoint {
  x = '';
  y = '';

  /** From base64 or base64url coordinates. */
  static create(x: string, y: string): ECPoint {
    return ECPoint.createFromKey({ x: Buffer.from(x, 'base64'), y: Buffer.from(y, 'base64') });
  }

  static createFromKey({ x, y }: { x: Uint8Array; y: Uint8Array }): ECPoint {
    const point = new ECPoint();
    point.x = Buffer.from(x).toString('hex');
    point.y = Buffer.from(y).toString('hex');
    return point;
  }

  /** From CKA_EC_POINT: a DER OCTET STRING with the uncompressed point. Anything else gives an empty point. */
  static createFromRaw(buffer: Uint8Array | undefined): ECPoint {
    const point = octetStringContent(buffer);
    if (point?.[0] !== UNCOMPRESSED) return new ECPoint();
    const size = (point.length - 1) / 2;
    return ECPoint.createFromKey({ x: point.subarray(1, 1 + size), y: point.subarray(1 + size) });
  }

  /** The uncompressed point of SEC 1 in hex. */
  value(): string {
    return `04${this.rawValue()}`;
  }

  rawValue(): string {
    return this.x + this.y;
  }

  bytes(): Uint8Array {
    return Buffer.from(this.value(), 'hex');
  }

  /** A zero byte in front keeps DER from reading a set top bit as a minus sign. */
  static normalize(data: Uint8Array, force = false): Uint8Array {
    return force || (data[0] ?? 0) > 0x7f ? Uint8Array.of(0, ...data) : data;
  }

  /** Drops the leading zero bytes that DER doesn't allow. */
  static deleteLeadingZeros<T extends Uint8Array | undefined>(data: T): T {
    let rest = data;
    while (rest?.[0] === 0 && (rest[1] ?? 0) <= 0x7f) rest = rest.subarray(1) as T;
    return rest;
  }
}

function octetStringContent(der: Uint8Array | undefined): Uint8Array | undefined {
  if (der?.[0] !== 0x04 || der[1] === undefined) return undefined;
  const lengthBytes = der[1] < 0x80 ? 0 : der[1] & 0x7f;
  if (lengthBytes > 2) return undefined;
  const start = 2 + lengthBytes;
  const length =
    lengthBytes === 0 ? der[1] : der.subarray(2, start).reduce((sum, byte) => sum * 256 + byte, 0);
  // Some tokens give the bare point, which begins with the same byte as an OCTET STRING.
  return der.length === start + length ? der.subarray(start) : undefined;
}
