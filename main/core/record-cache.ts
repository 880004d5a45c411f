import { BaseCache } from './cache';
import { ConfigManager } from './config/config-manager';

const DEFAULT_TTL_SEC = 604_800;

/** Records of the web service. The settings say how long they are kept. */
export class RecordCache<T extends object> extends BaseCache<T> {
  constructor(label: string, keepsExpired = false) {
    const ttlSec = ConfigManager.getInstance().getCacheTtlSec(label) || DEFAULT_TTL_SEC;
    super(label, ttlSec * 1000, keepsExpired);
  }
}
