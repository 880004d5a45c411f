import type { CertProfileRecord } from '../../common/cert-profile';
import { RecordCache } from './record-cache';

/** The certificate profiles of the web service. */
export class CertProfileCache extends RecordCache<CertProfileRecord> {
  private static instance: CertProfileCache | undefined;

  static getInstance(): CertProfileCache {
    CertProfileCache.instance ??= new CertProfileCache('profiles');
    return CertProfileCache.instance;
  }
}
