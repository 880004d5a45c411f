/*
 * Translates EC keys between the web formats and the attributes of token objects. The JSON web key
 * is the hub: raw, SPKI and PKCS#8 data are converted to it and built from it, the parts methods
 * turn it into templates for new objects, and the export methods fill it from existing ones. Each
 * route looks up its curve through findCurve, whose size in bits decides how wide the numbers are
 * written.
 */
import { BitString, Constructed, fromBER, Integer, ObjectIdentifier, OctetString, Sequence } from 'asn1js';
import * as core from 'webcrypto-core';
import { AsymmetricKeyAlgorithms } from '../../../common/algorithm-oids';
import { KeyType } from '../../../platform/cryptoki/constants';
import type { AttributeTemplate } from '../../../platform/cryptoki/template';
import { Assert } from '../assert';
import type { CryptoKey } from '../crypto-key';
import { EcCryptoKey } from '../key-kinds';
import { octetString, toDer } from '../keys/der';
import { readMember, toBase64url } from './bytes';
import type { KeyRequest } from './key-family';
import { encodePrivateKeyInfo, encodePublicKeyInfo, parseKeyInfo, parseSequence } from './key-info';
import { KeyPairs } from './key-pairs';

const { oid: id_ecPublicKey } = AsymmetricKeyAlgorithms.ECC;

export class EcCrypto extends KeyPairs {
  readonly Key = EcCryptoKey;
  readonly wrongKey = 'key: Is not EC CryptoKey';
  protected readonly keyType = KeyType.EC;
  protected readonly generator = 'EC_KEY_PAIR_GEN';
  protected readonly family = 'EC';
  protected readonly importFormats = "'jwk', 'raw', 'pkcs8' or 'spki'";
  protected readonly exportFormats = "'jwk', 'raw', pkcs8' or 'spki'";

  /** Callers may write a curve's name in any letter case. */
  override complete(algorithm: KeyRequest): KeyRequest {
    // Code that looks a curve up by its exact name, such as the table of ECDH secret lengths,
    // depends on this one spelling.
    return { ...algorithm, namedCurve: findCurve(algorithm.namedCurve).name };
  }

  exportJwkPublicKey(key: CryptoKey): JsonWebKey {
    const { pointEC } = key.key.tryGetAttributes(['pointEC']);
    if (!pointEC?.length) throw new Error('Cannot get required ECPoint attribute');
    // The attribute wraps the point in an OCTET STRING. For P-256 that is two bytes of header and
    // 65 bytes of point, and only the content goes on to toCoordinates.
    const { result } = fromBER(new Uint8Array(pointEC));
    if (!(result instanceof OctetString)) throw new Error('The ECPoint attribute is not a DER OCTET STRING');
    const { size } = findCurve(key.algorithm.namedCurve);
    return { ...describe(key), ...toCoordinates(result.valueBlock.valueHexView, size) };
  }

  exportJwkPrivateKey(key: CryptoKey): JsonWebKey {
    const { size } = findCurve(key.algorithm.namedCurve);
    // Brought to the full width of the curve: a P-256 value that the token returns with 31 bytes
    // is exported with 32.
    return { ...describe(key), d: toBase64url(fill(key.key.getAttribute('value'), size)) };
  }

  spki2jwk(raw: Uint8Array): JsonWebKey {
    const { algorithm, namedCurve, keyBytes } = parseKeyInfo(raw);
    if (algorithm !== id_ecPublicKey) throw new Error('SPKI is not EC public key');
    const { name, size } = findCurve(namedCurve);
    return { kty: 'EC', crv: name, ...toCoordinates(keyBytes, size) };
  }

  jwk2spki(jwk: JsonWebKey): Uint8Array {
    return encodePublicKeyInfo(id_ecPublicKey, curveIdentifier(jwk), this.jwk2raw(jwk));
  }

  pkcs2jwk(raw: Uint8Array): JsonWebKey {
    const { algorithm, namedCurve, keyBytes } = parseKeyInfo(raw);
    if (algorithm !== id_ecPublicKey) throw new Error('PKCS8 is not EC private key');
    // Checked ahead of findCurve, so that the error names the structure that lacks the curve.
    if (!namedCurve) {
      throw new Error('Cannot get required Named curve parameters from ASN.1 PrivateKeyInfo structure');
    }
    const { name, size } = findCurve(namedCurve);
    // The first element is the version, which isn't needed. The parameters and the public key
    // after the value are both optional, so the latter is found by its tag and not by its place.
    const [, value, ...optional] = parseSequence(keyBytes);
    if (!(value instanceof OctetString)) throw new Error('PKCS8 holds no ECPrivateKey');
    const jwk = { kty: 'EC', crv: name, d: toBase64url(value.valueBlock.valueHexView) };
    // The context tag is a wrapper, and the BIT STRING with the point is its only child.
    const point = optional.find(isPublicKey)?.valueBlock.value[0];
    // Without a public key in the structure, the result holds d but no x and y.
    return point instanceof BitString
      ? { ...jwk, ...toCoordinates(point.valueBlock.valueHexView, size) }
      : jwk;
  }

