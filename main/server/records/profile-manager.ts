import type { CertProfileRecord } from '../../../common/cert-profile';
import type { Cached } from '../../core/cache';
import { CacheManager } from '../../core/cache-manager';
import { once } from '../../core/once';
import { RecordCache } from '../../core/record-cache';
import { DeviceManager } from '../device/device-manager';

class CertProfileCache extends RecordCache<CertProfileRecord> {
  static readonly getInstance = once(() => new CertProfileCache('profiles'));
}

/** The active certificate profiles of all users who are registered on this computer. */
export class ProfileManager extends CacheManager<CertProfileRecord> {
  static readonly getInstance = once(() => new ProfileManager());

  async get(id: string, forceRefresh = false): Promise<Cached<CertProfileRecord> | undefined> {
    if (forceRefresh) await this._getAll(true);
    return (await this._get(id, true)) ?? undefined;
  }

  /** With both false it never reaches the web service. */
  getAll(forceRefresh = false, refreshIfNoRecord = true): Promise<Cached<CertProfileRecord>[]> {
    return this._getAll(forceRefresh, refreshIfNoRecord);
  }

  protected getCache() {
    return CertProfileCache.getInstance();
  }

  protected refresh(): Promise<CertProfileRecord[]> {
    return DeviceManager.getInstance().getAllCertProfiles();
  }
}
