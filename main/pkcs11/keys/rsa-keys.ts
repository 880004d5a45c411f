/*
 * Holds the numbers of RSA keys as hex text and writes private keys as DER. A public record is
 * filled from a JSON web key, a private one from the attributes of a token object. The export
 * methods of the private record build the same ASN.1 sequence from its fields at each call, then
 * encode or wrap it, so the fields must be filled before an export.
 */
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
    // Node's base64 decoder takes the URL alphabet as well, so one call serves both spellings.
    this.modulus = toHex(Buffer.from(n, 'base64'));
    this.publicExponent = toHex(Buffer.from(e, 'base64'));
    // A hex digit stands for 4 bits. "0080" followed by 255 bytes loses its first "00" and leaves
    // 512 digits, which makes 2048. The modulus itself keeps the zero byte.
    this.modulusBitLength = 4 * this.modulus.replace(/^00/, '').length;
  }

  override getKeySize(): number {
    return this.modulusBitLength;
  }
}

/** The attributes of an extractable RSA key object. */
interface RSAKeyAttributes {
  modulus: Uint8Array;
  publicExponent: Uint8Array;
  privateExponent: Uint8Array;
  prime1: Uint8Array;
  prime2: Uint8Array;
  exp1: Uint8Array;
  exp2: Uint8Array;
  coefficient: Uint8Array;
}

export class RSAPrivateKey extends RSAPublicKey {
  privateExponent = '';
  prime1 = '';
  prime2 = '';
  exponent1 = '';
  exponent2 = '';
  coefficient = '';

  static fromP11Attribute(attributes: RSAKeyAttributes): RSAPrivateKey {
    // The bit length isn't among the assigned fields, so getKeySize() returns 0 for these records.
    return Object.assign(new RSAPrivateKey(), {
      modulus: toHex(attributes.modulus),
      publicExponent: toHex(attributes.publicExponent),
      privateExponent: toHex(attributes.privateExponent),
      prime1: toHex(attributes.prime1),
      prime2: toHex(attributes.prime2),
      exponent1: toHex(attributes.exp1),
      exponent2: toHex(attributes.exp2),
      coefficient: toHex(attributes.coefficient),
    });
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
    // RFC 8017 fixes this order. The fields carry no tags, so a reader tells them apart by
    // position alone.
    const numbers = [
      this.modulus,
      this.publicExponent,
      this.privateExponent,
      this.prime1,
      this.prime2,
      this.exponent1,
      this.exponent2,
      this.coefficient,
    ];
    const twoPrimes = new Integer({ value: 0 });
    // A DER INTEGER is signed. The bytes of a modulus with its top bit set would read as a
    // negative number without positiveInteger.
    return new Sequence({ value: [twoPrimes, ...numbers.map((number) => positiveInteger(fromHex(number)))] });
  }
}
