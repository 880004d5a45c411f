import type { Certificate } from '../../pki/certificate';

/** What the records of issued certificates need of the certificates on the tokens. */
export interface CertificateRegistry {
  getCertByThumbPrintSha256(thumbprintSha256: string): Certificate | undefined;
}

export let certificateRegistry: CertificateRegistry;

/** Called once at start. */
export function connectCertificateRegistry(registry: CertificateRegistry): void {
  certificateRegistry = registry;
}
