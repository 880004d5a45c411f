import * as asn1js from 'asn1js';
import * as pkijs from 'pkijs';
import { Logger } from '../core/logger';
import { Misc } from '../core/misc';
import { Certificate } from './certificate';
import { cryptoEngine } from './crypto-engine';
import { decodeCertificate } from './decode-certificate';

/** Who signed a SignedData, and whether the signature is theirs. */

const logger = Logger.getLogger('CMS');

const ID_CONTENT_TYPE = '1.2.840.113549.1.9.3';

export function extractCertificates({ certificates = [] }: pkijs.SignedData): Certificate[] {
  return certificates.map((certificate) => {
    if (certificate instanceof pkijs.Certificate) return Certificate.convert(certificate);
    throw new Error('The certificate set holds an entry that is not an X.509 certificate');
  });
}

/** The certificate that the signer info names, if it is among the given ones. */
export function extractSignerCert(
  { version, sid }: pkijs.SignerInfo,
  certificates: readonly Certificate[],
): Certificate | undefined {
  if (version !== 1 && version !== 3) throw new Error(`Unsupported SignerInfo version: ${version}`);
  const signer = version === 1 ? byIssuer(sid, certificates) : byKeyIdentifier(sid, certificates);
  if (!signer) logger.warn('extractSignerCert():Signer certificate not found');
  return signer;
}

function byIssuer(sid: unknown, certificates: readonly Certificate[]): Certificate | undefined {
  if (!(sid instanceof pkijs.IssuerAndSerialNumber)) return undefined;
  const serial = Certificate.parseSerial(sid.serialNumber);
  const issuer = Certificate.parseRDN(sid.issuer);
  return certificates.find((certificate) => certificate.serial === serial && certificate.issuer === issuer);
}

function byKeyIdentifier(sid: unknown, certificates: readonly Certificate[]): Certificate | undefined {
  // [0] IMPLICIT holds the bytes themselves; some encoders put an OCTET STRING into it.
  const block = sid instanceof asn1js.Constructed ? sid.valueBlock.value[0] : sid;
  if (!(block instanceof asn1js.Primitive || block instanceof asn1js.OctetString)) return undefined;
  const identifier = Misc.uint8ArrayToHexString(block.valueBlock.valueHexView);
  if (!identifier) return undefined;
  return certificates.find((certificate) => certificate.getSubjectKeyIdentifier() === identifier);
}

/**
 * Verifies a signature with the key of exactly this certificate, the one whose chain is checked too. `stamped`
 * is what a time stamp must cover.
 */
export async function verifySignerInfo(
  signedData: pkijs.SignedData,
  signerInfo: pkijs.SignerInfo,
  signer: Certificate,
  stamped?: ArrayBuffer,
): Promise<boolean> {
  assertSignedAsContent(signedData, signerInfo);
  const certificate = decodeCertificate(Misc.base64ToUint8Array(signer.pem));
  // Given all certificates, the toolkit would pick a signer by rules of its own, and maybe another one.
  const sid = new pkijs.IssuerAndSerialNumber({
    issuer: certificate.issuer,
    serialNumber: certificate.serialNumber,
  });
  const only = new pkijs.SignedData({
    version: signedData.version,
    digestAlgorithms: signedData.digestAlgorithms,
    encapContentInfo: signedData.encapContentInfo,
    certificates: [certificate],
    signerInfos: [new pkijs.SignerInfo({ ...signerInfo, sid })],
  });
  const result = await only.verify(
    { signer: 0, extendedMode: true, ...(stamped && { data: stamped }) },
    cryptoEngine,
  );
  return result.signatureVerified === true;
}

/**
 * The signed content type must be that of the content (RFC 5652, 11.1). Otherwise what was signed as a time
 * stamp, with bytes of a stranger's choice in it, could be passed off as a script.
 */
function assertSignedAsContent(
  { encapContentInfo }: pkijs.SignedData,
  { signedAttrs }: pkijs.SignerInfo,
): void {
  if (!signedAttrs) {
    assertPlainContent(encapContentInfo);
    return;
  }
  const attribute = signedAttrs.attributes.find(({ type }) => type === ID_CONTENT_TYPE);
  const [contentType] = (attribute?.values ?? []) as asn1js.BaseBlock[];
  const matches =
    contentType instanceof asn1js.ObjectIdentifier &&
    contentType.getValue() === encapContentInfo.eContentType;
  if (!matches) throw new Error('The signed content type is not that of the content');
}

/**
 * Without attributes the signature covers the bytes of the content alone. So does the one on a certificate, and
 * the attributes of any message are signed in the same way: both could be passed off as the content, with bytes
 * of a stranger's choice in them.
 */
function assertPlainContent({ eContentType, eContent }: pkijs.EncapsulatedContentInfo): void {
  // RFC 5652, 5.3: every other type needs attributes.
  if (eContentType !== pkijs.ContentInfo.DATA) throw new Error('The content type is not signed');
  if (eContent && isStructure(new Uint8Array(eContent.getValue()))) {
    throw new Error('The content was not signed as a message');
  }
}

/** Whether one DER SEQUENCE or SET fills the bytes. Not decoded: a large one would exceed the limits of that. */
function isStructure(bytes: Uint8Array): boolean {
  const [tag, size = 0] = bytes;
  if (tag !== 0x30 && tag !== 0x31) return false;
  if (size < 0x80) return bytes.length === 2 + size;
  const start = 2 + (size & 0x7f);
  const length = bytes.subarray(2, start).reduce((sum, byte) => 256 * sum + byte, 0);
  return bytes.length === start + length;
}
