import { appendFileSync, statSync, truncateSync } from 'node:fs';
import { writeWhole } from './files';

/** A file with one byte for each wrong PIN since the last right one. Whatever becomes of it, the right PIN must do. */

export function countWrongPins(path: string): number {
  const file = statSync(path, { throwIfNoEntry: false });
  return file?.isFile() ? file.size : 0;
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
    truncateSync(path);
  } catch {
    // There is none, or it couldn't be written before either.
  }
}
