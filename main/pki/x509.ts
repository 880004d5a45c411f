import * as pkijs from 'pkijs';
import type { ParseResult } from '../../common/certificate';
import { Logger } from '../core/logger';
import { Misc } from '../core/misc';
import type { Certificate } from './certificate';
import { readCertificates } from './read-certificates';
import { splitX509File } from './x509-file';

const logger = Logger.getLogger('X509');

/** Reads files of X.509 certificates. */
export class X509 {
  /** Takes the base64 of the file's bytes. `type` stays empty. */
  static async parse(datab64: string): Promise<ParseResult<Certificate>> {
    try {
      const certs = await readCertificates(splitX509File(datab64));
      return { success: certs.length > 0, error: '', type: '', certs };
    } catch (error) {
      const text = Misc.getErrMsg(error);
      logger.warn(`parse():Caught Exception:${text}`);
      return { success: false, error: text, type: '', certs: [] };
    }
  }

  /** The toolkit's JSON form of one certificate. */
  static toJSON(der: ArrayBuffer | Uint8Array<ArrayBuffer> | undefined): pkijs.CertificateJson {
    const json = der && pkijs.Certificate.fromBER(der).toJSON();
    if (json) return json;
    logger.error('toJSON():Failed to create Json');
    throw new Error('Failed to create Json');
  }
}
