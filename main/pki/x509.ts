import * as pkijs from 'pkijs';
import type { ParseResult } from '../../common/certificate';
import { Logger } from '../core/logger';
import { Misc } from '../core/misc';
import { Certificate } from './certificate';
import { readX509File } from './x509-file';

const logger = Logger.getLogger('X509');

/** Reads files of X.509 certificates. */
export class X509 {
  /** Takes the base64 of the file's bytes. `type` stays empty. */
  static parse(datab64: string): ParseResult<Certificate> {
    try {
      const certs = readX509File(datab64).map(Certificate.convert);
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
