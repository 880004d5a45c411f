/*
 * Decodes a certificate so that callers test for undefined instead of catching errors.
 */
import type * as pkijs from 'pkijs';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { decodeCertificate } from '../../pki/decode-certificate';

const log = Logger.getLogger('Revocation');

/** From its DER, or the base64 of that. */
export function parseCertificate(der: Uint8Array | string): pkijs.Certificate | undefined {
  try {
    // The base64 step stands inside the try too, so malformed text also ends as undefined with a
    // warning.
    return decodeCertificate(typeof der === 'string' ? Misc.base64ToUint8Array(der) : der);
  } catch (error) {
    log.warn(`parseCertificate():${Misc.getErrMsg(error)}`);
    return undefined;
  }
}
