/*
 * Builds CMS SignedData structures that carry their content inside, and signs them for one signer
 * after the other. `stamp` reuses `sign` for the time-stamp token: it hashes the first signer's
 * signature, wraps the hash in a TSTInfo, lets the authority sign that and hangs the token on the
 * signer. So `sign` must have finished before `stamp` runs, and `toBase64` comes last, as it
 * encodes what the structure holds by then.
 */
import * as asn1js from 'asn1js';
import * as pkijs from 'pkijs';
import { engine, type Identity } from './certificates';

/** Signs CMS messages for tests, forged ones included. */

const ID_CONTENT_TYPE = '1.2.840.113549.1.9.3';
const ID_MESSAGE_DIGEST = '1.2.840.113549.1.9.4';
const ID_SIGNATURE_TIME_STAMP = '1.2.840.113549.1.9.16.2.14';
const ID_TST_INFO = '1.2.840.113549.1.9.16.1.4';
const SHA_256 = new pkijs.AlgorithmIdentifier({ algorithmId: '2.16.840.1.101.3.4.2.1' });

export interface Signer extends Identity {
  /** Other than 1 only to make a structure that readers refuse. */
  version?: number;
}

export async function sign(
  content: string | Uint8Array,
  signers: Signer[],
  certificates: pkijs.Certificate[],
  contentType: string = pkijs.ContentInfo.DATA,
): Promise<pkijs.SignedData> {
  // A string becomes UTF-8, and bytes stay as they are; the cast only picks an overload. The copy
  // gives the content a buffer of its own, since small Buffers can share a pool.
  const octets = new Uint8Array(Buffer.from(content as string));
  const digest = await engine.digest('SHA-256', octets);
  const attribute = (type: string, value: asn1js.BaseBlock) => new pkijs.Attribute({ type, values: [value] });
  // A signer's own certificate isn't added here: the caller lists it in `certificates` if readers
  // should find it.
  const signedData = new pkijs.SignedData({
    version: 1,
    encapContentInfo: new pkijs.EncapsulatedContentInfo({
      eContentType: contentType,
      eContent: new asn1js.OctetString({ valueHex: octets }),
    }),
    certificates,
    signerInfos: signers.map(
      ({ certificate: { issuer, serialNumber }, version = 1 }) =>
        new pkijs.SignerInfo({
          version,
          sid: new pkijs.IssuerAndSerialNumber({ issuer, serialNumber }),
          signedAttrs: new pkijs.SignedAndUnsignedAttributes({
            type: 0,
            attributes: [
              attribute(ID_CONTENT_TYPE, new asn1js.ObjectIdentifier({ value: contentType })),
              attribute(ID_MESSAGE_DIGEST, new asn1js.OctetString({ valueHex: digest })),
            ],
          }),
        }),
    ),
  });
  // The signature covers the signed attributes, and the digest among them ties it to the content.
  // The index fits because `signerInfos` keeps the order of `signers`.
  for (const [index, { keys }] of signers.entries()) {
    await signedData.sign(keys.privateKey, index, 'SHA-256', undefined, engine);
  }
  return signedData;
}

/** Adds a time stamp of the first signature. */
export async function stamp(
  signedData: pkijs.SignedData,
  authority: Identity,
  genTime: Date,
  certificates: pkijs.Certificate[],
): Promise<void> {
  const signerInfo = signedData.signerInfos[0]!;
  const content = await timeStampContent(signerInfo.signature.getValue(), genTime);
  const token = await sign(content, [authority], [authority.certificate, ...certificates], ID_TST_INFO);
  // Being unsigned, the attribute leaves the first signature valid. A second stamp takes the place
  // of the first, because the whole set is replaced.
  signerInfo.unsignedAttrs = new pkijs.SignedAndUnsignedAttributes({
    type: 1,
    attributes: [
      new pkijs.Attribute({ type: ID_SIGNATURE_TIME_STAMP, values: [toContentInfo(token).toSchema()] }),
    ],
  });
}

async function timeStampContent(stamped: ArrayBuffer, genTime: Date): Promise<Uint8Array> {
  const hashedMessage = new asn1js.OctetString({ valueHex: await engine.digest('SHA-256', stamped) });
  // The time is the caller's and not the clock's, so a stamp can lie in the past or the future.
  const info = new pkijs.TSTInfo({
    version: 1,
    policy: '1.2.3.4',
    messageImprint: new pkijs.MessageImprint({ hashAlgorithm: SHA_256, hashedMessage }),
    serialNumber: new asn1js.Integer({ value: 1 }),
    genTime,
  });
  return new Uint8Array(info.toSchema().toBER());
}

function toContentInfo(signedData: pkijs.SignedData): pkijs.ContentInfo {
  return new pkijs.ContentInfo({
    contentType: pkijs.ContentInfo.SIGNED_DATA,
    content: signedData.toSchema(true),
  });
}

export function toBase64(signedData: pkijs.SignedData): string {
  return Buffer.from(toContentInfo(signedData).toSchema().toBER()).toString('base64');
}
