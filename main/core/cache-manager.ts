import type { BaseCache, Cached } from './cache';
import { Lock } from './lock';
import { Logger } from './logger';
import { Manager } from './manager';

const log = Logger.getLogger('CacheManager');

const ONE_DAY_MS = 86_400_000;

/** The base of managers of cached records, above all of those that the web service fills. */
export abstract class CacheManager<T extends { id: string }> extends Manager {
  protected readonly cacheLock = new Lock();
  protected readonly cache: BaseCache<T>;
  protected lastRefresh: Date | undefined;
  private latestRefresh = Promise.resolve();

  constructor() {
    super();
    this.cache = this.getCache();
  }

  /** Asked once, before the fields of a subclass are set. */
  protected abstract getCache(): BaseCache<T>;

  /** The complete current list from the web service. */
  protected abstract refresh(): Promise<T[]>;

  override async start(): Promise<void> {
    await super.start();
    this.cache.load();
  }

  async _get(id: string, refreshIfNotFound = false): Promise<Cached<T> | null> {
    const found = this.cache.get(id);
    if (found) return found;
    log.debug(`_get():cache with id=${id} not found in ${this.cache.getLabel()} cache`);
    if (!refreshIfNotFound) return null;
    log.debug('_get():refreshing all cache');
    await this._getAll(true);
    return this.cache.get(id);
  }

  async _getAll(forceRefresh = false, refreshIfNoRecord = false): Promise<Cached<T>[]> {
    const isDue = () => refreshIfNoRecord && this.isRefreshDue();
    // Only who wants something new waits for the web service: until it has answered, the former records hold.
    if (forceRefresh || isDue()) {
      this.latestRefresh = this.locked(async () => {
        if (forceRefresh || isDue()) await this.refreshAll();
      });
      await this.latestRefresh;
    }
    const items = this.cache.getAll();
    if (items.length > 0)
      this.lastRefresh = new Date(Math.min(...items.map((item) => item.cachedDate.getTime())));
    return items;
  }

  clearAll(): Promise<void> {
    return this.locked(async () => {
      this.cache.removeAll();
      this.cache.save();
    });
  }

  /** For who has seen that a refresh began. Fails as it does. */
  waitForRefresh(): Promise<void> {
    return this.latestRefresh;
  }

  getLastRefresh(): Date | undefined {
    return this.lastRefresh;
  }

  private locked<R>(work: () => Promise<R>): Promise<R> {
    return this.cacheLock.acquire(`${this.cache.getLabel()}LOCK`, work);
  }

  /** An empty answer is asked for again once a day at most. */
  private isRefreshDue(): boolean {
    if (this.cache.hasCurrent()) return false;
    log.debug('_getAll():No records found in cache');
    if (!this.lastRefresh || Date.now() - this.lastRefresh.getTime() >= ONE_DAY_MS) return true;
    log.debug('_getAll():Last refresh was within a day, no need to refresh');
    return false;
  }

  private async refreshAll(): Promise<void> {
    log.info('_getAll():Refreshing all cache');
    // An empty answer from before says nothing of now, also when this one fails.
    if (this.cache.size() === 0) this.lastRefresh = undefined;
    const items = await this.refresh();
    // Looked at before anything is dropped: one bad record must not cost all the good ones.
    if (items.some((item) => !item.id)) {
      log.error('_getAll():item has no id');
      throw new Error("Cache item requires attribute 'id' to be cached");
    }
    this.lastRefresh = new Date();
    await this.cache.replaceAll(items);
    await this.cache.saveSoon();
  }
}
