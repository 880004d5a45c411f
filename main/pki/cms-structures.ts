import * as asn1js from 'asn1js';
import * as pkijs from 'pkijs';
import { Misc } from '../core/misc';
import { fromHex } from '../pkcs11/keys/der';
import { decodeCertificate } from './decode-certificate';
import { derElements, joinElements } from './der-elements';
import { MOST_CERTIFICATES } from './read-certificates';

/** Reading the outer structures of CMS and PKCS#7 from bytes of any origin. */

/** Far above what a real message has beside its certificates. */
const MOST_ELEMENTS = 10_000;
const LONGEST_CONTENT = 256 * 1024 * 1024;

const BYTE_ORDER_MARK = Buffer.from('\uFEFF');

/**
 * The DER of a file, given as base64 of its bytes or as the PEM text itself. `armour` tells a PEM text by its
 * first line.
 */
export function fileToDer(
  file: string,
  armour: RegExp,
  removeArmour: (text: string) => string,
): Uint8Array<ArrayBuffer> {
  const whole = Misc.base64ToUint8Array(removeArmour(file));
  // Windows editors like to put one before a text.
  const hasMark = BYTE_ORDER_MARK.equals(whole.subarray(0, BYTE_ORDER_MARK.length));
  const bytes = hasMark ? whole.subarray(BYTE_ORDER_MARK.length) : whole;
  if (!Misc.isAscii(bytes)) return bytes;
  const text = Buffer.from(bytes).toString('latin1');
  return armour.test(text) ? Misc.base64ToUint8Array(removeArmour(text)) : bytes;
}

/** A CMS message, and apart from it its certificates: there can be any number of them. */
export interface CmsMessage {
  contentInfo: pkijs.ContentInfo;
  /** In DER and in their order. Nothing where the message has no place for them. */
  certificates?: Uint8Array<ArrayBuffer>[];
}

const SEQUENCE = 0x30;
/** The certificates of a SignedData. An EnvelopedData has others in their place, which its recipients don't need. */
const CERTIFICATES = 0xa0;
/** Revocation lists or further attributes, which nobody reads. */
const UNREAD = 0xa1;
const MOST_FIELDS = 10;

/** An explicit tag with a SEQUENCE in it, both of unknown length. */
const CONTENT_START = fromHex('a0803080');
const CONTENT_END = fromHex('00000000');

export function openMessage(der: Uint8Array<ArrayBuffer>, mostElements = MOST_ELEMENTS): CmsMessage {
  const [message] = derElements(der);
  const [type, wrapped] = message ? derElements(message.content) : [];
  const [content] = wrapped?.tag === 0xa0 ? derElements(wrapped.content) : [];
  if (!type || content?.tag !== SEQUENCE) return { contentInfo: parseContentInfo(der, mostElements) };

  const fields = [...derElements(content.content, MOST_FIELDS)];
  const others = fields.filter(({ tag }) => tag !== CERTIFICATES && tag !== UNREAD).map((field) => field.der);
  const whole = joinElements(type.der, CONTENT_START, ...others, CONTENT_END);
  const contentInfo = parseContentInfo(whole, mostElements);
  const certificates = fields.find(({ tag }) => tag === CERTIFICATES);
  return { contentInfo, ...(certificates && { certificates: split(certificates.content) }) };
}

const split = (set: Uint8Array<ArrayBuffer>) =>
  Array.from(derElements(set, MOST_CERTIFICATES), ({ der }) => der);

function parseContentInfo(der: Uint8Array<ArrayBuffer>, maxNodes: number): pkijs.ContentInfo {
  const limits = { maxNodes, maxContentLength: LONGEST_CONTENT, parseEmbedded: false };
  const { offset, result } = asn1js.fromBER(der, limits);
  if (offset === -1) throw new Error('Invalid ASN.1');
  return new pkijs.ContentInfo({ schema: result });
}

/** Real ones have the signers and the authorities above them. Each costs time, and may become a file for the system. */
const MOST_IN_SIGNED_MESSAGE = 50;

export function parseSignedData({ contentInfo, certificates }: CmsMessage): pkijs.SignedData {
  const signedData = new pkijs.SignedData({ schema: contentInfo.content });
  if (!certificates) return signedData;
  if (certificates.length > MOST_IN_SIGNED_MESSAGE)
    throw new Error('Invalid CMS: There are too many certificates');
  signedData.certificates = certificates.map(decodeCertificate);
  return signedData;
}
