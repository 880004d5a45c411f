import { p256, p384, p521 } from '@noble/curves/nist.js';
import { secp256k1 } from '@noble/curves/secp256k1.js';
import { fromBER, OctetString } from 'asn1js';
import { CKR } from '../../platform/cryptoki/constants';
import { Refusal } from './refusal';

export interface Curve {
  /** Its name in a JSON web key, and the one OpenSSL knows. */
  crv: string;
  opensslName: string;
  coordinateSize: number;
  /** CKA_EC_PARAMS: the DER object identifier. */
  params: Buffer;
  /** Signs and checks a digest that the caller made, which node:crypto doesn't offer. */
  digestSigner: typeof p256;
}

const curves: readonly Curve[] = [
  {
    crv: 'P-256',
    opensslName: 'prime256v1',
    coordinateSize: 32,
    params: Buffer.from('06082a8648ce3d030107', 'hex'),
    digestSigner: p256,
  },
  {
    crv: 'P-384',
    opensslName: 'secp384r1',
    coordinateSize: 48,
    params: Buffer.from('06052b81040022', 'hex'),
    digestSigner: p384,
  },
  {
    crv: 'P-521',
    opensslName: 'secp521r1',
    coordinateSize: 66,
    params: Buffer.from('06052b81040023', 'hex'),
    digestSigner: p521,
  },
  {
    crv: 'secp256k1',
    opensslName: 'secp256k1',
    coordinateSize: 32,
    params: Buffer.from('06052b8104000a', 'hex'),
    digestSigner: secp256k1,
  },
];

export function findCurve(params: Buffer): Curve {
  const curve = curves.find((each) => each.params.equals(params));
  if (!curve) throw new Refusal(CKR.CURVE_NOT_SUPPORTED);
  return curve;
}

export function findCurveByName(crv: string | undefined): Curve {
  const curve = curves.find((each) => each.crv === crv);
  if (!curve) throw new Refusal(CKR.CURVE_NOT_SUPPORTED);
  return curve;
}

/** CKA_EC_POINT: the uncompressed point in a DER OCTET STRING. */
export function wrapPoint(point: Uint8Array): Buffer {
  return Buffer.from(new OctetString({ valueHex: point }).toBER());
}

/** The uncompressed point. Callers hand it over with or without its OCTET STRING. */
export function unwrapPoint(value: Uint8Array, { coordinateSize }: Curve): Buffer {
  const size = 1 + 2 * coordinateSize;
  let point = Buffer.from(value);
  if (point.length !== size) {
    const { result, offset } = fromBER(value);
    if (offset !== value.length || !(result instanceof OctetString)) {
      throw new Refusal(CKR.ATTRIBUTE_VALUE_INVALID);
    }
    point = Buffer.from(result.valueBlock.valueHexView);
  }
  if (point.length !== size || point[0] !== 4) throw new Refusal(CKR.ATTRIBUTE_VALUE_INVALID);
  return point;
}
