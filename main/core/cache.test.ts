import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { BaseCache } from './cache';
import { CacheManager } from './cache-manager';
import { ConfigManager } from './config/config-manager';
import { RecordCache } from './record-cache';

const HOUR = 3_600_000;
const folder = join(homedir(), '.halvern-keyward', 'cache');
const fileOf = (label: string) => join(folder, label);

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['Date'], now: 1_700_000_000_000 });
  vi.spyOn(console, 'log').mockImplementation(() => {});
  rmSync(folder, { recursive: true, force: true });
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

describe('a cache file', () => {
  it('gives the same items back, whole-number ids first, under a new vector each time', () => {
    const cache = new BaseCache('people');
    cache.set('b', { name: 'Zoë' });
    cache.set('10', { name: 'ten' });
    cache.set('9', { name: 'nine' });
    vi.advanceTimersByTime(5);
    cache.set('b', { name: 'Zoë 2' });
    expect(cache.getIds()).toEqual(['b', '10', '9']);
    expect(cache.save()).toBe(true);
    const first = readFileSync(fileOf('people'), 'latin1');
    cache.save();
    expect(readFileSync(fileOf('people'), 'latin1')).not.toBe(first);

    vi.advanceTimersByTime(HOUR);
    expect(new BaseCache('people').getAll()).toEqual([
      { name: 'nine', cachedDate: new Date(1_700_000_000_000) },
      { name: 'ten', cachedDate: new Date(1_700_000_000_000) },
      { name: 'Zoë 2', cachedDate: new Date(1_700_000_000_005) },
    ]);
  });

  it('keeps an item no longer when the clock ran ahead as it was stored', () => {
    vi.advanceTimersByTime(30 * HOUR);
    const cache = new BaseCache('ahead', HOUR);
    cache.set('a', {});
    vi.setSystemTime(1_700_000_000_000);
    expect(cache.size()).toBe(1);
    vi.advanceTimersByTime(HOUR + 1);
    expect(cache.size()).toBe(0);
  });

  it('keeps its items when a later start finds the clock years behind, until that is right again', () => {
    const cache = new BaseCache('behind', HOUR);
    cache.set('a', {});
    cache.save();
    vi.setSystemTime(1_000_000_000_000);
    const restarted = new BaseCache('behind', HOUR);
    expect(restarted.size()).toBe(1);
    restarted.save();
    vi.setSystemTime(1_700_000_000_000 + HOUR);
    for (const each of [restarted, new BaseCache('behind', HOUR)]) expect(each.size()).toBe(1);
    vi.advanceTimersByTime(1);
    expect(restarted.size()).toBe(0);
  });

  it('finds records again that have numbers for ids', async () => {
    const cache = new BaseCache<{ id: string }>('numbered');
    const id = 5 as unknown as string;
    await cache.replaceAll([{ id }]);
    cache.save();
    for (const each of [cache, new BaseCache('numbered')]) {
      expect([each.get(id), each.get('5')]).toMatchObject([{ id }, { id }]);
    }
  });

  it('can be read with openssl alone', () => {
    const cache = new BaseCache('plain');
    cache.set('a', { x: 'ü' });
    cache.save();
    const [iv = '', encrypted = ''] = readFileSync(fileOf('plain'), 'latin1').split('|');
    const key = createHash('sha256')
      .update(`ZrxLodge:${fileOf('plain')}`)
      .digest('hex');
    const command = [
      'enc',
      '-d',
      '-aes-256-cbc',
      '-a',
      '-A',
      '-K',
      key,
      '-iv',
      Buffer.from(iv, 'base64').toString('hex'),
    ];
    const text = execFileSync('openssl', command, { input: encrypted, encoding: 'utf8' });
    expect(iv).toHaveLength(24);
    expect(text).toBe(
      `{"a":{"id":"a","data":"${Buffer.from('{"x":"ü"}').toString('base64')}","date":1700000000000}}`,
    );
  });

  it.each([
    { name: 'an empty file', change: () => '', stays: true },
    { name: 'a text without a separator', change: (text: string) => text.replace('|', ''), stays: false },
    { name: 'a text with two separators', change: (text: string) => `${text}|`, stays: false },
    { name: 'a shortened text', change: (text: string) => text.slice(0, -24), stays: false },
    {
      name: 'an item that is no JSON',
      change: () => new BaseCache('damaged').encrypt('{"a":{"id":"a","data":"eyJ4","date":1}}'),
      stays: false,
    },
  ])('starts empty from $name', ({ change, stays }) => {
    const cache = new BaseCache('damaged');
    cache.set('a', { x: 'y'.repeat(50) });
    cache.save();
    writeFileSync(fileOf('damaged'), change(readFileSync(fileOf('damaged'), 'latin1')));
    expect(new BaseCache('damaged').size()).toBe(0);
    expect(existsSync(fileOf('damaged'))).toBe(stays);
  });

  it('that is copied from another place is dropped', () => {
    const cache = new BaseCache('here');
    cache.set('a', {});
    cache.save();
    writeFileSync(fileOf('there'), readFileSync(fileOf('here')));
    expect(new BaseCache('there').getIds()).toEqual([]);
    expect(existsSync(fileOf('there'))).toBe(false);
  });

  it.each([
    { name: 'for a moment keeps its items', isBack: true, ids: ['a', 'b'], aside: false },
    { name: 'at all is kept aside', isBack: false, ids: ['b'], aside: true },
  ])('that cannot be read $name', ({ isBack, ids, aside }) => {
    const first = new BaseCache('held');
    first.set('a', {});
    first.save();
    renameSync(fileOf('held'), fileOf('real'));
    mkdirSync(join(fileOf('held'), 'x'), { recursive: true });
    const cache = new BaseCache('held');
    cache.set('b', {});
    if (isBack) {
      rmSync(fileOf('held'), { recursive: true });
      renameSync(fileOf('real'), fileOf('held'));
    }
    expect(cache.save()).toBe(true);
    expect(new BaseCache('held').getIds()).toEqual(ids);
    expect(existsSync(fileOf('held.unread'))).toBe(aside);
  });

  it('is written beside other work, with what changes meanwhile', async () => {
    const cache = new BaseCache('soon');
    cache.set('a', { n: 1 });
    const saved = cache.saveSoon();
    while (!existsSync(folder)) await nextTurn();
    cache.set('a', { n: 2 });
    const long = { text: 'ü'.repeat(1_000_000) };
    cache.set('b', long);
    await Promise.all([saved, cache.saveSoon()]);
    expect(new BaseCache('soon').getAll()).toMatchObject([{ n: 2 }, long]);
  });

  it('lets others have their turn also within one long record', async () => {
    const cache = new BaseCache('long');
    cache.set('a', { text: 'x'.repeat(20_000_000) });
    const looks = vi.spyOn(performance, 'now');
    await cache.saveSoon();
    expect(looks.mock.calls.length).toBeGreaterThan(20);
  });

  it('that cannot be written leaves the items in memory', () => {
    writeFileSync(folder, 'in the way');
    const cache = new BaseCache('blocked');
    cache.set('a', { x: 1 });
    expect(cache.save()).toBe(false);
    expect(cache.get('a')).toMatchObject({ x: 1 });
  });
});

