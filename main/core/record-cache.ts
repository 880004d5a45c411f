import { BaseCache } from './cache';
import { ConfigManager } from './config/config-manager';

const DEFAULT_TTL_SEC = 604_800;

/** Records of the web service. The settings say how long they are kept. */
export class RecordCache<T extends object> extends BaseCache<T> {
  constructor(
    label: string,
    ttlSec = ConfigManager.getInstance().getCacheTtlSec(label),
    keepsExpired = false,
  ) {
    super(label, (ttlSec || DEFAULT_TTL_SEC) * 1000, keepsExpired);
  }
}
