import type { Action, Notice } from '../../../common/notice';
import { BaseCache } from '../../core/cache';
import { ConfigManager } from '../../core/config/config-manager';
import { once } from '../../core/once';

const LABEL = 'notifications';
const DEFAULT_TTL_SEC = 1_209_600;

/** A notice as it is kept. That of an action has its members too. */
export type StoredNotice = Notice & Partial<Action>;

export class NoticeCache extends BaseCache<StoredNotice> {
  static readonly getInstance = once(
    () =>
      new NoticeCache(LABEL, (ConfigManager.getInstance().getCacheTtlSec(LABEL) || DEFAULT_TTL_SEC) * 1000),
  );
}
