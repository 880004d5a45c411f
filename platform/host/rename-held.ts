import { renameSync, rmSync } from 'node:fs';

const PAUSE_MS = 50;
const HELD = ['EPERM', 'EACCES', 'EBUSY', 'ENOTEMPTY'];

/**
 * On Windows a virus scanner often holds a new file for a moment, and nobody can rename it or its folder then. Everybody
 * else waits meanwhile: two seconds at most.
 */
export function renameHeld(source: string, target: string, tries = 40): void {
  tryWhileHeld(() => renameSync(source, target), tries);
}

/** The same for the removal of a file or a whole folder, if there is one: one and a half seconds at most. */
export function removeHeld(path: string): void {
  tryWhileHeld(() => rmSync(path, { recursive: true, force: true }), 30);
}

/** @param codes of the errors that say so */
export function tryWhileHeld<T>(work: () => T, tries: number, codes = HELD): T {
  for (let triesLeft = tries; ; triesLeft--) {
    try {
      return work();
    } catch (error) {
      const isHeld = codes.includes((error as NodeJS.ErrnoException).code ?? '');
      if (process.platform !== 'win32' || !isHeld || triesLeft === 1) throw error;
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, PAUSE_MS);
    }
  }
}
