/*
 * Checks the cache against the real resolver: the spy counts calls to `lookup` but lets them
 * through.
 */
import { lookup } from 'node:dns/promises';
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { IpCache } from './ip-cache';

vi.mock('node:dns/promises', { spy: true });
beforeEach(() => void vi.clearAllMocks());

it('looks a host up once a minute, or when it is told to forget it', async () => {
  // Only `Date` is faked, so that timers keep running during the real lookups.
  vi.useFakeTimers({ toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  const address = await IpCache.get('localhost');
  expect(address).toMatch(/^(127\.0\.0\.1|::1)$/);
  expect(await IpCache.get('localhost')).toBe(address);
  expect(lookup).toHaveBeenCalledTimes(1);
  IpCache.remove('localhost');
  expect(await IpCache.get('localhost')).toBe(address);
  expect(lookup).toHaveBeenCalledTimes(2);
  // Exactly at the end of the minute the entry has expired, because `get` compares with `<`.
  vi.advanceTimersByTime(60_000);
  await IpCache.get('localhost');
  expect(lookup).toHaveBeenCalledTimes(3);
});

it('fails for a host that does not exist', async () => {
  await expect(IpCache.get('not a host')).rejects.toThrow();
});
