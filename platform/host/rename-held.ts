import { renameSync } from 'node:fs';

const PAUSE_MS = 50;

/**
 * On Windows a virus scanner often holds a new file for a moment, and nobody can rename it or its folder then. Everybody
 * else waits meanwhile: two seconds at most.
 */
export function renameHeld(source: string, target: string, tries = 40): void {
  for (let triesLeft = tries; ; triesLeft--) {
    try {
      renameSync(source, target);
      return;
    } catch (error) {
      const isHeld = ['EPERM', 'EACCES', 'EBUSY'].includes((error as NodeJS.ErrnoException).code ?? '');
      if (process.platform !== 'win32' || !isHeld || triesLeft === 1) throw error;
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, PAUSE_MS);
    }
  }
}
