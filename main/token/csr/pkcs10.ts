import { randomUUID } from 'node:crypto';
import * as asn1js from 'asn1js';
import * as pkijs from 'pkijs';
import { toDer } from '../../pkcs11/keys/der';
import { getNonPrintableStrings } from '../../pki/names';
import type { CertRequestInfo, CertRequestRDN, RequestedExtension } from './cert-request-info';

const COMMON_NAME = '2.5.4.3';
/** PKCS#9. */
const EXTENSION_REQUEST = '1.2.840.113549.1.9.14';

/** A PKCS#10 certificate request. */
class PKCS10 extends pkijs.CertificationRequest {
  /** The DER of the part that is signed. */
  encoded(): Uint8Array<ArrayBuffer> {
    return toDer(this.encodeTBS());
  }
}

/** The request before its signature. Whoever asks for no subject gets a name that nobody else has. */
export function generateCertRequest(spki: Uint8Array<ArrayBuffer>, info: CertRequestInfo = {}): PKCS10 {
  const subject = info.subject ?? [{ oid: COMMON_NAME, type: 'UTF8String', value: randomUUID() }];
  return new PKCS10({
    version: 0,
    subject: toName(subject),
    subjectPublicKeyInfo: pkijs.PublicKeyInfo.fromBER(spki),
    attributes: info.attributes ? [toExtensionRequest(info.attributes)] : [],
  });
}

/** The toolkit itself would put all attributes into one set, which is a name of another kind. */
export function toName(attributes: CertRequestRDN[]): pkijs.RelativeDistinguishedNames {
  const sets = attributes.map(({ oid, type, value }) => {
    const attribute = new pkijs.AttributeTypeAndValue({ type: oid, value: generateValue(type, value) });
    return new asn1js.Set({ value: [attribute.toSchema()] });
  });
  return pkijs.RelativeDistinguishedNames.fromBER(toDer(new asn1js.Sequence({ value: sets })));
}

function toExtensionRequest(extensions: RequestedExtension[]): pkijs.Attribute {
  const list = extensions.map(({ oid, critical, value }) => {
    const extnValue = new Uint8Array(Buffer.from(value, 'base64')).buffer;
    return new pkijs.Extension({ extnID: oid, critical: critical === true, extnValue });
  });
  const values = [new pkijs.Extensions({ extensions: list }).toSchema()];
  return new pkijs.Attribute({ type: EXTENSION_REQUEST, values });
}

type StringType = new (parameters: { value: string }) => asn1js.BaseStringBlock;

const ANY = 0xffff;
const LATIN_1 = 0xff;
const ASCII = 0x7f;

/** Each with the last character that it has. */
const STRING_TYPES = new Map<string, [Type: StringType, last: number]>([
  ['BMPSTRING', [asn1js.BmpString, ANY]],
  ['UNIVERSALSTRING', [asn1js.UniversalString, ANY]],
  ['NUMERICSTRING', [asn1js.NumericString, ASCII]],
  ['PRINTABLESTRING', [asn1js.PrintableString, ASCII]],
  ['TELETEXSTRING', [asn1js.TeletexString, LATIN_1]],
  ['VIDEOTEXSTRING', [asn1js.VideotexString, LATIN_1]],
  ['IA5STRING', [asn1js.IA5String, ASCII]],
  ['GRAPHICSTRING', [asn1js.GraphicString, LATIN_1]],
  ['VISIBLESTRING', [asn1js.VisibleString, ASCII]],
  ['GENERALSTRING', [asn1js.GeneralString, LATIN_1]],
  ['CHARACTERSTRING', [asn1js.CharacterString, LATIN_1]],
]);

/** UTF8String for every other type, and for a text with characters that the type lacks. */
export function generateValue(type: string, value: string): asn1js.BaseStringBlock {
  const [Type, last] = STRING_TYPES.get(type.toUpperCase()) ?? [asn1js.Utf8String, ANY];
  const isFitting =
    [...value].every((character) => character.codePointAt(0)! <= last) &&
    !(Type === asn1js.PrintableString && getNonPrintableStrings(value)) &&
    !(Type === asn1js.NumericString && /[^\d ]/.test(value));
  return new (isFitting ? Type : asn1js.Utf8String)({ value });
}
