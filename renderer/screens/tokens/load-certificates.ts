import type { IPCClient } from '../../foundation/client/ipc-client';
import type { CertDto } from '../../foundation/records/cert-dto';
import { traced } from '../../foundation/traced';
import { type CertRow, toCertRows } from './cert-table';

const ATTEMPTS = 3;

export interface CertificateData {
  certs: CertDto[];
  rows: CertRow[];
  /** Why they couldn't be read. */
  failure?: unknown;
}

/** The certificates of all tokens, and the table rows of this one. Nothing when they can't be read. */
export const loadCertificateData = traced(
  'CertPageUtil.loadCertificateData',
  async (tokenId: string, client: IPCClient): Promise<CertificateData> => {
    let failure: unknown;
    for (let attempt = 1; attempt <= ATTEMPTS; attempt++) {
      try {
        const certs = await client.getCertificates();
        return { certs, rows: toCertRows(certs.filter((cert) => cert.tokenId === tokenId)) };
      } catch (error) {
        failure = error;
        console.error(`Certificates not loaded (attempt ${attempt}):`, error);
      }
    }
    return { certs: [], rows: [], failure };
  },
);
