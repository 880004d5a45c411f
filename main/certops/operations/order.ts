import type { CertOpsResult } from '../../../common/cert-ops-result';
import type { CertProfileRecord } from '../../../common/cert-profile';
import { EnrollStatus } from '../../../common/enums';
import type { EnrollAnswer, IssuedCertificate } from '../../../common/web-service';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { csr2pem } from '../../pki/pem';
import { RefusalError } from '../../server/client/refusal-error';
import { HksCertManager } from '../../server/records/hks-cert-manager';
import { beginRecovery } from './begun-recoveries';
import type { KeyRequest } from './key-request';

const log = Logger.getLogger('CertOpsBase');

/** The two calls that bring a certificate. */
interface Calls {
  /** @param csr in PEM form */
  request(csr: string): Promise<EnrollAnswer | undefined>;
  issue(enrollmentId: string): Promise<IssuedCertificate | undefined>;
}

/**
 * Has the web service issue the certificate of a new key. Nothing when it isn't ready, as when somebody has to approve it
 * first: the status is in the result then. A key that can't get its certificate any more goes.
 */
export async function order(
  result: CertOpsResult,
  { policy }: CertProfileRecord,
  { token, csr, discard }: KeyRequest,
  { request, issue }: Calls,
): Promise<IssuedCertificate | undefined> {
  result.csr = csr;
  try {
    const enrollment = await request(csr2pem(csr));
    if (!enrollment) throw new Error('Error during enrollment');
    result.enrollmentId = enrollment.id;
    result.status = enrollment.status;
    if (enrollment.status !== EnrollStatus.READY) {
      if (ENDED.includes(enrollment.status)) await discard();
      return undefined;
    }
    // Its key comes with it: here is none to which the certificate could still come.
    if (policy.keyEscrowed && policy.hkwRecover?.enable) beginRecovery(token, enrollment.id);
    const issued = await issue(enrollment.id);
    if (!issued) throw new Error('Error during pickup certificate');
    result.certType = issued.certType;
    result.certBody = issued.cert;
    return issued;
  } catch (error) {
    const isRefused = error instanceof RefusalError && !GATEWAY_FAILURES.includes(error.status);
    // Without an answer to the request nobody fetches the certificate, but somebody may approve it.
    const isLost = result.enrollmentId
      ? isRefused && !(await isIssued(result.enrollmentId))
      : isRefused || policy.manualApproval !== true;
    if (isLost) await discard();
    throw error;
  }
}

const ENDED: readonly string[] = [EnrollStatus.REJECTED, EnrollStatus.EXPIRED, EnrollStatus.DELETED];

/** Whoever stands before the web service has given up waiting, and it may still be at work. */
const GATEWAY_FAILURES = ['502', '503', '504'];

/** True also when nobody can tell. */
async function isIssued(enrollmentId: string): Promise<boolean> {
  try {
    return (await HksCertManager.getInstance().getCertByEnrollId(enrollmentId, false, true)) !== undefined;
  } catch (error) {
    log.warn(`isIssued():${Misc.getErrMsg(error)}`);
    return true;
  }
}
