import { KeyStoreIds } from '../../../common/enums';
import { UserInfo } from '../../../common/user-info';
import { CacheManager } from '../../core/cache-manager';
import { ConfigManager } from '../../core/config/config-manager';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { RecordCache } from '../../core/record-cache';
import { DeviceManager } from '../device/device-manager';
import type { KnownUser } from '../device/reads/users';

const log = Logger.getLogger('UserInfoManager');

class UserInfoCache extends RecordCache<KnownUser> {
  private static instance: UserInfoCache | undefined;

  static getInstance(): UserInfoCache {
    UserInfoCache.instance ??= new UserInfoCache('userInfo', undefined, true);
    return UserInfoCache.instance;
  }
}

/** The users who are registered on this computer. */
export class UserInfoManager extends CacheManager<KnownUser> {
  private static instance: UserInfoManager | undefined;

  static getInstance(): UserInfoManager {
    UserInfoManager.instance ??= new UserInfoManager();
    return UserInfoManager.instance;
  }

  private constructor() {
    super();
    this.setName('UserInfoManager');
  }

  async get(id: string, refreshIfNotFound = true): Promise<UserInfo> {
    const user = await this._get(id, refreshIfNotFound);
    if (!user) throw new Error(`get():Failed to get userinfo for id ${id}`);
    return UserInfo.cast(user);
  }

  /** The first user who was created under the account. */
  async getByAccountId(accountId: string): Promise<UserInfo> {
    const user = (await this.getAll()).find(({ createdAccountId }) => createdAccountId === accountId);
    if (user) return user;
    const message = `Failed to get userinfo for account id ${accountId}`;
    log.error(`get():${message}`);
    throw new Error(message);
  }

  async getAll(forceRefresh = false): Promise<UserInfo[]> {
    return (await this._getAll(forceRefresh, true)).map((user) => UserInfo.cast(user));
  }

  /** Whoever has a record counts, however old it is: without a network a new one never comes. */
  async getKnown(): Promise<UserInfo[]> {
    const known = this.cache.getAll();
    const current = this.getAll();
    if (known.length === 0) return current;
    current.catch((error) => log.warn(`getKnown():The users were not read: ${Misc.getErrMsg(error)}`));
    return known.map((user) => UserInfo.cast(user));
  }

  /** He has signed out: until all have been read anew, the others stay. */
  forget(id: string): void {
    this.cache.remove(id);
    this.cache.save();
  }

  protected getCache(): UserInfoCache {
    return UserInfoCache.getInstance();
  }

  protected async refresh(): Promise<KnownUser[]> {
    const { keystores } = ConfigManager.getInstance().getConfig();
    if (keystores.some(({ id, enable }) => id === KeyStoreIds.HVSWKS && enable)) {
      return DeviceManager.getInstance().getAllUserInfos();
    }
    log.info('refresh():HVSWKS not enabled, skip loading user info from device');
    return [];
  }
}
