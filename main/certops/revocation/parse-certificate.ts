import * as pkijs from 'pkijs';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';

const log = Logger.getLogger('Revocation');

/** From the base64 of its DER. */
export function parseCertificate(base64: string): pkijs.Certificate | undefined {
  try {
    return pkijs.Certificate.fromBER(Misc.base64ToUint8Array(base64));
  } catch (error) {
    log.warn(`parseCertificate():${Misc.getErrMsg(error)}`);
    return undefined;
  }
}
