import { randomUUID } from 'node:crypto';
import * as asn1js from 'asn1js';
import * as pkijs from 'pkijs';
import { toDer } from '../../pkcs11/keys/der';
import type { CertRequestInfo, CertRequestRDN, RequestedExtension } from './cert-request-info';

const COMMON_NAME = '2.5.4.3';
/** PKCS#9. */
const EXTENSION_REQUEST = '1.2.840.113549.1.9.14';

/** A PKCS#10 certificate request. */
export class PKCS10 extends pkijs.CertificationRequest {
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

const WIDE_STRINGS = new Map<string, StringType>([
  ['BMPSTRING', asn1js.BmpString],
  ['UNIVERSALSTRING', asn1js.UniversalString],
]);

/** One byte for each character. */
const BYTE_STRINGS = new Map<string, StringType>([
  ['NUMERICSTRING', asn1js.NumericString],
  ['PRINTABLESTRING', asn1js.PrintableString],
  ['TELETEXSTRING', asn1js.TeletexString],
  ['VIDEOTEXSTRING', asn1js.VideotexString],
  ['IA5STRING', asn1js.IA5String],
  ['GRAPHICSTRING', asn1js.GraphicString],
  ['VISIBLESTRING', asn1js.VisibleString],
  ['GENERALSTRING', asn1js.GeneralString],
  ['CHARACTERSTRING', asn1js.CharacterString],
]);

/** UTF8String for every other type, and for a text that the type would garble. */
export function generateValue(type: string, value: string): asn1js.BaseStringBlock {
  const name = type.toUpperCase();
  const fitsInBytes = [...value].every((character) => character.charCodeAt(0) <= 0xff);
  const Type = WIDE_STRINGS.get(name) ?? (fitsInBytes ? BYTE_STRINGS.get(name) : undefined);
  return new (Type ?? asn1js.Utf8String)({ value });
}
