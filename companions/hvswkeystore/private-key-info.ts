/*
 * Turns PKCS#8 private keys into key attributes and writes the SubjectPublicKeyInfo of
 * post-quantum public keys. parsePrivateKeyInfo first looks for a known ML-DSA or SLH-DSA
 * identifier and reads such keys with asn1js. Anything else goes to node:crypto, whose JWK export
 * fromJsonWebKey maps to RSA or EC attributes. Bytes that neither way can read end as
 * WRAPPED_KEY_INVALID.
 */
import { createPrivateKey, type JsonWebKey } from 'node:crypto';
import {
  type BaseBlock,
  BitString,
  fromBER,
  ObjectIdentifier,
  OctetString,
  Primitive,
  Sequence,
} from 'asn1js';
import { CKA, CKR, KeyType } from '../../platform/cryptoki/constants';
import { type Attributes, RSA_PUBLIC_PARTS, RSA_SECRET_PARTS, ulong } from './attributes';
import { findCurve } from './curves';
import { type ParameterSet, parameterSets } from './post-quantum';
import { Refusal } from './refusal';

/** The one element that fills `der`, or nothing. */
function readWhole(der: Uint8Array): BaseBlock | undefined {
  // asn1js reports a failed parse with offset -1, so the one comparison turns away both broken
  // input and bytes left over after the element.
  const { result, offset } = fromBER(der);
  return offset === der.length ? result : undefined;
}

const contentOf = (element: OctetString) => Buffer.from(element.valueBlock.valueHexView);

/**
 * The dot at the end matters: the arc is appended directly, as in ALGORITHMS + 17 for ML-DSA-44.
 */
const ALGORITHMS = '2.16.840.1.101.3.4.3.';

/** SubjectPublicKeyInfo of a post-quantum key: its identifier has no parameters. */
export function encodePublicKeyInfo(set: ParameterSet, publicKey: Uint8Array): Buffer {
  const algorithm = new Sequence({ value: [new ObjectIdentifier({ value: ALGORITHMS + set.arc })] });
  return Buffer.from(
    new Sequence({ value: [algorithm, new BitString({ valueHex: publicKey, unusedBits: 0 })] }).toBER(),
  );
}

/** The three forms of RFC 9881, section 6: seed, expanded key, or both. */
function parseMlDsaKey(content: Uint8Array): Attributes {
  const element = readWhole(content);
  if (element instanceof OctetString) return new Map([[CKA.VALUE, contentOf(element)]]);
  // Tag class 3 is context-specific, so this is the seed under an implicit tag [0]. It is stored
  // as CKA.SEED alone, without an expanded key.
  if (element instanceof Primitive && element.idBlock.tagClass === 3 && element.idBlock.tagNumber === 0) {
    return new Map([[CKA.SEED, Buffer.from(element.valueBlock.valueHexView)]]);
  }
  if (element instanceof Sequence) {
    const [seed, value, ...others] = element.valueBlock.value;
    if (seed instanceof OctetString && value instanceof OctetString && others.length === 0) {
      return new Map([
        [CKA.SEED, contentOf(seed)],
        [CKA.VALUE, contentOf(value)],
      ]);
    }
  }
  throw new Refusal(CKR.WRAPPED_KEY_INVALID);
}

/** The bare key of RFC 9909, or the same key in one more OCTET STRING. */
function parseSlhDsaKey(content: Uint8Array, set: ParameterSet): Attributes {
  // The length decides first, because a bare key is arbitrary bytes that might happen to parse as
  // DER. For a 128-bit set the bare key has 64 bytes, while the wrapped one has 66 with its tag
  // and length.
  const element = content.length === set.signer.lengths.secretKey ? undefined : readWhole(content);
  return new Map([[CKA.VALUE, element instanceof OctetString ? contentOf(element) : Buffer.from(content)]]);
}

/**
 * Undefined means "not a post-quantum key" and lets the caller try node:crypto. Once the
 * identifier is known, a malformed ML-DSA key throws instead.
 */
function parsePostQuantumKey(der: Uint8Array): Attributes | undefined {
  const info = readWhole(der);
  if (!(info instanceof Sequence)) return undefined;
  // The skipped first element is the version.
  const [, algorithm, privateKey] = info.valueBlock.value;
  const identifier = algorithm instanceof Sequence ? algorithm.valueBlock.value[0] : undefined;
  if (!(identifier instanceof ObjectIdentifier) || !(privateKey instanceof OctetString)) return undefined;
  const oid = identifier.valueBlock.toString();
  const set = parameterSets.find(({ arc }) => oid === ALGORITHMS + arc);
  if (!set) return undefined;
  const content = contentOf(privateKey);
  const key = set.keyType === KeyType.ML_DSA ? parseMlDsaKey(content) : parseSlhDsaKey(content, set);
  return key.set(CKA.KEY_TYPE, ulong(set.keyType)).set(CKA.PARAMETER_SET, ulong(set.number));
}

/**
 * A missing member becomes an empty buffer, not an error.
 */
const fromBase64url = (text: string | undefined) => Buffer.from(text ?? '', 'base64url');

/** The key attributes of an RSA or EC private key. */
export function fromJsonWebKey(jwk: JsonWebKey): Attributes {
  if (jwk.kty === 'EC') {
    return new Map([
      [CKA.KEY_TYPE, ulong(KeyType.EC)],
      [CKA.EC_PARAMS, findCurve(jwk.crv).params],
      [CKA.VALUE, fromBase64url(jwk.d)],
    ]);
  }
  // The keys of both tables double as JWK member names, and their values are the attribute types.
  const parts = Object.entries({ ...RSA_PUBLIC_PARTS, ...RSA_SECRET_PARTS });
  return new Map([
    [CKA.KEY_TYPE as number, ulong(KeyType.RSA)],
    ...parts.map(([name, type]) => [type, fromBase64url(jwk[name] as string)] as const),
  ]);
}

/** Key type and key attributes of a PKCS#8 PrivateKeyInfo. */
export function parsePrivateKeyInfo(der: Buffer): Attributes {
  const postQuantum = parsePostQuantumKey(der);
  if (postQuantum) return postQuantum;
  let jwk: JsonWebKey;
  try {
    jwk = createPrivateKey({ key: der, format: 'der', type: 'pkcs8' }).export({ format: 'jwk' });
  } catch {
    throw new Refusal(CKR.WRAPPED_KEY_INVALID);
  }
  // node:crypto also reads other key types, such as Ed25519, which have no mapping here.
  if (jwk.kty !== 'EC' && jwk.kty !== 'RSA') throw new Refusal(CKR.WRAPPED_KEY_INVALID);
  return fromJsonWebKey(jwk);
}
