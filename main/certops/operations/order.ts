import { type CertOpsResult, hasEnded } from '../../../common/cert-ops-result';
import type { CertProfileRecord, HksCertRecord } from '../../../common/cert-profile';
import { EnrollStatus } from '../../../common/enums';
import type { EnrollAnswer, IssuedCertificate } from '../../../common/web-service';
import { goOn } from '../../core/caller';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { csr2pem } from '../../pki/pem';
import type { HkwWebClient } from '../../server/client/hkw-web-client';
import { isHeldBack, isRefusal } from '../../server/client/refusal-error';
import { refusedRequests } from '../../server/records/refused-requests';
import { beginRecovery, endRecovery } from './begun-recoveries';
import { forgetRequest } from './kept-requests';
import type { KeyRequest } from './key-request';

const log = Logger.getLogger('CertOpsBase');

/** The two calls that bring a certificate. */
interface Calls {
  client: HkwWebClient;
  /** @param csr in PEM form */
  request(csr: string): Promise<EnrollAnswer | undefined>;
  issue(enrollmentId: string): Promise<IssuedCertificate | undefined>;
}

/** What has become of a request that ended in an error. */
type Outcome =
  /** Only the answer got lost. */
  | { name: 'issued'; record: HksCertRecord }
  /** The web service may still be at work on it, or somebody may yet approve it. */
  | { name: 'unknown' }
  /** No certificate will ever come for its key. */
  | { name: 'lost' };

/**
 * Has the web service issue the certificate of a new key. Nothing when it isn't ready, as when somebody has to approve it
 * first: the status is in the result then. A key that can't get its certificate any more goes.
 */
export async function order(
  result: CertOpsResult,
  { policy }: CertProfileRecord,
  { token, csr, discard }: KeyRequest,
  { client, request, issue }: Calls,
): Promise<IssuedCertificate | undefined> {
  result.csr = csr;
  const accept = (issued: IssuedCertificate) => {
    result.certType = issued.certType;
    result.certBody = issued.cert;
    return issued;
  };
  try {
    const enrollment = await request(csr2pem(csr));
    if (!enrollment) throw new Error('Error during enrollment');
    result.enrollmentId = enrollment.id;
    result.status = enrollment.status;
    if (hasEnded(enrollment.status)) {
      await discard();
      return undefined;
    }
    // Its key comes with it: here is none to which the certificate could still come.
    if (policy.keyEscrowed && policy.hkwRecover?.enable) beginRecovery(token, enrollment.id);
    if (!OPEN.includes(enrollment.status)) return undefined;
    // What was issued before is fetched below, like a certificate whose answer got lost.
    const issued = enrollment.status === EnrollStatus.READY ? await issue(enrollment.id) : undefined;
    if (!issued) throw new Error('Error during pickup certificate');
    return accept(issued);
  } catch (error) {
    const outcome = await findOutcome(client, policy, result.enrollmentId, error);
    switch (outcome.name) {
      case 'issued': {
        const issued = await fetchIssued(client, policy, outcome.record);
        if (issued) return accept(issued);
        // The next check brings it to its key.
        throw error;
      }
      case 'unknown':
        // The key stays for the certificate that may still come.
        throw error;
      case 'lost':
        // The next try makes a new key and sends a new request.
        if (result.enrollmentId) refusedRequests.add(result.enrollmentId);
        endRecovery(result.enrollmentId);
        forgetRequest(result.enrollmentId);
        await discard();
        throw error;
    }
  }
}

const OPEN: readonly string[] = [EnrollStatus.READY, EnrollStatus.ISSUED];

/** @param enrollmentId empty when the request itself got no answer, or was refused */
async function findOutcome(
  client: HkwWebClient,
  { manualApproval }: CertProfileRecord['policy'],
  enrollmentId: string,
  error: unknown,
): Promise<Outcome> {
  // The web service may have it all the same. Once somebody has approved it, a check brings the certificate to its key.
  const mayHaveIt = !isRefusal(error) && !isHeldBack(error);
  if (!enrollmentId) return { name: manualApproval && mayHaveIt ? 'unknown' : 'lost' };
  const record = await findRecord(client, enrollmentId);
  if (record === 'no answer') return { name: 'unknown' };
  if (record) return { name: 'issued', record };
  if (!isRefusal(error)) return { name: 'unknown' };
  // Another request would have to be approved anew, so a failure of the web service isn't the end of this one.
  return { name: manualApproval && error.status.startsWith('5') ? 'unknown' : 'lost' };
}

/** The user has waited for the first answer already. */
const PATIENCE_MS = 8_000;

/** What the web service has issued, although the answer got lost. */
async function findRecord(
  { cert }: HkwWebClient,
  enrollmentId: string,
): Promise<HksCertRecord | undefined | 'no answer'> {
  try {
    const stop = AbortSignal.timeout(PATIENCE_MS);
    const records = await goOn({ stop }, () => cert.getAll({ enrollmentId }));
    return records.find((record) => record.enrollmentId === enrollmentId);
  } catch (error) {
    log.warn(`findRecord():${Misc.getErrMsg(error)}`);
    return 'no answer';
  }
}

/** Nothing when it has to wait for the next check. */
async function fetchIssued(
  client: HkwWebClient,
  { keyEscrowed, hkwRecover }: CertProfileRecord['policy'],
  { id: certId, cert, thumbprintSha256 }: HksCertRecord,
): Promise<IssuedCertificate | undefined> {
  if (!keyEscrowed) return cert ? { certType: 'X509', cert, thumbprintSha256 } : undefined;
  if (!hkwRecover?.enable) return undefined;
  return client.cert.recover({ certId }).catch((error) => {
    log.warn(`fetchIssued():${Misc.getErrMsg(error)}`);
    return undefined;
  });
}
