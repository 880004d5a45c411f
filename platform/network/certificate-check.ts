import type { TLSSocket } from 'node:tls';
import { NetError } from './net-error';

/** What the check of a server's certificate has found. */
export interface CertificateCheck {
  hostname: string;
  subjectName: string;
  /** 0 when the certificate is in order. */
  errorCode: number;
  /** "OK", or the name of the error. */
  verificationResult: string;
}

/** Sees each check and gives the verdict: 0 accepts, everything else rejects. */
export type CertificateHook = (check: CertificateCheck) => number;

const ERRORS = {
  ERR_CERT_COMMON_NAME_INVALID: -200,
  ERR_CERT_DATE_INVALID: -201,
  ERR_CERT_AUTHORITY_INVALID: -202,
  ERR_CERT_REVOKED: -206,
  ERR_CERT_INVALID: -207,
} as const;

const NAMES: Record<string, keyof typeof ERRORS> = {
  ERR_TLS_CERT_ALTNAME_INVALID: 'ERR_CERT_COMMON_NAME_INVALID',
  CERT_HAS_EXPIRED: 'ERR_CERT_DATE_INVALID',
  CERT_NOT_YET_VALID: 'ERR_CERT_DATE_INVALID',
  CERT_REVOKED: 'ERR_CERT_REVOKED',
  CERT_SIGNATURE_FAILURE: 'ERR_CERT_INVALID',
};

/** Throws unless the certificate, or the hook, lets the connection be used. */
export function assertCertificate(socket: TLSSocket, hostname: string, hook?: CertificateHook): void {
  // Declared as an error, yet it is the error's code.
  const reason = String(socket.authorizationError ?? '');
  const found = socket.authorized ? undefined : (NAMES[reason] ?? 'ERR_CERT_AUTHORITY_INVALID');
  const errorCode = found ? ERRORS[found] : 0;
  const subjectName = String(socket.getPeerCertificate().subject?.CN ?? '');
  const verdict = hook
    ? hook({ hostname, subjectName, errorCode, verificationResult: found ? `net::${found}` : 'OK' })
    : errorCode;
  if (verdict !== 0) throw new NetError(found ?? 'ERR_CERT_INVALID', { cause: reason });
}
