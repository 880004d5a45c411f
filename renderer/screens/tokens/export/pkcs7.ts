import * as asn1js from 'asn1js';
import { Certificate } from 'pkijs';
import { download } from '../../../foundation/download';
import { Misc } from '../../../foundation/misc';
import { PKIUtils } from '../../../foundation/pki-utils';

const DATA = '1.2.840.113549.1.7.1';
const SIGNED_DATA = '1.2.840.113549.1.7.2';

/** A bundle of certificates in the form of a message that nobody signed (RFC 5652). */
export class PKCS7 {
  /** Takes certificates as base64, with or without armour lines; gives the base64 of the DER. */
  static generate(certs: readonly string[]): string {
    const content = new asn1js.Sequence({
      value: [
        new asn1js.Integer({ value: 1 }),
        new asn1js.Set(),
        new asn1js.Sequence({ value: [new asn1js.ObjectIdentifier({ value: DATA })] }),
        certificateSet(certs),
        new asn1js.Set(),
      ],
    });
    const message = new asn1js.Sequence({
      value: [new asn1js.ObjectIdentifier({ value: SIGNED_DATA }), tagged(content)],
    });
    return Misc.arrayBufferToBase64(message.toBER());
  }

  static download(filename: string, base64: string): void {
    download(filename, PKIUtils.b642ary(base64), 'application/x-pkcs7-certificates');
  }
}

const tagged = (value: asn1js.BaseBlock) =>
  new asn1js.Constructed({ idBlock: { tagClass: 3, tagNumber: 0 }, value: [value] });

/** The bytes of each certificate stay as they are: encoded anew, they could differ from what was signed. */
function certificateSet(certs: readonly string[]): asn1js.BaseBlock {
  const valueHex = Uint8Array.from(certs.flatMap((text) => [...readCertificate(text)]));
  const set = new asn1js.Primitive({ idBlock: { tagClass: 3, tagNumber: 0 }, valueHex });
  set.idBlock.isConstructed = true;
  return set;
}

function readCertificate(text: string): Uint8Array {
  const der = PKIUtils.b642ary(PKIUtils.removeHeader(text));
  const { offset, result } = asn1js.fromBER(der);
  // A byte behind the certificate would damage the bundle around it.
  if (offset !== der.length) throw new Error(result.error || 'This is not a certificate');
  new Certificate({ schema: result });
  return der;
}
