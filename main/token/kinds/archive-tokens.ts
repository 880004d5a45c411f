import { existsSync, mkdirSync, renameSync } from 'node:fs';
import { readdir, readFile } from 'node:fs/promises';
import { join, relative, sep } from 'node:path';
import { BKUP_DIR } from '../../core/context-utils';
import { writeWholeFile } from '../../core/whole-file';
import { backupName } from './key-store-utility';
import { SAFETY_COPY } from './token-files';

/** Keeps the files of all tokens as a zip file for the user. */
export async function archiveTokens(): Promise<void> {
  const pathOf = (ending: string) => join(BKUP_DIR, `${backupName()}${ending}.zip`);
  const content = await zipFolder(SAFETY_COPY);
  mkdirSync(BKUP_DIR, { recursive: true, mode: 0o700 });
  // An earlier archive of this day may hold the only copy of a key.
  let number = 1;
  while (existsSync(pathOf(`-${number}`))) number++;
  if (existsSync(pathOf(''))) renameSync(pathOf(''), pathOf(`-${number}`));
  writeWholeFile(pathOf(''), content);
}

async function zipFolder(folder: string): Promise<Uint8Array> {
  const { Uint8ArrayReader, Uint8ArrayWriter, ZipWriter } = await import('@zip.js/zip.js');
  const zip = new ZipWriter(new Uint8ArrayWriter());
  for (const entry of await readdir(folder, { recursive: true, withFileTypes: true })) {
    if (!entry.isFile()) continue;
    const path = join(entry.parentPath, entry.name);
    const name = relative(folder, path).replaceAll(sep, '/');
    await zip.add(name, new Uint8ArrayReader(await readFile(path)));
  }
  return zip.close();
}
