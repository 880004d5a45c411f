import type { AccountRecord } from '../../../common/web-service';
import type { Cached } from '../../core/cache';
import { CacheManager } from '../../core/cache-manager';
import { Logger } from '../../core/logger';
import { once } from '../../core/once';
import { RecordCache } from '../../core/record-cache';
import { DeviceManager } from '../device/device-manager';

const log = Logger.getLogger('AccountManager');

class AccountCache extends RecordCache<AccountRecord> {
  static readonly getInstance = once(() => new AccountCache('account'));
}

export class AccountManager extends CacheManager<AccountRecord> {
  static readonly getInstance = once(() => new AccountManager());

  async get(id: string): Promise<Cached<AccountRecord>> {
    const account = await this._get(id, true);
    if (account) return account;
    const message = `Unable to get the account for id = ${id}`;
    log.error(`get():${message}`);
    throw new Error(message);
  }

  getAll(forceRefresh = false): Promise<Cached<AccountRecord>[]> {
    return this._getAll(forceRefresh, true);
  }

  protected getCache() {
    return AccountCache.getInstance();
  }

  protected refresh(): Promise<AccountRecord[]> {
    return DeviceManager.getInstance().getAllAccounts();
  }
}
