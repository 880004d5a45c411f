import type { Result } from '../../../common/result';
import type { OsStoreEntry } from '../../../common/token-results';
import type { Certificate } from '../../pki/certificate';

export async function getOsStoreCert(_cert: Certificate | undefined): Promise<OsStoreEntry> {
  throw new Error('not built yet');
}

export async function installCertWindowsStore(_certPem: string, _storeType: string): Promise<Result> {
  throw new Error('not built yet');
}

/** True only when every certificate is in its store afterwards. */
export async function installCaCertsIntoCaStore(_caCerts: string[]): Promise<boolean> {
  throw new Error('not built yet');
}

export async function parseCertificate(_stdout: string): Promise<OsStoreEntry> {
  throw new Error('not built yet');
}
