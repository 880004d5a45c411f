import { appendFileSync, closeSync, openSync, statSync, truncateSync } from 'node:fs';
import { tryWhileHeld } from '../../platform/host/rename-held';
import { writeWhole } from './files';

/** A file with one byte for each wrong PIN since the last right one. Whatever becomes of it, the right PIN must do. */

/** Waits only for a file that somebody else is reading, and not for one that can never be written. */
const whileRead = <T>(write: () => T) => tryWhileHeld(write, 30, ['EBUSY']);

export function countWrongPins(path: string): number {
  const file = statSync(path, { throwIfNoEntry: false });
  return file?.isFile() ? file.size : 0;
}

/**
 * Checks a PIN that counts as wrong until it has proved right. Virus scanners on Windows read each changed file, and
 * nobody can write it meanwhile. So it stays open there, which keeps them out until the right PIN is no longer counted.
 */
export function whileWritable<T>(path: string, check: () => T): T {
  if (process.platform !== 'win32') return check();
  let file: number | undefined;
  try {
    file = whileRead(() => openSync(path, 'a', 0o600));
  } catch {
    // Then it can't be written either, and `addWrongPin` knows what to do.
  }
  try {
    return check();
  } finally {
    if (file !== undefined) closeSync(file);
  }
}

/** Gives the new number. */
export function addWrongPin(path: string): number {
  const count = countWrongPins(path) + 1;
  try {
    appendFileSync(path, '.', { mode: 0o600 });
  } catch {
    try {
      // The file of another user can't be changed, but replaced.
      writeWhole(path, '.'.repeat(count), { durable: false });
    } catch {
      // The disk may be full. Who can fill it could as well copy the token and guess there.
    }
  }
  return Math.max(count, countWrongPins(path));
}

/** Needs no room on the disk, or right PINs would count as wrong while it is full. */
export function forgetWrongPins(path: string): void {
  try {
    whileRead(() => truncateSync(path));
  } catch {
    // There is none, or it couldn't be written before either.
  }
}
