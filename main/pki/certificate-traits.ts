import type * as pkijs from 'pkijs';
import { Logger } from '../core/logger';
import { Misc } from '../core/misc';
import { id_BasicConstraints } from './extension-oids';
import { BasicConstraints } from './extensions';

/** What a decoded certificate is, before any record of it exists. */

const logger = Logger.getLogger('PKIUtils');

/** Whether the basic constraints say so. */
export function isCA(certificate: pkijs.Certificate): boolean {
  for (const extension of certificate.extensions ?? []) {
    if (extension.extnID !== id_BasicConstraints) continue;
    const constraints = new BasicConstraints();
    constraints.set(extension);
    if (!constraints.ca) continue;
    if (logger.isSillyEnabled()) {
      const pem = Misc.arrayBufferToBase64(certificate.toSchema().toBER());
      logger.silly(`isCA(): cA=true, pathLen=${constraints.pathLenConstraint}, pem=${pem}`);
    }
    return true;
  }
  return false;
}

/** Whether subject and issuer are the same name; the signature isn't looked at. */
export function isSelfSigned(certificate: pkijs.Certificate): boolean {
  return Boolean(certificate.subject && certificate.issuer?.isEqual(certificate.subject));
}
