import type { HksEnrollRecord } from '../../../common/cert-profile';
import { EnrollStatus } from '../../../common/enums';
import type { Cached } from '../../core/cache';
import { CacheManager } from '../../core/cache-manager';
import { once } from '../../core/once';
import { RecordCache } from '../../core/record-cache';
import { DeviceManager } from '../device/device-manager';
import { refusedRequests } from './refused-requests';

class HksEnrollCache extends RecordCache<HksEnrollRecord> {
  static readonly getInstance = once(() => new HksEnrollCache('hksEnroll'));
}

/** The requests for certificates that the web service knows. */
export class HksEnrollManager extends CacheManager<HksEnrollRecord> {
  static readonly getInstance = once(() => new HksEnrollManager());

  async get(id: string): Promise<Cached<HksEnrollRecord> | undefined> {
    return (await this._get(id, true)) ?? undefined;
  }

  getAll(forceRefresh = false): Promise<Cached<HksEnrollRecord>[]> {
    return this._getAll(forceRefresh, true);
  }

  async getAllByProfileId(profileId: string, forceRefresh = false): Promise<Cached<HksEnrollRecord>[]> {
    return (await this.getAll(forceRefresh)).filter(({ certProfileId }) => certProfileId === profileId);
  }

  /** The one with the greatest id. */
  async getLastByProfileId(
    profileId: string,
    forceRefresh = false,
  ): Promise<Cached<HksEnrollRecord> | undefined> {
    return findLast(await this.getAll(forceRefresh), profileId);
  }

  protected getCache() {
    return HksEnrollCache.getInstance();
  }

  protected async refresh(): Promise<HksEnrollRecord[]> {
    const records = await DeviceManager.getInstance().getEnrollments();
    return records.map((record) =>
      record.status === EnrollStatus.READY && refusedRequests.has(record.id)
        ? { ...record, status: EnrollStatus.REJECTED }
        : record,
    );
  }
}

/** Digits alone count by their value, which a text of them doesn't show. */
const toOrder = (id: string) => (/^\d+$/.test(id) ? id.padStart(40, '0') : id);

/** The profile's request with the greatest id. */
export function findLast<T extends HksEnrollRecord>(
  enrollments: readonly T[],
  profileId: string,
): T | undefined {
  const [first, ...others] = enrollments.filter(({ certProfileId }) => certProfileId === profileId);
  return others.reduce(
    (last, enrollment) => (toOrder(last!.id) < toOrder(enrollment.id) ? enrollment : last),
    first,
  );
}
