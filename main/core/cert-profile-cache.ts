import { BaseCache } from './cache';
import { ConfigManager } from './config/config-manager';

const LABEL = 'profiles';
const DEFAULT_TTL_SEC = 604_800;

/** The certificate profiles of the web service. */
export class CertProfileCache extends BaseCache {
  private static instance: CertProfileCache | undefined;

  constructor(ttlSec = ConfigManager.getInstance().getCacheTtlSec(LABEL)) {
    super(LABEL, (ttlSec || DEFAULT_TTL_SEC) * 1000);
  }

  static getInstance(): CertProfileCache {
    CertProfileCache.instance ??= new CertProfileCache();
    return CertProfileCache.instance;
  }
}
