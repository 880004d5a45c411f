/*
 * Reads and writes the DER that surrounds a key, not the key's own encoding. Reading goes through
 * one parser for public and private structures and yields the algorithm's identifier, a curve if
 * one is named, and the raw key bytes. Writing has a function for each structure.
 */
import { type BaseBlock, BitString, fromBER, Integer, ObjectIdentifier, OctetString, Sequence } from 'asn1js';
import type { ParsedPublicKey } from '../../pki/parsed-public-key';
import { privateKeyInfo, toDer } from '../keys/der';

/** The DER around keys: SubjectPublicKeyInfo (RFC 5280) and PrivateKeyInfo (RFC 5208). */

/** The elements of a SEQUENCE that is the whole of `der`. */
export function parseSequence(der: Uint8Array): BaseBlock[] {
  // The copy keeps the parsed blocks apart from the caller's buffer.
  const { offset, result } = fromBER(new Uint8Array(der));
  // The offset is where parsing stopped: -1 after a failure, and less than the length when bytes
  // follow the structure. Both are refused.
  if (offset !== der.length || !(result instanceof Sequence))
    throw new Error('The key is not a DER SEQUENCE');
  return result.valueBlock.value;
}

/** Either structure: a PrivateKeyInfo has its version in front, and then the same. */
export function parseKeyInfo(der: Uint8Array): ParsedPublicKey {
  const elements = parseSequence(der);
  const [algorithm, key] = elements[0] instanceof Integer ? elements.slice(1) : elements;
  // An element of another type gives an empty list, so `oid` is undefined and the check below
  // throws.
  const [oid, parameters] = algorithm instanceof Sequence ? algorithm.valueBlock.value : [];
  if (!(oid instanceof ObjectIdentifier) || !(key instanceof BitString || key instanceof OctetString)) {
    throw new Error('The DER holds no key');
  }
  // `namedCurve` is present only when the parameters are an identifier, as for EC keys; the NULL
  // of RSA keys leaves it out.
  return {
    algorithm: oid.getValue(),
    ...(parameters instanceof ObjectIdentifier && { namedCurve: parameters.getValue() }),
    keyBytes: key.valueBlock.valueHexView,
  };
}

export function encodePublicKeyInfo(oid: string, parameters: BaseBlock, key: Uint8Array): Uint8Array {
  const algorithm = new Sequence({ value: [new ObjectIdentifier({ value: oid }), parameters] });
  return toDer(new Sequence({ value: [algorithm, new BitString({ valueHex: new Uint8Array(key) })] }));
}

export function encodePrivateKeyInfo(oid: string, parameters: BaseBlock, key: BaseBlock): Uint8Array {
  return toDer(privateKeyInfo(oid, parameters, key).toSchema());
}
