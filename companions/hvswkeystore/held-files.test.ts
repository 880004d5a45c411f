import { renameSync } from 'node:fs';
import { expect, it, vi } from 'vitest';
import { ObjectClass } from '../../platform/cryptoki/constants';
import { load, makeToken, newFolder, openSession, PIN } from './fixture';

vi.mock('node:fs', async (original) => {
  const fs = await original<typeof import('node:fs')>();
  return { ...fs, renameSync: vi.fn(fs.renameSync) };
});

it('makes a token whole while a virus scanner holds each new file for a moment', async () => {
  const { renameSync: rename } = await vi.importActual<typeof import('node:fs')>('node:fs');
  vi.spyOn(process, 'platform', 'get').mockReturnValue('win32');
  const held = new Set<unknown>();
  vi.mocked(renameSync).mockImplementation((source, target) => {
    if (held.has(source)) return rename(source, target);
    held.add(source);
    throw Object.assign(new Error('held'), { code: 'EPERM' });
  });
  const folder = newFolder();
  const { session } = makeToken(load(folder));
  session.create({ class: ObjectClass.DATA, token: true, private: true, label: 'kept' });

  const library = load(folder);
  const reopened = openSession(library, library.C_GetSlotList(true)[0]!);
  reopened.login(PIN);
  expect([...reopened.find({ label: 'kept' })]).toHaveLength(1);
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
  expect(refused).toHaveLength(1);
});