it('drops an item only when it is older than the time to live', () => {
  const cache = new BaseCache('short', HOUR);
  cache.set('a', {});
  vi.advanceTimersByTime(HOUR);
  expect(cache.getIds()).toEqual(['a']);
  vi.advanceTimersByTime(1);
  expect(cache.isExpired('a')).toBe(true);
  expect(cache.get('a')).toBeNull();
});

it('keeps certificate profiles for seven days when the settings say nothing', () => {
  vi.spyOn(ConfigManager.getInstance(), 'getCacheTtlSec').mockReturnValue(0);
  const cache = new RecordCache('profiles');
  cache.set('a', {});
  vi.advanceTimersByTime(7 * 24 * HOUR);
  expect(cache.size()).toBe(1);
  vi.advanceTimersByTime(1);
  expect(cache.size()).toBe(0);
});

it('keeps what has expired where that is better than nothing, and knows that it has', () => {
  const cache = new BaseCache('old', HOUR, true);
  cache.set('a', { n: 1 });
  expect(cache.hasCurrent()).toBe(true);
  vi.advanceTimersByTime(2 * HOUR);
  expect(cache.get('a')).toMatchObject({ n: 1 });
  expect(cache.hasCurrent()).toBe(false);
});

describe('a manager', () => {
  type Item = { id: string; n?: number };

  class TestManager extends CacheManager<Item> {
    refresh = vi.fn(async (): Promise<Item[]> => []);
    protected getCache() {
      return new BaseCache<Item>('items');
    }
  }

  it('asks an empty service again after a day', async () => {
    const manager = new TestManager();
    await manager._getAll(false, false);
    expect(manager.refresh).not.toHaveBeenCalled();
    for (const { hours, calls } of [
      { hours: 0, calls: 1 },
      { hours: 23, calls: 1 },
      { hours: 1, calls: 2 },
    ]) {
      vi.advanceTimersByTime(hours * HOUR);
      expect(await manager._getAll(false, true)).toEqual([]);
      expect(manager.refresh).toHaveBeenCalledTimes(calls);
    }
  });

  it('looks an unknown id up with one refresh, which replaces and stores everything', async () => {
    const manager = new TestManager();
    manager.refresh.mockResolvedValueOnce([{ id: 'old' }]).mockResolvedValueOnce([{ id: 'a', n: 1 }]);
    await manager._getAll(true);
    expect(await manager._get('a')).toBeNull();
    expect(await manager._get('a', true)).toMatchObject({ n: 1 });
    expect(manager.refresh).toHaveBeenCalledTimes(2);

    vi.advanceTimersByTime(HOUR);
    const restarted = new TestManager();
    await restarted.start();
    expect((await restarted._getAll()).map((item) => item.id)).toEqual(['a']);
    expect(restarted.getLastRefresh()).toEqual(new Date(1_700_000_000_000));
  });

  it('asks again when an empty answer was to be replaced and the refresh has failed', async () => {
    const manager = new TestManager();
    await manager._getAll(true);
    manager.refresh.mockRejectedValueOnce(new Error('offline'));
    await expect(manager._getAll(true)).rejects.toThrow('offline');
    manager.refresh.mockResolvedValueOnce([{ id: 'a' }]);
    expect(await manager._getAll(false, true)).toHaveLength(1);
  });

  it('lets a second refresh wait for the first', async () => {
    const manager = new TestManager();
    let running = 0;
    manager.refresh.mockImplementation(async () => {
      expect(++running).toBe(1);
      await new Promise((resolve) => setTimeout(resolve, 20));
      running--;
      return [{ id: 'a' }];
    });
    await Promise.all([manager._getAll(true), manager._getAll(true)]);
    expect(manager.refresh).toHaveBeenCalledTimes(2);
  });

  it.each([
    {
      name: 'fails',
      answer: async () => {
        throw new Error('offline');
      },
      error: 'offline',
    },
    {
      name: 'holds a record without id',
      answer: async () => [{ id: 'b' }, { id: '' }],
      error: "requires attribute 'id'",
    },
  ])('keeps what it has when a refresh $name', async ({ answer, error }) => {
    const manager = new TestManager();
    manager.refresh.mockResolvedValueOnce([{ id: 'a' }]);
    await manager._getAll(true);
    const refreshed = manager.getLastRefresh();
    vi.advanceTimersByTime(HOUR);
    manager.refresh.mockImplementationOnce(answer);
    await expect(manager._getAll(true)).rejects.toThrow(error);
    expect(manager.getLastRefresh()).toEqual(refreshed);
    expect((await manager._getAll()).map((item) => item.id)).toEqual(['a']);
  });
});
