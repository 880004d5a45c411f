import { fromBER, ObjectIdentifier } from 'asn1js';
import * as core from 'webcrypto-core';
import type { TokenObject } from '../../platform/cryptoki/token-object';
import { CryptoKey, describeKey, type KeyDescription, type RequestedAlgorithm } from './crypto-key';
import { defaultAlgorithm } from './key-algorithm';

/** The kinds of keys, and what each reads from its object where the caller hasn't given it. */

/** Three bytes hold every exponent in use; tokens may put zero bytes before them. */
const EXPONENT_BYTES = 3;

export class RsaCryptoKey extends CryptoKey {
  protected override onAssign({ modulus, publicExponent }: KeyDescription): void {
    // Some tokens keep the modulus with the sign byte of a DER INTEGER.
    const start = modulus?.findIndex((byte) => byte !== 0) ?? 0;
    this.algorithm.modulusLength ??= (modulus?.subarray(start).length ?? 0) * 8;
    this.algorithm.publicExponent ??= new Uint8Array(publicExponent?.subarray(-EXPONENT_BYTES) ?? []);
  }
}

export class EcCryptoKey extends CryptoKey {
  protected override onAssign({ paramsEC }: KeyDescription): void {
    if (this.algorithm.namedCurve) return;
    const parameters = paramsEC && fromBER(paramsEC).result;
    // Other parameters than a curve's name are valid, but they name no curve.
    if (!(parameters instanceof ObjectIdentifier)) return;
    const oid = parameters.getValue();
    this.algorithm.namedCurve = core.EcCurves.find(oid)?.name ?? oid;
  }
}

class SecretCryptoKey extends CryptoKey {
  protected override onAssign({ valueLen = 0 }: KeyDescription): void {
    this.algorithm.length = valueLen * 8;
  }
}
export class HmacCryptoKey extends SecretCryptoKey {}
export class AesCryptoKey extends SecretCryptoKey {}

const KIND_BY_ALGORITHM: Record<string, typeof CryptoKey> = {
  'RSASSA-PKCS1-V1_5': RsaCryptoKey,
  'RSA-PSS': RsaCryptoKey,
  'RSA-OAEP': RsaCryptoKey,
  ECDSA: EcCryptoKey,
  ECDH: EcCryptoKey,
  HMAC: HmacCryptoKey,
  'AES-CBC': AesCryptoKey,
  'AES-ECB': AesCryptoKey,
  'AES-GCM': AesCryptoKey,
};

/** A key of the kind that its algorithm asks for. Without one it is what the key seems to be for. */
export function createCryptoKey(
  object: TokenObject,
  requested?: RequestedAlgorithm,
  usages?: KeyUsage[],
): CryptoKey {
  const said = describeKey(object);
  const algorithm = requested ?? defaultAlgorithm(said);
  const Kind = KIND_BY_ALGORITHM[algorithm.name.toUpperCase()] ?? CryptoKey;
  return new Kind(object, algorithm, usages, said);
}