  jwk2pkcs(jwk: JsonWebKey): Uint8Array {
    // ECPrivateKey has version 1, followed by the private value.
    const structure = new Sequence({ value: [new Integer({ value: 1 }), octetString(readMember(jwk, 'd'))] });
    // The public key is optional in the structure, and jwk2raw would throw if a coordinate were
    // missing, so both must be there.
    if (jwk.x && jwk.y) {
      const point = new BitString({ valueHex: new Uint8Array(this.jwk2raw(jwk)) });
      structure.valueBlock.value.push(new Constructed({ idBlock: PUBLIC_KEY_TAG, value: [point] }));
    }
    return encodePrivateKeyInfo(id_ecPublicKey, curveIdentifier(jwk), structure);
  }

  protected override raw2jwk(raw: Uint8Array, { namedCurve }: KeyRequest): JsonWebKey {
    const { name, size } = findCurve(namedCurve);
    return { kty: 'EC', crv: name, ...toCoordinates(raw, size) };
  }

  /** The uncompressed point of SEC 1. */
  protected jwk2raw(jwk: JsonWebKey): Uint8Array {
    const { size } = findCurve(jwk.crv, 'crv');
    // Both coordinates need the full width, because a reader splits the point by length alone.
    // P-256 gives 1 + 32 + 32 = 65 bytes, P-521 gives 1 + 66 + 66 = 133.
    const [x, y] = [fill(readMember(jwk, 'x'), size), fill(readMember(jwk, 'y'), size)];
    return core.EcUtils.encodePoint({ x, y }, size);
  }

  protected describePair({ namedCurve }: KeyRequest): AttributeTemplate {
    // The DER form of the curve's object identifier, by which a token knows the curve. New pairs
    // and imported keys share this template.
    return { paramsEC: new Uint8Array(findCurve(namedCurve).raw) };
  }

  /** The caller names the curve; what the key says of its own doesn't count. */
  protected publicParts(jwk: JsonWebKey, algorithm: KeyRequest): AttributeTemplate {
    // The replaced crv also sets the width to which x and y are filled. The OCTET STRING around
    // the point is the form that exportJwkPublicKey unwraps again.
    const point = octetString(this.jwk2raw({ ...jwk, crv: algorithm.namedCurve }));
    return { ...this.describePair(algorithm), pointEC: toDer(point) };
  }

  protected privateParts(jwk: JsonWebKey, algorithm: KeyRequest): AttributeTemplate {
    return { ...this.describePair(algorithm), value: readMember(jwk, 'd') };
  }
}

/** The publicKey field of an ECPrivateKey (RFC 5915). */
const PUBLIC_KEY_TAG = { tagClass: 3, tagNumber: 1 };

/**
 * Class 3 is context-specific. The optional parameters have the same class with number 0, so the
 * number has to be compared as well.
 */
function isPublicKey(block: { idBlock: typeof PUBLIC_KEY_TAG }): block is Constructed {
  const { tagClass, tagNumber } = block.idBlock;
  return tagClass === PUBLIC_KEY_TAG.tagClass && tagNumber === PUBLIC_KEY_TAG.tagNumber;
}

/**
 * Takes a name from a web key or an algorithm, or an object identifier from a key structure. The
 * second argument only names the missing member in the error, 'crv' for web keys.
 */
function findCurve(nameOrOid: string | undefined, parameter = 'namedCurve'): core.EcCurve {
  Assert.requiredParameter(nameOrOid, parameter);
  return core.EcCurves.get(nameOrOid!);
}

function curveIdentifier({ crv }: JsonWebKey): ObjectIdentifier {
  return new ObjectIdentifier({ value: findCurve(crv, 'crv').id });
}

function describe({ algorithm, usages }: CryptoKey): JsonWebKey {
  return { kty: 'EC', crv: algorithm.namedCurve, ext: true, key_ops: usages };
}

function toCoordinates(point: Uint8Array, curveBits: number): { x: string; y: string } {
  const { x, y } = core.EcUtils.decodePoint(point, curveBits);
  return { x: toBase64url(x as Uint8Array), y: toBase64url(y as Uint8Array) };
}

/** Writers may drop the leading zero bytes of a number, or add one. */
function fill(number: Uint8Array, curveBits: number): Uint8Array<ArrayBuffer> {
  // Trimming comes first, since padding alone never shortens. For P-256, 33 bytes with a leading
  // zero and 31 bytes both become 32; for P-521 the width is 66, as 521 bits are rounded up to
  // whole bytes.
  const { getSize, padStart, trimStart } = core.EcUtils;
  return new Uint8Array(padStart(trimStart(number), getSize(curveBits)));
}
