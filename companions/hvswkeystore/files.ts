import { randomBytes } from 'node:crypto';
import { closeSync, fsyncSync, openSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { renameHeld } from '../../platform/host/rename-held';

/** Endings of files that were never finished. Nobody reads them. */
export const UNFINISHED = '.tmp';

export function isMissing(error: unknown): boolean {
  const { code } = error as NodeJS.ErrnoException;
  return code === 'ENOENT' || code === 'ENOTDIR';
}

/** Makes the names in a folder survive a power failure. Windows has no such call and needs none. */
export function syncFolder(path: string): void {
  if (process.platform === 'win32') return;
  const folder = openSync(path, 'r');
  try {
    fsyncSync(folder);
  } finally {
    closeSync(folder);
  }
}

/** The file holds its old content or all of the new one, whatever happens on the way. */
export function writeWhole(path: string, text: string, { durable = true } = {}): void {
  writeTogether([[path, text]], { durable });
}

/**
 * `writeWhole` for files of one folder that are of little use without each other. They get their names at the very
 * end, one right after the other: hardly any kill falls in between.
 */
export function writeTogether(files: [path: string, text: string][], { durable = true } = {}): void {
  const written = files.map(([path, text]) => {
    const unfinished = `${path}.${randomBytes(6).toString('hex')}${UNFINISHED}`;
    return { path, text, unfinished };
  });
  try {
    for (const { unfinished, text } of written) writeNew(unfinished, text, durable);
    // Nobody waits for a file that needn't even outlive a power failure.
    for (const { unfinished, path } of written) renameHeld(unfinished, path, durable ? undefined : 1);
  } catch (error) {
    for (const { unfinished } of written) rmSync(unfinished, { force: true });
    throw error;
  }
  if (durable) syncFolder(dirname(files[0]![0]));
}

function writeNew(path: string, text: string, durable: boolean): void {
  const file = openSync(path, 'wx', 0o600);
  try {
    // `writeSync` may stop halfway on a full disk and report no error.
    writeFileSync(file, text);
    if (durable) fsyncSync(file);
  } finally {
    closeSync(file);
  }
}

/** The parsed file, or nothing when there is none. */
export function readJson<T>(path: string): T | undefined {
  try {
    return JSON.parse(readFileSync(path, 'utf8')) as T;
  } catch (error) {
    if (isMissing(error)) return undefined;
    throw error;
  }
}
