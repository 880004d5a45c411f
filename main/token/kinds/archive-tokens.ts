import { copyFile, mkdir, readdir, readFile, writeFile } from 'node:fs/promises';
import { join, relative, sep } from 'node:path';
import { Uint8ArrayReader, Uint8ArrayWriter, ZipWriter } from '@zip.js/zip.js';
import { BKUP_DIR, TEMP_DIR } from '../../core/context-utils';
import { backupName } from './key-store-utility';
import { SAFETY_COPY } from './token-files';

/** Keeps the files of all tokens as a zip file for the user. */
export async function archiveTokens(): Promise<void> {
  const name = `${backupName()}.zip`;
  const file = join(TEMP_DIR, name);
  try {
    await writeFile(file, await zipFolder(SAFETY_COPY), { mode: 0o600 });
  } catch (error) {
    throw new Error(`ERROR:${JSON.stringify({ ...(error as Error), message: (error as Error).message })}`);
  }
  await mkdir(BKUP_DIR, { recursive: true, mode: 0o700 });
  await copyFile(file, join(BKUP_DIR, name));
}

async function zipFolder(folder: string): Promise<Uint8Array> {
  const zip = new ZipWriter(new Uint8ArrayWriter());
  for (const entry of await readdir(folder, { recursive: true, withFileTypes: true })) {
    if (!entry.isFile()) continue;
    const path = join(entry.parentPath, entry.name);
    const name = relative(folder, path).replaceAll(sep, '/');
    await zip.add(name, new Uint8ArrayReader(await readFile(path)));
  }
  return zip.close();
}
