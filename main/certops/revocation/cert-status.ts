/*
 * Finds the status of a certificate and the verdicts behind it. The web service is asked first, by
 * thumbprint; a record with a status and a system type is turned into a verdict without further
 * requests. Otherwise OCSP and then CRL are asked, unless the certificate has expired, and
 * `decide` reduces their verdicts to one status. A failed lookup counts as no record, but stays in
 * the verdicts as an error.
 */
import type { HksCertRecord } from '../../../common/cert-profile';
import { CertStatus, SystemType } from '../../../common/enums';
import type { CertStatusResult, RevocationResult } from '../../../common/revocation';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import type { Certificate } from '../../pki/certificate';
import { HksCertManager } from '../../server/records/hks-cert-manager';
import { CRLManager } from './crl-manager';
import { OCSPManager } from './ocsp-manager';
import { CERTIFICATE_HOLD, failed } from './verdicts';

const log = Logger.getLogger('CertStatus');

/** The web service's word decides where it knows the certificate. Never throws. */
export async function getStatus(cert: Certificate): Promise<CertStatusResult> {
  const revocation: RevocationResult[] = [];
  const record = await HksCertManager.getInstance()
    .getCertBythumbprint(cert.thumbprintSha256, true, true)
    .catch((error) => {
      log.error(`getStatus():${Misc.getErrMsg(error)}`);
      revocation.push(failed(SystemType.HVNEXUS_ORC, 'orc.errorFetchingOrc'));
      return undefined;
    });
  revocation.push(...(await checkRevocation(cert, record)));
  // A status in the record wins even if its system type is missing and OCSP and CRL were asked for
  // that reason.
  return { status: record?.status ?? decide(cert, revocation), revocation };
}

/**
 * The order of the rules matters: a revocation outweighs an error, and an error outweighs a good
 * verdict. After a failed lookup, the results "error", "good", "good" therefore make ERROR, not
 * VALID.
 */
function decide(cert: Certificate, revocation: RevocationResult[]): CertStatus {
  if (cert.status === CertStatus.EXPIRED) return CertStatus.EXPIRED;
  const ended = revocation.find(({ result }) => result === 'revoked' || result === 'suspended');
  if (ended) return ended.revocationCode === CERTIFICATE_HOLD ? CertStatus.SUSPENDED : CertStatus.REVOKED;
  // `every` would hold for an empty list too, but whenever this runs, checkRevocation has added
  // two verdicts.
  if (revocation.every(({ result }) => result === 'unavailable')) return CertStatus.UNAVAILABLE;
  return revocation.some(({ result }) => result === 'error') ? CertStatus.ERROR : CertStatus.VALID;
}

/** Never throws. */
async function checkRevocation(
  cert: Certificate,
  record: Pick<HksCertRecord, 'status' | 'systemType'> | undefined,
): Promise<RevocationResult[]> {
  if (record?.status && record.systemType) return toVerdicts(record.status, record.systemType);
  if (cert.status === CertStatus.EXPIRED) {
    return [failed('OCSP', 'ocsp.certificateExpired'), failed('CRL', 'crl.certificateExpired')];
  }
  return [await OCSPManager.getInstance().checkOCSP(cert), await CRLManager.getInstance().checkCRL(cert)];
}

function toVerdicts(status: CertStatus, source: string): RevocationResult[] {
  switch (status) {
    case CertStatus.VALID:
      return [{ source, result: 'good' }];
    case CertStatus.REVOKED:
      return [{ source, result: 'revoked' }];
    case CertStatus.SUSPENDED:
      return [{ source, result: 'suspended', revocationCode: CERTIFICATE_HOLD }];
    case CertStatus.EXPIRED:
      return [failed(source, 'orc.certificateExpired')];
    // Other statuses, such as DELETED, have no counterpart among the verdicts; getStatus still
    // reports them from the record.
    default:
      return [];
  }
}
