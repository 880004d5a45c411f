import { AsyncResource } from 'node:async_hooks';
import AsyncLock from 'async-lock';

/** Work that asks for the same key runs one after the other. It doesn't let its holder in again. */
export class Lock {
  private readonly locks = new AsyncLock({ maxPending: Number.POSITIVE_INFINITY });

  acquire<T>(key: string, work: () => T | Promise<T>): Promise<T> {
    // Whoever had to wait would otherwise run on behalf of the one before.
    const bound = AsyncResource.bind(work);
    return this.locks.acquire(key, async () => bound());
  }

  isBusy(key?: string): boolean {
    return this.locks.isBusy(key);
  }
}
