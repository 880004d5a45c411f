import { NetworkSession } from './session';

export type { CertificateCheck, CertificateHook } from './certificate-check';
export { isOnline, resolveHost } from './host-network';
export { NetError } from './net-error';
export * from './session';

/** The session of the program's own requests. */
export const defaultSession = new NetworkSession();
