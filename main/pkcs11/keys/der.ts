import { type BaseBlock, Constructed, Integer, OctetString } from 'asn1js';
import { AlgorithmIdentifier, PrivateKeyInfo } from 'pkijs';

/** The DER pieces of which key encodings are made. */

export function toDer(block: BaseBlock): Uint8Array<ArrayBuffer> {
  return new Uint8Array(block.toBER());
}

export function toHex(bytes: Uint8Array): string {
  return Buffer.from(bytes).toString('hex');
}

/** A copy: `Buffer` keeps small byte strings in a shared pool. */
export function fromHex(hex: string): Uint8Array<ArrayBuffer> {
  return new Uint8Array(Buffer.from(hex, 'hex'));
}

export function octetString(bytes: Uint8Array): OctetString {
  return new OctetString({ valueHex: new Uint8Array(bytes) });
}

/** An element behind an explicit context tag. */
export function tagged(tagNumber: number, content: BaseBlock): Constructed {
  return new Constructed({ idBlock: { tagClass: 3, tagNumber }, value: [content] });
}

/** An INTEGER from a magnitude. DER allows no needless zero byte and reads the top bit as a sign. */
export function positiveInteger(magnitude: Uint8Array): Integer {
  const start = magnitude.findIndex((byte) => byte !== 0);
  const digits = start < 0 ? [0] : [...magnitude.subarray(start)];
  return new Integer({ valueHex: Uint8Array.from(digits[0]! > 0x7f ? [0, ...digits] : digits) });
}

/** A PKCS#8 PrivateKeyInfo (RFC 5208) without attributes. */
export function privateKeyInfo(
  oid: string,
  parameters: BaseBlock | undefined,
  key: BaseBlock,
): PrivateKeyInfo {
  const algorithm = { algorithmId: oid, ...(parameters && { algorithmParams: parameters }) };
  return new PrivateKeyInfo({
    privateKeyAlgorithm: new AlgorithmIdentifier(algorithm),
    privateKey: octetString(toDer(key)),
  });
}

/** Standard base64 of the DER. */
export function toPKCS8(info: PrivateKeyInfo): string {
  return Buffer.from(toDer(info.toSchema())).toString('base64');
}
