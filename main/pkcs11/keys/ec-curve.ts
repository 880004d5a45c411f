/*
 * Maps curve names to OIDs and back, with unequal reach: three names resolve to an OID, while six
 * OIDs resolve to a name.
 */
import { ECCNamedCurves } from '../../../common/algorithm-oids';

const { secp192r1, secp224r1, P256, P384, P521, K256 } = ECCNamedCurves;

export class ECCurve {
  /** Empty for a curve on which the program makes no keys. */
  oid = '';

  constructor(public name = '') {
    this.setOid(name);
  }

  static create(name: string): ECCurve {
    return new ECCurve(name);
  }

  /**
   * Leaves `name` as it was, so a direct call can make the two fields disagree.
   */
  setOid(name: string): void {
    this.oid = [P256, P384, P521].find((curve) => curve.name === name)?.oid ?? '';
  }

  static getNameByOID(oid: string): string {
    const curves = [secp192r1, secp224r1, P256, P384, P521, K256];
    return curves.find((curve) => curve.oid === oid)?.name ?? 'UNKNOWN';
  }
}
