import { randomUUID } from 'node:crypto';
import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { UNFINISHED, writeWhole } from './files';
import { GUESSING_COST, newStretching, type Stretching, seal, stretch, unseal } from './sealing';
import { TokenFolder } from './token-folder';

const FORMAT = 'hvswkeystore-backup-1';

/** The whole folder of a token: texts of its files by relative path, sealed under the backup password. */
interface BackupFile extends Stretching {
  format: typeof FORMAT;
  sealed: string;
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

export function writeBackup(token: TokenFolder, password: string, path: string): void {
  const stretching = newStretching(GUESSING_COST);
  const content = JSON.stringify({ name: basename(token.path), files: readFiles(token.path) });
  const sealed = seal(stretch(password, stretching), FORMAT, Buffer.from(content));
  const file: BackupFile = { format: FORMAT, ...stretching, sealed: sealed.toString('base64') };
  writeWhole(path, JSON.stringify(file));
}

/** Lays the token's folder into `target`. `check` may still refuse it; then nothing stays. */
export function readBackup(
  path: string,
  password: string,
  target: string,
  check: (token: TokenFolder) => void,
): void {
  const backup = parseBackup(readFileSync(path, 'utf8'));
  const content = unseal(stretch(password, backup), FORMAT, Buffer.from(backup.sealed, 'base64'));
  // The program tells a wrong password from other failures by this name.
  if (!content) throw new Error('EVP_DecryptFinal_ex: bad decrypt');
  const { name, files } = JSON.parse(content.toString('utf8')) as {
    name: string;
    files: Record<string, string>;
  };
  const folder = join(target, isPlainName(name) ? name : randomUUID());
  const token = new TokenFolder(folder);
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
    check(token);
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
