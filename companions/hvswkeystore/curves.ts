import { CKR } from '../../platform/cryptoki/constants';
import { wrapPoint } from '../../platform/cryptoki/template';
import { Refusal } from './refusal';

const curve = (
  /** Its name in a JSON web key. */
  crv: 'P-256' | 'P-384' | 'P-521' | 'secp256k1',
  opensslName: string,
  coordinateSize: number,
  /** CKA_EC_PARAMS: the DER object identifier. */
  params: string,
) => ({ crv, opensslName, coordinateSize, params: Buffer.from(params, 'hex') });
export type Curve = ReturnType<typeof curve>;

const curves = [
  curve('P-256', 'prime256v1', 32, '06082a8648ce3d030107'),
  curve('P-384', 'secp384r1', 48, '06052b81040022'),
  curve('P-521', 'secp521r1', 66, '06052b81040023'),
  curve('secp256k1', 'secp256k1', 32, '06052b8104000a'),
];

/** By its CKA_EC_PARAMS, or by its name in a JSON web key. */
export function findCurve(wanted: Buffer | string | undefined): Curve {
  const found = curves.find(({ crv, params }) =>
    Buffer.isBuffer(wanted) ? params.equals(wanted) : crv === wanted,
  );
  if (!found) throw new Refusal(CKR.CURVE_NOT_SUPPORTED);
  return found;
}

/** The uncompressed point. Callers hand it over with or without its OCTET STRING. */
export function unwrapPoint(value: Uint8Array, { coordinateSize }: Curve): Buffer {
  const size = 1 + 2 * coordinateSize;
  const point = Buffer.from(value.subarray(-size));
  const isWhole = value.length === size || wrapPoint(point).equals(value);
  if (!isWhole || point.length !== size || point[0] !== 4) throw new Refusal(CKR.ATTRIBUTE_VALUE_INVALID);
  return point;
}
