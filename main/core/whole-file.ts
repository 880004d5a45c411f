import { randomUUID } from 'node:crypto';
import { existsSync, readdirSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { renameHeld } from '../../platform/host/rename-held';

/** The program does without some of these files, so it waits no longer than half a second. */
const RENAME_TRIES = 10;

/** Writes the whole file or leaves the old one: a crash or a full disk never gives half a file. */
export function writeWholeFile(file: string, data: string | Uint8Array): void {
  const temporary = `${file}.${randomUUID()}.tmp`;
  try {
    writeFileSync(temporary, data, { mode: 0o600, flush: true });
    renameHeld(temporary, file, RENAME_TRIES);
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
    renameHeld(temporary, file, RENAME_TRIES);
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
