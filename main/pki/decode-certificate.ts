import * as asn1js from 'asn1js';
import * as pkijs from 'pkijs';
import { t } from '../locales';

/** The largest ones in use have a post-quantum signature of 50 KB. */
const LONGEST_CERTIFICATE = 256 * 1024;

export function decodeCertificate(der: ArrayBuffer | Uint8Array): pkijs.Certificate {
  if (der.byteLength > LONGEST_CERTIFICATE) throw new pkijs.AsnError('The certificate is too long');
  // What lies in strings of bytes costs more than all the rest, and whoever wants it decodes it himself.
  const { offset, result } = asn1js.fromBER(der, { parseEmbedded: false });
  if (offset === -1) throw new pkijs.AsnError(t('error.cert-parse-failed'));
  return new pkijs.Certificate({ schema: result });
}

const SEQUENCE = 0x30;

/** The signed part as received, so the hash is that of the certificate that its issuer signed. */
export function encodeCertificate(certificate: pkijs.Certificate): Uint8Array<ArrayBuffer> {
  const { tbsView, signatureAlgorithm, signatureValue } = certificate;
  const parts = [signatureAlgorithm.toSchema(), signatureValue].map((part) => new Uint8Array(part.toBER()));
  const valueHex = new Uint8Array(Buffer.concat([tbsView, ...parts]));
  // The toolkit's own encoder would decode the signed part once more.
  const der = new Uint8Array(new asn1js.OctetString({ valueHex }).toBER());
  der[0] = SEQUENCE;
  return der;
}
