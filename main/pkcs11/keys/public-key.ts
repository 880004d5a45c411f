import * as pkijs from 'pkijs';
import { ECCNamedCurves } from '../../../common/algorithm-oids';
import { KeyTypeStr } from '../../../common/enums';
import { getKeyTypeStrFromOid } from '../../../common/key-family';
import type { ParsedPublicKey } from '../../pki/parsed-public-key';
import { type ECJsonKey, ECPublicKey } from './ec-keys';
import type { Key } from './key';
import { MLDSAPublicKey } from './ml-dsa-keys';
import { type RSAJsonKey, RSAPublicKey } from './rsa-keys';
import { SLHDSAPublicKey } from './slh-dsa-keys';

const { secp192r1, secp224r1, K256 } = ECCNamedCurves;

// The toolkit reads no point on a curve that it doesn't know. Lengths of a coordinate in bytes.
for (const [{ name, oid }, length] of [
  [secp192r1, 24],
  [secp224r1, 28],
  [K256, 32],
] as const) {
  pkijs.ECNamedCurves.register(name, oid, length);
}

type Factory = (spki: ParsedPublicKey) => Key | undefined;

const FACTORIES: Record<KeyTypeStr, Factory | undefined> = {
  [KeyTypeStr.RSA]: ({ keyBytes }) =>
    RSAPublicKey.create(pkijs.RSAPublicKey.fromBER(new Uint8Array(keyBytes)).toJSON() as RSAJsonKey),
  [KeyTypeStr.ECDSA]: ({ namedCurve, keyBytes }) => {
    if (!namedCurve) return undefined;
    const schema = new Uint8Array(keyBytes);
    return ECPublicKey.create(new pkijs.ECPublicKey({ namedCurve, schema }).toJSON() as ECJsonKey);
  },
  [KeyTypeStr.ML_DSA]: (spki) => new MLDSAPublicKey(spki),
  [KeyTypeStr.SLH_DSA]: (spki) => new SLHDSAPublicKey(spki),
  [KeyTypeStr.DSA]: undefined,
  [KeyTypeStr.UNKNOWN]: undefined,
};

/** The record of a certificate's key: nothing for a family that has none, an error for a malformed key. */
export function createPublicKey(spki: ParsedPublicKey): Key | undefined {
  return FACTORIES[getKeyTypeStrFromOid(spki.algorithm)]?.(spki);
}
