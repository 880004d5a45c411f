import { cpSync, existsSync, mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { removeHeld, renameHeld } from '../../../platform/host/rename-held';
import { TEMP_DIR, TOKEN_DIR } from '../../core/context-utils';

/**
 * The files of the software key store while a token of it is replaced. Everything that takes time or room comes
 * before the old token goes. The new one then comes into its place in one step, and counts once the key store has shown
 * it. Until then the folder `OUTPUT` isn't empty, and whoever finds it so brings the old one back from the copy.
 */

export const SAFETY_COPY = join(TEMP_DIR, 'bkup');
/** Holds the new token until it is in its place, and then a file with this ending that names it. */
export const OUTPUT = join(TEMP_DIR, 'tokens');
const PLACED = '.placed';

const COPY_TRIES = 5;
/** Also one that was cut off. */
const BACKUP_FILE = /^HVL-\d{8}\.bkup(\..*)?$/;
/** Folders of tokens that were being removed or moved. */
const UNFINISHED = '.tmp';

/** Throws, and changes nothing, when the old token of an earlier attempt can't return. */
export function saveTokens(): void {
  undoReplacement();
  for (let tries = 1; ; tries++) {
    try {
      removeHeld(SAFETY_COPY);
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

/** Puts the new token into its place, for the time being. Comes after the old one was removed. */
export function placeToken(name: string): void {
  const [place, saved] = [join(TOKEN_DIR, name), join(SAFETY_COPY, name)];
  mkdirSync(TOKEN_DIR, { recursive: true, mode: 0o700 });
  if (existsSync(place)) {
    // Another token, which has been in use since it was copied.
    removeHeld(saved);
    move(place, saved);
  }
  writeFileSync(join(OUTPUT, name + PLACED), '');
  move(join(OUTPUT, name), place);
}

/** The new token is the one that was wanted, so the old one goes for good. */
export function keepReplacement(name: string): void {
  removeHeld(join(OUTPUT, name + PLACED));
}

/** Brings back what a replacement has removed that didn't come to its end, and clears up after every other. */
export function undoReplacement(): void {
  const left = listFolder(OUTPUT);
  if (left.length > 0 && existsSync(SAFETY_COPY)) {
    for (const marker of left.filter((each) => each.endsWith(PLACED))) {
      const name = basename(marker, PLACED);
      const place = join(TOKEN_DIR, name);
      if (!left.includes(name) && existsSync(place)) move(place, join(OUTPUT, name));
      // From now on what stands in the place is the old one.
      removeHeld(join(OUTPUT, marker));
    }
    moveMissing(SAFETY_COPY, TOKEN_DIR);
  }
  const remains = [
    ...listFolder(TEMP_DIR)
      .filter((name) => BACKUP_FILE.test(name))
      .map((name) => join(TEMP_DIR, name)),
    ...listFolder(TOKEN_DIR)
      .filter((name) => name.endsWith(UNFINISHED))
      .map((name) => join(TOKEN_DIR, name)),
  ];
  // In this order: a copy that stays alone is never brought back.
  for (const path of [OUTPUT, SAFETY_COPY, ...remains]) removeHeld(path);
}

const listFolder = (path: string) => (existsSync(path) ? readdirSync(path) : []);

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
    renameHeld(source, target);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EXDEV') throw error;
    const whole = target + UNFINISHED;
    removeHeld(whole);
    cpSync(source, whole, { recursive: true });
    renameHeld(whole, target);
    removeHeld(source);
  }
}
