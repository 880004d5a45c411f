/*
 * Tests how the store copes with files that another program holds, as happens on Windows. node:fs
 * is replaced by wrappers that note which files are open and whose renaming and truncating can be
 * made to fail. Each test loads the library on a new folder of its own.
 */
import { type PathLike, readdirSync, renameSync, truncateSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, it, vi } from 'vitest';
import { ObjectClass } from '../../platform/cryptoki/constants';
import { withHeldFiles } from '../../testbed/harness/held-files';
import { load, makeToken, newFolder, openSession, PIN, SO_PIN } from './fixture';

/**
 * Maps open descriptors to paths. It is hoisted because vi.mock moves above the imports and its
 * factory needs the map.
 */
const opened = vi.hoisted(() => new Map<number, PathLike>());

vi.mock(import('node:fs'), async (original) => {
  const files = await (await import('../../testbed/harness/held-files')).holdable(original);
  return {
    ...files,
    renameSync: vi.fn(files.renameSync),
    truncateSync: vi.fn(files.truncateSync),
    openSync(path, flags, mode) {
      // An open that throws never reaches the map, so it holds only files that are really open.
      const file = files.openSync(path, flags, mode);
      opened.set(file, path);
      return file;
    },
    closeSync(file) {
      files.closeSync(file);
      opened.delete(file);
    },
  };
});

// Without this the pretended Windows platform would leak into the next test.
afterEach(() => void vi.restoreAllMocks());

it('makes a token whole while a virus scanner holds each file for a moment, and another in its place', async () => {
  const folder = newFolder();
  const data = { class: ObjectClass.DATA, token: true, private: true };
  await withHeldFiles(async () => {
    const library = load(folder);
    const { slot, session } = makeToken(library);
    session.create({ ...data, label: 'kept' });
    // A second library on the same folder shares no memory with the first, so what it finds was
    // read from disk.
    const other = load(folder);
    const reopened = openSession(other, other.C_GetSlotList(true)[0]!);
    reopened.login(PIN);
    expect([...reopened.find({ label: 'kept' })]).toHaveLength(1);

    // C_InitToken refuses while this library has a session on the slot.
    library.C_CloseAllSessions(slot);
    library.C_InitToken(slot, SO_PIN, 'New');
  });
  const [token] = readdirSync(folder);
  // Leftovers of the first token or of unfinished writes would raise this count.
  expect(readdirSync(join(folder, token!))).toHaveLength(2);
});

it('counts no right PIN as a wrong one while a virus scanner reads each changed file that nobody has open', () => {
  const library = load(newFolder());
  const { slot, session } = makeToken(library);
  vi.spyOn(process, 'platform', 'get').mockReturnValue('win32');
  const truncate = vi.mocked(truncateSync).getMockImplementation()!;
  vi.mocked(truncateSync).mockImplementation((path) => {
    // A file that this process has open is truncated as usual; any other fails as if a scanner
    // were reading it.
    if ([...opened.values()].includes(path as string)) return truncate(path);
    throw Object.assign(new Error('read'), { code: 'EBUSY' });
  });
  for (let login = 1; login <= 11; login++) {
    session.logout();
    session.login(PIN);
  }
  expect(library.C_GetTokenInfo(slot).flags & 0x70000).toBe(0);
});

it('lets nobody wait at a login whose time can never be noted', () => {
  const { session } = makeToken(load(newFolder()));
  session.logout();
  vi.spyOn(process, 'platform', 'get').mockReturnValue('win32');
  const refused: unknown[] = [];
  vi.mocked(renameSync).mockImplementation((source) => {
    refused.push(source);
    throw Object.assign(new Error('read-only'), { code: 'EPERM' });
  });
  session.login(PIN);
  // A login that tried the rename again would have left a second entry. It must also succeed
  // although the rename failed.
  expect(refused).toHaveLength(1);
});
