import type { ScriptInfo } from './cert-profile';
import type { CertificateRecord } from './certificate';
import { type CertStatus, EnrollStatus } from './enums';
import type { Result } from './result';

/** How an enrollment, renewal, recovery or resumption ended. What it didn't reach is empty. */
export interface CertOpsResult extends Result {
  type: 'enroll' | 'renew' | 'recover' | 'resume';
  /** The token that got the key and the certificate. */
  tokenId: string;
  /** Base64 of the DER. */
  csr: string;
  enrollmentId: string;
  /** An `EnrollStatus`. */
  status: string;
  /** Form of `certBody`, the certificate as the web service gave it: "X509", "PKCS7" or "PKCS12". */
  certType: string;
  certBody: string;
  cert?: CertificateRecord;
  certId: string;
  warning: string;
  /** What the web service's record of the new certificate says. */
  hkwWebStatus: CertStatus;
  /** The web service gave back an existing certificate instead of issuing one. */
  issueRecovery?: boolean;
  /** The outcome of the scripts that ran afterwards. */
  postActionResponse?: PostActionResult;
}

const WAITING: readonly string[] = [EnrollStatus.NEW, EnrollStatus.LOCKED, EnrollStatus.PENDING];

/** Of an enrollment that somebody has to approve. */
export const isWaiting = (status: string): boolean => WAITING.includes(status);

const ENDED: readonly string[] = [EnrollStatus.REJECTED, EnrollStatus.EXPIRED, EnrollStatus.DELETED];

/** Of an enrollment that brings no certificate any more. */
export const hasEnded = (status: string): boolean => ENDED.includes(status);

/** The request is sent, and somebody has to approve it. */
export const isWaitingForApproval = ({ success, error, status }: CertOpsResult): boolean =>
  !success && !error && isWaiting(status);

export interface PostActionResult extends Result {
  succCount: number;
  failedActionConfigs: ScriptInfo[];
}
