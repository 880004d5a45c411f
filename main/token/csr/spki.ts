/*
 * Reads the public key's attributes from the token and wraps them into the structure that a
 * request carries, each key type with its own algorithm identifier and key encoding. A missing
 * attribute or an unknown key type gives undefined instead of an error. For post-quantum keys the
 * identifier depends on the signature algorithm and the key size, which are first joined into the
 * name of a variant.
 */
import * as asn1js from 'asn1js';
import * as pkijs from 'pkijs';
import { AsymmetricKeyAlgorithms } from '../../../common/algorithm-oids';
import { KeyTypeStr } from '../../../common/enums';
import type { TokenObject } from '../../../platform/cryptoki/token-object';
import { positiveInteger, toDer } from '../../pkcs11/keys/der';
import { ECPoint } from '../../pkcs11/keys/ec-point';
import { MLDSAVariant } from '../../pkcs11/keys/ml-dsa-keys';
import { SLHDSAVariant } from '../../pkcs11/keys/slh-dsa-keys';

/** The SubjectPublicKeyInfo of a key on a token; nothing when the token keeps a part of the key back. */
export function generateSPKI(
  keyType: string,
  publicKey: TokenObject,
  signAlgo: string,
  keySize: string,
): pkijs.PublicKeyInfo | undefined {
  switch (keyType) {
    case KeyTypeStr.RSA:
      return rsaKeyInfo(publicKey);
    case KeyTypeStr.ECDSA:
      return ecKeyInfo(publicKey);
    case KeyTypeStr.ML_DSA:
    case KeyTypeStr.SLH_DSA: {
      const { value } = publicKey.tryGetAttributes(['value']);
      return value && keyInfo(pqcAlgorithmOid(keyType, signAlgo, keySize), undefined, value);
    }
    default:
      return undefined;
  }
}

function rsaKeyInfo(key: TokenObject): pkijs.PublicKeyInfo | undefined {
  const { modulus, publicExponent } = key.tryGetAttributes(['modulus', 'publicExponent']);
  if (!modulus || !publicExponent) return undefined;
  // DER integers are signed: a modulus that begins with a byte of 0x80 or more needs a zero byte
  // before it, or it would read as negative.
  const numbers = [positiveInteger(modulus), positiveInteger(publicExponent)];
  const rsaPublicKey = toDer(new asn1js.Sequence({ value: numbers }));
  return keyInfo(AsymmetricKeyAlgorithms.RSA.oid, new asn1js.Null(), rsaPublicKey);
}

function ecKeyInfo(key: TokenObject): pkijs.PublicKeyInfo | undefined {
  const { paramsEC, pointEC } = key.tryGetAttributes(['paramsEC', 'pointEC']);
  const curve = paramsEC && asn1js.fromBER(paramsEC).result;
  const point = ECPoint.createFromRaw(pointEC);
  // Only a curve given by its OID will do. Parameters that spell the curve out parse as another
  // type and end here.
  if (!(curve instanceof asn1js.ObjectIdentifier) || !point.x) return undefined;
  return keyInfo(AsymmetricKeyAlgorithms.ECC.oid, curve, point.bytes());
}

function keyInfo(
  algorithmId: string,
  algorithmParams: asn1js.BaseBlock | undefined,
  key: Uint8Array,
): pkijs.PublicKeyInfo {
  // Parameters are left out altogether when there are none, as with post-quantum keys. RSA has an
  // explicit NULL in this place, and an EC key its curve.
  return new pkijs.PublicKeyInfo({
    algorithm: new pkijs.AlgorithmIdentifier({ algorithmId, ...(algorithmParams && { algorithmParams }) }),
    subjectPublicKey: new asn1js.BitString({ valueHex: new Uint8Array(key) }),
  });
}

/** One OID names a post-quantum key and its signatures. */
export function pqcAlgorithmOid(keyType: string, signAlgo: string, keySize: string): string {
  const name = resolveVariantName(signAlgo, keySize);
  return (keyType === KeyTypeStr.ML_DSA ? new MLDSAVariant(name) : new SLHDSAVariant(name)).oid;
}

/** "HASH-ML-DSA-65-SHA512" for "HASH-ML-DSA-SHA512" with a key of the set "ML-DSA-65". */
export function resolveVariantName(signAlgo: string, keySize: string): string {
  const algorithm = signAlgo.toUpperCase();
  // Without a hash the parameter set is the whole name: "ML-DSA" with the key size "ML-DSA-65"
  // gives "ML-DSA-65".
  if (algorithm === 'ML-DSA' || algorithm === 'SLH-DSA') return keySize;
  const [, family, hash] = /^HASH-(ML|SLH)-DSA-(.*)$/.exec(algorithm) ?? [];
  // Only the last part of the key size is needed here, "65" of "ML-DSA-65", as the family is
  // written out before it.
  if (family === 'ML') return `HASH-ML-DSA-${keySize.split('-').at(-1)}-${hash}`;
  // An SLH-DSA set keeps its whole name, since its last part alone doesn't tell the SHA2 sets from
  // the SHAKE ones. A name that matches no pattern comes back as it was given, in its own case.
  return family === 'SLH' ? `HASH-${keySize}-${hash}` : signAlgo;
}
