import { cpSync, existsSync, mkdirSync, readdirSync, renameSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { TEMP_DIR, TOKEN_DIR } from '../../core/context-utils';

/**
 * The files of the software key store while a token of it is replaced. Everything that takes time or room comes
 * before the old token goes. The new one then comes into its place in one step, and whoever finds it still outside
 * knows that the step never came: the old one returns from the copy.
 */

export const SAFETY_COPY = join(TEMP_DIR, 'bkup');
/** Holds the new token until it is in its place. */
export const OUTPUT = join(TEMP_DIR, 'tokens');

const COPY_TRIES = 5;
const BACKUP_FILE = /^HVL-\d{8}\.bkup$/;

/** Throws, and changes nothing, when the old token of an earlier attempt can't return. */
export function saveTokens(): void {
  undoReplacement();
  for (let tries = 1; ; tries++) {
    try {
      rmSync(SAFETY_COPY, { recursive: true, force: true });
      mkdirSync(SAFETY_COPY, { recursive: true, mode: 0o700 });
      if (existsSync(TOKEN_DIR)) cpSync(TOKEN_DIR, SAFETY_COPY, { recursive: true, dereference: true });
      break;
    } catch (error) {
      // Other tokens stay in use, and a file of theirs may go while it is copied.
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT' || tries === COPY_TRIES) throw error;
    }
  }
  mkdirSync(OUTPUT, { recursive: true, mode: 0o700 });
}

/** Puts the new token into its place. Comes after the old one was removed. */
export function placeToken(name: string): void {
  const place = join(TOKEN_DIR, name);
  rmSync(place, { recursive: true, force: true });
  mkdirSync(TOKEN_DIR, { recursive: true, mode: 0o700 });
  move(join(OUTPUT, name), place);
}

/** Brings back what a replacement has removed that didn't come to its end, and clears up after every other. */
export function undoReplacement(): void {
  const isUndone = existsSync(OUTPUT) && readdirSync(OUTPUT).length > 0;
  if (isUndone && existsSync(SAFETY_COPY)) moveMissing(SAFETY_COPY, TOKEN_DIR);
  // In this order: a copy that stays alone is never brought back.
  for (const path of [OUTPUT, SAFETY_COPY, ...backupFiles()]) rmSync(path, { recursive: true, force: true });
}

function backupFiles(): string[] {
  const names = existsSync(TEMP_DIR) ? readdirSync(TEMP_DIR) : [];
  return names.filter((name) => BACKUP_FILE.test(name)).map((name) => join(TEMP_DIR, name));
}

/** What is there has stayed, or is newer. */
function moveMissing(from: string, to: string): void {
  mkdirSync(to, { recursive: true, mode: 0o700 });
  for (const entry of readdirSync(from, { withFileTypes: true })) {
    const [source, target] = [join(from, entry.name), join(to, entry.name)];
    if (!existsSync(target)) move(source, target);
    else if (entry.isDirectory()) moveMissing(source, target);
  }
}

/** In one step, and on one disk without any room. */
function move(source: string, target: string): void {
  try {
    renameSync(source, target);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EXDEV') throw error;
    const whole = `${target}.tmp`;
    rmSync(whole, { recursive: true, force: true });
    cpSync(source, whole, { recursive: true });
    renameSync(whole, target);
    rmSync(source, { recursive: true, force: true });
  }
}
