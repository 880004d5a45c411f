import * as pkijs from 'pkijs';
import type { ParseResult } from '../../common/certificate';
import { Logger } from '../core/logger';
import { Misc } from '../core/misc';
import type { Certificate } from './certificate';
import { fileToDer, openMessage } from './cms-structures';
import { decodeCertificate } from './decode-certificate';
import { removeHeader } from './pem';
import { readCertificates } from './read-certificates';

const logger = Logger.getLogger('PKCS7');

/** Certificate bundles (".p7b"): a CMS SignedData with certificates and without a signer. */
export class PKCS7 {
  /** Takes the base64 of a DER or PEM file, or the PEM text itself. */
  static async parse(datab64: string): Promise<ParseResult<Certificate>> {
    try {
      // Windows writes "CERTIFICATE" there.
      const message = openMessage(fileToDer(datab64, /----BEGIN (PKCS7|CERTIFICATE)-----/, removeHeader));
      // Decoded only to refuse what is something else.
      new pkijs.SignedData({ schema: message.contentInfo.content });
      if (!message.certificates) return { success: false, error: '', type: '', certs: [] };
      const certs = await readCertificates(message.certificates);
      logger.debug(
        `parse(): ${certs.filter(({ isCA }) => isCA).length} of ${certs.length} are CA certificates`,
      );
      return { success: true, error: '', type: 'PKCS7', certs };
    } catch (error) {
      const text = Misc.getErrMsg(error);
      logger.warn(`parse():Caught Exception:${text}`);
      return { success: false, error: text, type: '', certs: [] };
    }
  }

  /** The base64 of a bundle of these certificates in this order, each given as base64 DER or as PEM text. */
  static generate(certificates: readonly string[]): string {
    const signedData = new pkijs.SignedData({
      version: 1,
      encapContentInfo: new pkijs.EncapsulatedContentInfo({ eContentType: pkijs.ContentInfo.DATA }),
      certificates: certificates.map((text) =>
        decodeCertificate(Misc.base64ToUint8Array(removeHeader(text))),
      ),
    });
    const contentInfo = new pkijs.ContentInfo({
      contentType: pkijs.ContentInfo.SIGNED_DATA,
      content: signedData.toSchema(),
    });
    return Misc.arrayBufferToBase64(contentInfo.toSchema().toBER());
  }
}
