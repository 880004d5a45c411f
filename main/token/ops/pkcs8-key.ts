import { type BaseBlock, fromBER, Integer, ObjectIdentifier, OctetString, Sequence } from 'asn1js';
import * as pkijs from 'pkijs';
import type { KeyTypeStr } from '../../../common/enums';
import { getKeyTypeStrFromOid } from '../../../common/key-family';
import { Misc } from '../../core/misc';
import { MLDSAPrivateKey } from '../../pkcs11/keys/ml-dsa-keys';
import { SLHDSAPrivateKey } from '../../pkcs11/keys/slh-dsa-keys';

/** An unencrypted private key in the form of PKCS#8 (RFC 5208). */
export interface Pkcs8Key {
  der: Uint8Array<ArrayBuffer>;
  version: Integer;
  /** The OID, and what it takes to know the key's group. */
  algorithm: Sequence;
  oid: string;
  keyType: KeyTypeStr;
  /** The key in the encoding of its own kind. */
  content: Uint8Array;
}

/** Takes base64, and leaves the key inside unread. */
export function parsePkcs8(datab64: string): Pkcs8Key {
  const der = Misc.base64ToUint8Array(datab64);
  const [version, algorithm, privateKey] = childrenOf(der);
  const identifier = algorithm instanceof Sequence ? algorithm.valueBlock.value[0] : undefined;
  if (
    !(version instanceof Integer) ||
    !(algorithm instanceof Sequence) ||
    !(identifier instanceof ObjectIdentifier) ||
    !(privateKey instanceof OctetString)
  ) {
    throw new Error('The data is not a PKCS#8 private key');
  }
  const oid = identifier.getValue();
  const keyType = getKeyTypeStrFromOid(oid);
  return { der, version, algorithm, oid, keyType, content: privateKey.valueBlock.valueHexView };
}

/** The elements of a SEQUENCE; none for anything else. */
export function childrenOf(der: Uint8Array): BaseBlock[] {
  const { offset, result } = fromBER(new Uint8Array(der));
  return offset !== -1 && result instanceof Sequence ? result.valueBlock.value : [];
}

/** The field of an ECPrivateKey (RFC 5915) that repeats the curve. */
export function isCurveField({ idBlock }: BaseBlock): boolean {
  return idBlock.tagClass === 3 && idBlock.tagNumber === 0;
}

export function parseMLDSAKey({ der }: Pkcs8Key): MLDSAPrivateKey {
  return MLDSAPrivateKey.fromPrivateKeyInfo(pkijs.PrivateKeyInfo.fromBER(der));
}

export function parseSLHDSAKey({ der }: Pkcs8Key): SLHDSAPrivateKey {
  return SLHDSAPrivateKey.fromPrivateKeyInfo(pkijs.PrivateKeyInfo.fromBER(der));
}
