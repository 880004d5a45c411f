import { CKR } from '../../platform/cryptoki/constants';
import { Refusal } from './refusal';

export interface Curve {
  /** Its name in a JSON web key, and the one OpenSSL knows. */
  crv: 'P-256' | 'P-384' | 'P-521' | 'secp256k1';
  opensslName: string;
  coordinateSize: number;
  /** CKA_EC_PARAMS: the DER object identifier. */
  params: Buffer;
}

const curves: readonly Curve[] = [
  {
    crv: 'P-256',
    opensslName: 'prime256v1',
    coordinateSize: 32,
    params: Buffer.from('06082a8648ce3d030107', 'hex'),
  },
  {
    crv: 'P-384',
    opensslName: 'secp384r1',
    coordinateSize: 48,
    params: Buffer.from('06052b81040022', 'hex'),
  },
  {
    crv: 'P-521',
    opensslName: 'secp521r1',
    coordinateSize: 66,
    params: Buffer.from('06052b81040023', 'hex'),
  },
  {
    crv: 'secp256k1',
    opensslName: 'secp256k1',
    coordinateSize: 32,
    params: Buffer.from('06052b8104000a', 'hex'),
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
  const { length } = point;
  return Buffer.concat([Buffer.from(length < 0x80 ? [4, length] : [4, 0x81, length]), point]);
}

/** The uncompressed point. Callers hand it over with or without its OCTET STRING. */
export function unwrapPoint(value: Uint8Array, { coordinateSize }: Curve): Buffer {
  const size = 1 + 2 * coordinateSize;
  const point = Buffer.from(value.subarray(-size));
  const isWhole = value.length === size || wrapPoint(point).equals(value);
  if (!isWhole || point.length !== size || point[0] !== 4) throw new Refusal(CKR.ATTRIBUTE_VALUE_INVALID);
  return point;
}
