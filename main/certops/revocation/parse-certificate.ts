import type * as pkijs from 'pkijs';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { decodeCertificate } from '../../pki/decode-certificate';

const log = Logger.getLogger('Revocation');

/** From the base64 of its DER. */
export function parseCertificate(base64: string): pkijs.Certificate | undefined {
  try {
    return decodeCertificate(Misc.base64ToUint8Array(base64));
  } catch (error) {
    log.warn(`parseCertificate():${Misc.getErrMsg(error)}`);
    return undefined;
  }
}
