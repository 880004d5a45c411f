import { mkdtempSync, readdirSync, readFileSync, renameSync, utimesSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, it, vi } from 'vitest';
import { removeUnfinished, writeWholeFile } from './whole-file';

vi.mock('node:fs', async (original) => {
  const fs = await original<typeof import('node:fs')>();
  return { ...fs, renameSync: vi.fn(fs.renameSync) };
});

const held = () => {
  throw Object.assign(new Error('held'), { code: 'EPERM' });
};
let folder: string;
let file: string;

beforeEach(() => {
  folder = mkdtempSync(join(homedir(), 'files-'));
  file = join(folder, 'config.json');
  writeFileSync(file, 'old');
  vi.spyOn(process, 'platform', 'get').mockReturnValue('win32');
});

it('waits for a virus scanner that holds the new file for a moment', () => {
  vi.mocked(renameSync).mockImplementationOnce(held).mockImplementationOnce(held);
  writeWholeFile(file, 'new');
  expect(readFileSync(file, 'utf8')).toBe('new');
});

it('leaves the old file and nothing else when the new one can not take its place', () => {
  for (let tries = 0; tries < 10; tries++) vi.mocked(renameSync).mockImplementationOnce(held);
  expect(() => writeWholeFile(file, 'new')).toThrow('held');
  expect(readFileSync(file, 'utf8')).toBe('old');
  expect(readdirSync(folder)).toEqual(['config.json']);
});

it('clears what earlier runs were killed over, and nothing that is being written', () => {
  const id = '0a1b2c3d-0000-4000-8000-00000000000f';
  const earlier = [`config.json.${id}.tmp`, `keyward-20250304.log.gz.${id}`, 'notes.tmp'];
  for (const name of earlier) {
    writeFileSync(join(folder, name), '');
    utimesSync(join(folder, name), 1, 1);
  }
  writeFileSync(join(folder, `cache.${id}.tmp`), '');
  removeUnfinished(folder);
  expect(readdirSync(folder).sort()).toEqual([`cache.${id}.tmp`, 'config.json', 'notes.tmp']);
});
