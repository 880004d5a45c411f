import type { AccountRecord } from '../../../common/web-service';
import type { Cached } from '../../core/cache';
import { CacheManager } from '../../core/cache-manager';
import { Logger } from '../../core/logger';
import { RecordCache } from '../../core/record-cache';
import { DeviceManager } from '../device/device-manager';

const log = Logger.getLogger('AccountManager');

class AccountCache extends RecordCache<AccountRecord> {
  private static instance: AccountCache | undefined;

  static getInstance(): AccountCache {
    AccountCache.instance ??= new AccountCache('account');
    return AccountCache.instance;
  }
}

export class AccountManager extends CacheManager<AccountRecord> {
  private static instance: AccountManager | undefined;

  static getInstance(): AccountManager {
    AccountManager.instance ??= new AccountManager();
    return AccountManager.instance;
  }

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

  protected getCache(): AccountCache {
    return AccountCache.getInstance();
  }

  protected refresh(): Promise<AccountRecord[]> {
    return DeviceManager.getInstance().getAllAccounts();
  }
}
