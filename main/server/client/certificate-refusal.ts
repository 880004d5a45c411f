import { RefusalError } from './refusal-error';

/** Whoever checks the computers' certificates before the web service has ended the connection over this one's. */
export class RefusedConnectionError extends Error {}

/** nginx answers with the first. Not 403: until the VPN is up, gateways refuse everybody so. */
const STATUSES = ['400', '401'];

/** Whether a call may have failed because the certificate of this computer no longer counts. */
export const isCertificateDoubted = (error: unknown): boolean =>
  error instanceof RefusedConnectionError ||
  (error instanceof RefusalError && STATUSES.includes(error.status));
