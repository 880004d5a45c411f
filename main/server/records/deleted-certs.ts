import { BaseCache } from '../../core/cache';

const cache = new BaseCache('deletedCerts');

/**
 * What the user has deleted on this computer, by SHA-256 thumbprint. A deletion can leave the key, to which the program
 * would bring the certificate back.
 */
export const deletedCerts = {
  has: (thumbprintSha256: string): boolean => cache.get(thumbprintSha256) !== null,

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
