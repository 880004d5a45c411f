import { Integer, Null, Sequence } from 'asn1js';
import type { PrivateKeyInfo } from 'pkijs';
import { AsymmetricKeyAlgorithms } from '../../../common/algorithm-oids';
import { fromHex, octetString, positiveInteger, privateKeyInfo, toDer, toHex, toPKCS8 } from './der';
import { Key } from './key';

/** A JSON web key of an RSA key: modulus and exponent in base64 or base64url. */
export interface RSAJsonKey {
  n: string;
  e: string;
}

export class RSAPublicKey extends Key {
  publicExponent = '';
  modulusBitLength = 0;

  static create(json: RSAJsonKey): RSAPublicKey {
    const key = new RSAPublicKey();
    key.set(json);
    return key;
  }

  /** Keeps the bytes as they come. The bit length counts whole bytes, without a leading zero byte. */
  set({ n, e }: RSAJsonKey): void {
    this.modulus = toHex(Buffer.from(n, 'base64'));
    this.publicExponent = toHex(Buffer.from(e, 'base64'));
    this.modulusBitLength = 4 * this.modulus.replace(/^00/, '').length;
  }

  override getKeySize(): number {
    return this.modulusBitLength;
  }
}

/** The numbers of an RSAPrivateKey (RFC 8017) in their order, and the attributes in which a token holds them. */
const NUMBERS = {
  modulus: 'modulus',
  publicExponent: 'publicExponent',
  privateExponent: 'privateExponent',
  prime1: 'prime1',
  prime2: 'prime2',
  exponent1: 'exp1',
  exponent2: 'exp2',
  coefficient: 'coefficient',
} as const;

const NAMES = Object.keys(NUMBERS) as (keyof typeof NUMBERS)[];

export class RSAPrivateKey extends RSAPublicKey {
  privateExponent = '';
  prime1 = '';
  prime2 = '';
  exponent1 = '';
  exponent2 = '';
  coefficient = '';

  /** From what an extractable key object gives. */
  static fromP11Attribute(
    attributes: Record<(typeof NUMBERS)[keyof typeof NUMBERS], Uint8Array>,
  ): RSAPrivateKey {
    const key = new RSAPrivateKey();
    for (const name of NAMES) key[name] = toHex(attributes[NUMBERS[name]]);
    return key;
  }

  /** The RSAPrivateKey of RFC 8017 in hex. */
  value(): string {
    return toHex(toDer(this.structure()));
  }

  valueB64(): string {
    return Buffer.from(toDer(this.structure())).toString('base64');
  }

  octedValue(): string {
    return toHex(toDer(octetString(toDer(this.structure()))));
  }

  toPrivateKeyInfo(): PrivateKeyInfo {
    return privateKeyInfo(AsymmetricKeyAlgorithms.RSA.oid, new Null(), this.structure());
  }

  toPKCS8(): string {
    return toPKCS8(this.toPrivateKeyInfo());
  }

  private structure(): Sequence {
    const twoPrimes = new Integer({ value: 0 });
    return new Sequence({ value: [twoPrimes, ...NAMES.map((name) => positiveInteger(fromHex(this[name])))] });
  }
}
