import { IPCClient } from '../../foundation/client/ipc-client';
import type { IPCInvoke } from '../../foundation/ipc-context';
import type { CertDto } from '../../foundation/records/cert-dto';
import { type CertRow, toCertRows } from './cert-table';

const ATTEMPTS = 3;

/** The certificates of all tokens, and the table rows of this one. Nothing when they can't be read. */
export async function loadCertificateData(
  tokenId: string,
  ipcInvoke: IPCInvoke,
): Promise<{ certs: CertDto[]; rows: CertRow[] }> {
  for (let attempt = 1; attempt <= ATTEMPTS; attempt++) {
    try {
      const certs = await IPCClient.create(ipcInvoke).getCertificates();
      return { certs, rows: toCertRows(certs.filter((cert) => cert.tokenId === tokenId)) };
    } catch (error) {
      console.error(`Certificates not loaded (attempt ${attempt}):`, error);
    }
  }
  return { certs: [], rows: [] };
}
