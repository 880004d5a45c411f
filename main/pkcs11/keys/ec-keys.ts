import { type BaseBlock, BitString, fromBER, Integer, ObjectIdentifier, Sequence } from 'asn1js';
import type { PrivateKeyInfo } from 'pkijs';
import { AsymmetricKeyAlgorithms } from '../../../common/algorithm-oids';
import { fromHex, octetString, privateKeyInfo, tagged, toDer, toHex, toPKCS8 } from './der';
import { ECCurve } from './ec-curve';
import { ECPoint } from './ec-point';
import { Key } from './key';

const CURVES: [bits: number, ...names: string[]][] = [
  [160, 'secp160r1'],
  [192, 'secp192r1', 'prime192r1', 'ansiX9p192r1', 'brainpoolP192r1'],
  [224, 'secp224r1', 'brainpoolP224r1'],
  [256, 'P-256', 'secp256r1', 'prime256v1', 'ansiX9p256r1', 'brainpoolP256r1'],
  [256, 'K-256', 'secp256k1', 'secP256k1'],
  [384, 'P-384', 'secp384r1', 'prime384v1', 'ansiX9p384r1'],
  [521, 'P-521', 'secp521r1'],
];

/** A JSON web key of an EC key; coordinates in base64 or base64url. */
export interface ECJsonKey {
  crv: string;
  x: string;
  y: string;
}

export class ECPublicKey extends Key {
  /** Curve name. */
  crv = '';
  x = '';
  y = '';

  static create(json: ECJsonKey): ECPublicKey {
    const key = new ECPublicKey();
    key.set(json);
    return key;
  }

  set({ crv, x, y }: ECJsonKey): void {
    const point = ECPoint.create(x, y);
    this.crv = crv;
    this.x = point.x;
    this.y = point.y;
  }

  /** The uncompressed point in hex. */
  value(): string {
    return this.point();
  }

  /** The form of CKA_EC_POINT: the point in an OCTET STRING. */
  octedValue(): string {
    return toHex(toDer(octetString(fromHex(this.value()))));
  }

  override getKeySize(): number {
    return CURVES.find(([, ...names]) => names.includes(this.crv))?.[0] ?? 0;
  }

  protected point(): string {
    return `04${this.fullLength(this.x)}${this.fullLength(this.y)}`;
  }

  /** Tokens may drop leading zero bytes, encodings must have them. A curve of unknown size changes nothing. */
  protected fullLength(number: string): string {
    const digits = 2 * Math.ceil(this.getKeySize() / 8);
    return number.padStart(digits, '0').slice(-digits);
  }
}

export class ECPrivateKey extends ECPublicKey {
  /** The private scalar. */
  d = '';

  /** From what an extractable key object gives. */
  static fromP11Attribute(attributes: {
    paramsECDSA: Uint8Array;
    pointEC?: Uint8Array;
    value: Uint8Array;
  }): ECPrivateKey {
    const { result } = fromBER(new Uint8Array(attributes.paramsECDSA));
    const { x, y } = ECPoint.createFromRaw(attributes.pointEC);
    const crv = ECCurve.getNameByOID(result instanceof ObjectIdentifier ? result.getValue() : '');
    return Object.assign(new ECPrivateKey(), { crv, x, y, d: toHex(attributes.value) });
  }

  override set(json: ECJsonKey & { d?: string }): void {
    super.set(json);
    this.d = json.d ?? '';
  }

  /** The ECPrivateKey of RFC 5915 in hex. */
  override value(): string {
    return toHex(toDer(this.structure()));
  }

  toPrivateKeyInfo(): PrivateKeyInfo {
    return privateKeyInfo(AsymmetricKeyAlgorithms.ECC.oid, this.curve(), this.structure());
  }

  toPKCS8(): string {
    return toPKCS8(this.toPrivateKeyInfo());
  }

  private structure(): Sequence {
    const value: BaseBlock[] = [
      new Integer({ value: 1 }),
      octetString(fromHex(this.fullLength(this.d))),
      tagged(0, this.curve()),
    ];
    // The point is optional there, and a reader works out an absent one: better none than a wrong one.
    if (this.x) value.push(tagged(1, new BitString({ valueHex: fromHex(this.point()) })));
    return new Sequence({ value });
  }

  private curve(): ObjectIdentifier {
    const { oid } = ECCurve.create(this.crv);
    if (!oid) throw new Error(`Unsupported curve: ${this.crv}`);
    return new ObjectIdentifier({ value: oid });
  }
}
