import { BaseCache } from '../../core/cache';

/** No request waits for longer. */
const LIFETIME_MS = 365 * 86_400_000;

const cache = new BaseCache('refusedRequests', LIFETIME_MS);

/**
 * Requests whose certificates the web service has refused to issue, although it goes on listing them as ready. Their keys
 * are gone.
 */
export const refusedRequests = {
  has: (enrollmentId: string): boolean => cache.get(enrollmentId) !== null,

  add(enrollmentId: string): void {
    cache.set(enrollmentId, {});
    cache.save();
  },
};
