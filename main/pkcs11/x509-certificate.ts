/*
 * Gives readable fields of an X.509 certificate, the encoded parts that describe it and a JSON
 * form. `parse` turns DER into a pkijs object, and the getters take their values from `getData()`
 * at each access rather than keeping copies.
 */
import * as pkijs from 'pkijs';
import { nameToPairs, pairsToLine } from '../pki/names';
import { CryptoCertificate, ParserError } from './crypto-certificate';

const COMMON_NAME = '2.5.4.3';

/** An X.509 certificate on a token. */
export class X509Certificate extends CryptoCertificate<pkijs.Certificate> {
  readonly type = 'x509';

  /** In hexadecimal. */
  get serialNumber(): string {
    // These are the content bytes of the integer, so a leading zero byte stays: serial 0x80 gives
    // "0080".
    return Buffer.from(this.getData().serialNumber.valueBlock.valueHexView).toString('hex');
  }

  get notBefore(): Date {
    return this.getData().notBefore.value;
  }

  get notAfter(): Date {
    return this.getData().notAfter.value;
  }

  get issuerName(): string {
    return pairsToLine(nameToPairs(this.getData().issuer));
  }

  get subjectName(): string {
    return pairsToLine(nameToPairs(this.getData().subject));
  }

  /** The first common name, or the whole subject. */
  getName(): string {
    const commonName = this.getData().subject.typesAndValues.find(({ type }) => type === COMMON_NAME);
    return commonName ? String(commonName.value.valueBlock.value) : this.subjectName;
  }

  parse(der: Uint8Array<ArrayBuffer>): pkijs.Certificate {
    try {
      return pkijs.Certificate.fromBER(der);
    } catch (cause) {
      throw new ParserError('Cannot parse X509 certificate', { cause });
    }
  }

  protected defaultLabel(): string {
    return this.getName();
  }

  /**
   * Each value is complete DER with tag and length, unlike the hexadecimal getter. Serial number 5
   * becomes the bytes 02 01 05.
   */
  protected describe({ serialNumber, subject, issuer }: pkijs.Certificate) {
    return {
      serial: new Uint8Array(serialNumber.toBER()),
      subject: new Uint8Array(subject.toSchema().toBER()),
      issuer: new Uint8Array(issuer.toSchema().toBER()),
    };
  }

  /**
   * Getters live on the prototype, where `JSON.stringify` doesn't look, so the fields are read out
   * by name.
   */
  toJSON() {
    const { publicKey, notBefore, notAfter, subjectName, issuerName, serialNumber, type, value } = this;
    const base64url = Buffer.from(value).toString('base64url');
    return { publicKey, notBefore, notAfter, subjectName, issuerName, serialNumber, type, value: base64url };
  }
}
