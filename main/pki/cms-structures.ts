import * as asn1js from 'asn1js';
import * as pkijs from 'pkijs';
import { Misc } from '../core/misc';

/** Reading the outer structures of CMS and PKCS#7 from bytes of any origin. */

/** Far above any real file, and still decoded within a second. */
const LIMITS = { maxNodes: 50_000, maxContentLength: 256 * 1024 * 1024, parseEmbedded: false };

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

export function parseContentInfo(der: ArrayBuffer | Uint8Array<ArrayBuffer>): pkijs.ContentInfo {
  const { offset, result } = asn1js.fromBER(der, LIMITS);
  if (offset === -1) throw new Error('Invalid ASN.1');
  return new pkijs.ContentInfo({ schema: result });
}

export function parseSignedData(contentInfo: pkijs.ContentInfo): pkijs.SignedData {
  return new pkijs.SignedData({ schema: contentInfo.content });
}

/** The certificates of a SignedData in their order. Fails when one isn't an X.509 certificate. */
export function certificatesOf(signedData: pkijs.SignedData): pkijs.Certificate[] {
  return (signedData.certificates ?? []).map((certificate) => {
    if (certificate instanceof pkijs.Certificate) return certificate;
    throw new Error('The certificate set holds an entry that is not an X.509 certificate');
  });
}
