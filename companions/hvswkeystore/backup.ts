import { randomUUID } from 'node:crypto';
import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { assertCallerRuns } from './caller';
import { UNFINISHED, writeWhole } from './files';
import { GUESSING_COST, newStretching, type Stretching, seal, stretch, unseal } from './sealing';
import { TokenFolder } from './token-folder';

const FORMAT = 'hvswkeystore-backup-1';

interface BackupFile extends Stretching {
  format: typeof FORMAT;
  /** The JSON text of a `Content`, sealed under the backup password. */
  sealed: string;
}

interface Content {
  /** Of the token's folder. */
  name: string;
  /** The texts of its files by relative path. */
  files: Record<string, string>;
  /** The token's key in base64, with which it can get new PINs. Earlier versions left it out. */
  key?: string;
}

function readFiles(folder: string): Record<string, string> {
  const paths = readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile() && !entry.name.endsWith(UNFINISHED))
    .map((entry) =>
      join(entry.parentPath, entry.name)
        .slice(folder.length + 1)
        .replaceAll('\\', '/'),
    )
    // Finder leaves a ".DS_Store" in folders that it shows.
    .filter(isPlainPath);
  return Object.fromEntries(paths.map((path) => [path, readFileSync(join(folder, path), 'utf8')]));
}

export function writeBackup(token: TokenFolder, key: Buffer, password: string, path: string): void {
  const stretching = newStretching(GUESSING_COST);
  const content: Content = {
    name: basename(token.path),
    files: readFiles(token.path),
    key: key.toString('base64'),
  };
  const sealed = seal(stretch(password, stretching), FORMAT, Buffer.from(JSON.stringify(content)));
  assertCallerRuns();
  const file: BackupFile = { format: FORMAT, ...stretching, sealed: sealed.toString('base64') };
  writeWhole(path, JSON.stringify(file));
}

/**
 * Lays the token's folder into `target`. `finish` gets the token's key where the backup has it, and may still refuse
 * the token; then nothing stays.
 */
export function readBackup(
  path: string,
  password: string,
  target: string,
  finish: (token: TokenFolder, key: Buffer | undefined) => void,
): void {
  const backup = parseBackup(readFileSync(path, 'utf8'));
  const content = unseal(stretch(password, backup), FORMAT, Buffer.from(backup.sealed, 'base64'));
  // The program tells a wrong password from other failures by this name.
  if (!content) throw new Error('EVP_DecryptFinal_ex: bad decrypt');
  const { name, files, key } = JSON.parse(content.toString('utf8')) as Content;
  const folder = join(target, isPlainName(name) ? name : randomUUID());
  const token = new TokenFolder(folder);
  assertCallerRuns();
  mkdirSync(target, { recursive: true, mode: 0o700 });
  // Fails when the token is there: it must neither be mixed with the backup nor go when that is refused.
  mkdirSync(folder, { mode: 0o700 });
  try {
    for (const [file, text] of Object.entries(files)) {
      // A file made by somebody else must not write outside its folder.
      if (!isPlainPath(file)) throw new Error('The backup names a file outside its token');
      mkdirSync(dirname(join(folder, file)), { recursive: true, mode: 0o700 });
      writeFileSync(join(folder, file), text, { mode: 0o600 });
    }
    finish(token, key === undefined ? undefined : Buffer.from(key, 'base64'));
  } catch (error) {
    rmSync(folder, { recursive: true, force: true });
    throw error;
  }
}

const isPlainName = (name: string) => /^[\w-][\w.-]*$/.test(name);
const isPlainPath = (path: string) => path.split('/').every(isPlainName);

function parseBackup(text: string): BackupFile {
  let backup: Partial<BackupFile> | undefined;
  try {
    backup = JSON.parse(text) as Partial<BackupFile>;
  } catch {}
  const { format, salt, cost, sealed } = backup ?? {};
  // The cost comes from the file, and a huge one would take all memory.
  const isSound = typeof salt === 'string' && typeof sealed === 'string' && cost === GUESSING_COST;
  if (format !== FORMAT || !isSound) throw new Error('The file is no backup of a key store token');
  return { format, salt, cost, sealed };
}
