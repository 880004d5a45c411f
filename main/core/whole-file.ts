import { randomUUID } from 'node:crypto';
import { existsSync, readdirSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { Misc } from './misc';

const RENAME_TRIES = 10;
const RENAME_PAUSE_MS = 50;

/** Writes the whole file or leaves the old one: a crash or a full disk never gives half a file. */
export function writeWholeFile(file: string, data: string | Uint8Array): void {
  const temporary = `${file}.${randomUUID()}.tmp`;
  try {
    writeFileSync(temporary, data, { mode: 0o600, flush: true });
    replace(temporary, file);
  } catch (error) {
    rmSync(temporary, { force: true });
    throw error;
  }
}

/** The same while everybody else has his turn. */
export async function writeWholeFileAsync(file: string, data: string): Promise<void> {
  const temporary = `${file}.${randomUUID()}.tmp`;
  try {
    await writeFile(temporary, data, { mode: 0o600, flush: true });
    replace(temporary, file);
  } catch (error) {
    rmSync(temporary, { force: true });
    throw error;
  }
}

/** How the copies are named that exist only until they are whole, here and where log files are packed. */
const UNFINISHED = /\.[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}(?:\.tmp)?$/;

/** Removes what earlier runs were killed over. Only for the one instance that runs. */
export function removeUnfinished(folder: string): void {
  const startMs = Date.now() - process.uptime() * 1000;
  for (const name of existsSync(folder) ? readdirSync(folder) : []) {
    const file = join(folder, name);
    // What this run writes at the moment stays.
    const isLeft =
      UNFINISHED.test(name) && (statSync(file, { throwIfNoEntry: false })?.mtimeMs ?? startMs) < startMs;
    if (isLeft) rmSync(file, { force: true });
  }
}

/** On Windows a virus scanner often holds a new file for a moment, and nobody can rename it then. */
function replace(temporary: string, file: string): void {
  for (let tries = 1; ; tries++) {
    try {
      renameSync(temporary, file);
      return;
    } catch (error) {
      const isHeld = ['EPERM', 'EACCES', 'EBUSY'].includes((error as NodeJS.ErrnoException).code ?? '');
      if (!Misc.isWin() || !isHeld || tries === RENAME_TRIES) throw error;
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, RENAME_PAUSE_MS);
    }
  }
}
