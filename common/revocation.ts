import type { CertStatus } from './enums';

/** Whether a certificate still counts, and who said what about it. */
export interface CertStatusResult {
  status: CertStatus;
  revocation: RevocationResult[];
}

/** The verdict of one source. */
export interface RevocationResult {
  /** "OCSP", "CRL" or the web service's `SystemType`. */
  source: string;
  /** "unavailable": the certificate names no such source. */
  result: 'good' | 'revoked' | 'suspended' | 'unavailable' | 'error';
  error?: string;
  /** ISO 8601 text in UTC. */
  revocationTime?: string;
  /** The reason code of a CRL. */
  revocationCode?: number;
}
