import { once } from 'node:events';
import { mkdtempSync, renameSync, rmSync, statSync } from 'node:fs';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { handOverOrStart, InstanceLock } from './instance-lock';

const handover = {
  argv: ['node', 'main.js', 'hvkeyward://dashboard'],
  workingFolder: '/somewhere',
  data: null,
};

describe('the instance lock', () => {
  let folder: string;
  const locks: InstanceLock[] = [];
  const create = (home: string, onHandover = vi.fn()) => {
    const lock = new InstanceLock(home, onHandover);
    locks.push(lock);
    return lock;
  };

  beforeEach(() => {
    folder = mkdtempSync(join(tmpdir(), 'lock-'));
  });

  afterEach(() => {
    vi.restoreAllMocks();
    for (const lock of locks.splice(0)) lock.stopListening();
    rmSync(folder, { recursive: true, force: true });
  });

  it.each([
    { name: 'a short home', home: 'home' },
    { name: 'a home whose path is longer than a socket address', home: 'x'.repeat(120) },
  ])('is held once in $name, and is closed to other users', async ({ home }) => {
    const path = join(folder, home);
    const onHandover = vi.fn();
    const first = create(path, onHandover);
    expect(await first.acquire(handover)).toBe(true);
    expect(statSync(join(path, 'instance.sock')).mode & 0o777).toBe(0o600);
    expect(await create(path).acquire(handover)).toBe(false);
    expect(onHandover).toHaveBeenCalledExactlyOnceWith(handover);
  });

  it.each([
    { name: 'starts an instance where none runs', home: '.', starts: 1 },
    { name: 'starts one also where the user has moved the home away', home: 'gone', starts: 1 },
    { name: 'only waits where one is starting or ending', home: '.', isHeld: true, starts: 0 },
  ])('$name', async ({ home, isHeld, starts }) => {
    const path = join(folder, home);
    if (isHeld) {
      const lock = create(path);
      await lock.acquire(handover);
      lock.stopListening();
    }
    const start = vi.fn(async () => undefined);
    vi.spyOn(performance, 'now').mockReturnValueOnce(0).mockReturnValueOnce(0).mockReturnValue(Infinity);
    expect(await handOverOrStart(path, handover, start)).toBe(false);
    expect(start).toHaveBeenCalledTimes(starts);
  });

  it('is kept from a second link until the start for the first one is over', async () => {
    const startAgain = vi.fn();
    const now = vi.spyOn(performance, 'now').mockReturnValue(Infinity);
    for (let i = 0; i < 4; i++) now.mockReturnValueOnce(0);
    await handOverOrStart(folder, handover, async () => {
      await handOverOrStart(folder, handover, startAgain);
    });
    expect(startAgain).not.toHaveBeenCalled();
  });

  it('goes to one of several starts at the same moment, also after a killed instance', async () => {
    const path = join(folder, 'instance.sock');
    const server = createServer().listen(path);
    await once(server, 'listening');
    // Closing would remove the file: moved away and back, it stays behind as after a kill.
    renameSync(path, `${path}.kept`);
    server.close();
    await once(server, 'close');
    renameSync(`${path}.kept`, path);
    const results = await Promise.all(Array.from({ length: 8 }, () => create(folder).acquire(handover)));
    expect(results.filter((isHolder) => isHolder)).toHaveLength(1);
  });
});
