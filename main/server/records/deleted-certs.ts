import { BaseCache } from '../../core/cache';

const cache = new BaseCache('deletedCerts');

/**
 * What the user has deleted on this computer, by SHA-256 thumbprint. A deletion can leave the key, to which the program
 * would bring the certificate back.
 */
export const deletedCerts = {
  /** Whether it was deleted, and not before `since`. */
  has(thumbprintSha256: string, since = new Date(0)): boolean {
    const deleted = cache.get(thumbprintSha256);
    return deleted !== null && deleted.cachedDate >= since;
  },

  add(thumbprintSha256: string): void {
    cache.set(thumbprintSha256, {});
    cache.save();
  },

  remove(thumbprintSha256: string): void {
    if (!deletedCerts.has(thumbprintSha256)) return;
    cache.remove(thumbprintSha256);
    cache.save();
  },
};
