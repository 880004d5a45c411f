import { renameSync, rmSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { setTimeout as pause } from 'node:timers/promises';

const PAUSE_MS = 50;
const REMOVE_TRIES = 30;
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
  tryWhileHeld(() => rmSync(path, { recursive: true, force: true }), REMOVE_TRIES);
}

/** The same for a single file, while everybody else has his turn. */
export async function removeHeldFile(path: string): Promise<void> {
  for (let triesLeft = REMOVE_TRIES; ; triesLeft--) {
    try {
      return await rm(path, { force: true });
    } catch (error) {
      if (!isHeld(error, HELD) || triesLeft === 1) throw error;
      await pause(PAUSE_MS);
    }
  }
}

/** @param codes of the errors that say so */
export function tryWhileHeld<T>(work: () => T, tries: number, codes = HELD): T {
  for (let triesLeft = tries; ; triesLeft--) {
    try {
      return work();
    } catch (error) {
      if (!isHeld(error, codes) || triesLeft === 1) throw error;
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, PAUSE_MS);
    }
  }
}

function isHeld(error: unknown, codes: string[]): boolean {
  return process.platform === 'win32' && codes.includes((error as NodeJS.ErrnoException).code ?? '');
}
