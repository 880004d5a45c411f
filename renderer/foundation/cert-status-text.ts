import { CertStatus } from '../../common/enums';

const TEXTS: Record<CertStatus, string> = {
  [CertStatus.VALID]: 'certStatus.status.VALID',
  [CertStatus.EXPIRED]: 'certStatus.status.EXPIRED',
  [CertStatus.SUSPENDED]: 'certStatus.status.SUSPENDED',
  [CertStatus.REVOKED]: 'certStatus.status.REVOKED',
  [CertStatus.DELETED]: 'certStatus.status.DELETED',
  [CertStatus.ERROR]: 'certStatus.status.ERROR',
  [CertStatus.UNAVAILABLE]: 'certStatus.status.UNAVAILABLE',
  [CertStatus.UNKNOWN]: 'certStatus.status.UNKNOWN',
};

/** A web service that is newer than the program may know other words. They stand for themselves. */
export const certStatusText = (status: CertStatus): string => TEXTS[status] ?? status;
