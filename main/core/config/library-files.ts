import { existsSync, mkdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { isRecord } from '../../../common/is-record';
import type { Result } from '../../../common/result';
import { appPaths } from '../../../platform/host';
import { ContextUtils } from '../context-utils';
import { developmentLibraryFolder, libraryFolder } from '../library-paths';
import type { ModuleLogger } from '../logger';
import { Misc } from '../misc';
import { writeWholeFile } from '../whole-file';

/** The configuration files that the PKCS#11 libraries beside the program read. */

const LIBRARY_LINE = 'p11File=';

/** Files that a person may have edited stay as they are; only the path of the library is kept current. */
export function writeLibraryFiles(folder: string, log: ModuleLogger): void {
  // The libraries put the home folder in place of "~" themselves.
  const separator = Misc.isWin() ? '\\' : '/';
  const logs = ['~', '.halvern-keyward', 'logs'].join(separator);
  const tokens = ['~', '.halvern-keyward', 'tokens'].join(separator);

  const create = (name: string, lines: string[]) => {
    const file = join(folder, name);
    if (existsSync(file)) return false;
    log.debug(`constructor():generating ${file}`);
    writeWholeFile(file, lines.map((line) => `${line}\n`).join(''));
    return true;
  };

  create('hvswkeystore.conf', [
    '# Halvern Vaultline Configuration file',
    'log.level = INFO',
    `log.directory = ${logs}`,
    'log.filename = hvswkeystore.log',
    'log.rotate = 7',
    `directories.tokendir = ${tokens}`,
    'objectstore.backend = file',
    'objectstore.umask = 077',
    'slots.removable = false',
    'slots.mechanisms = ALL',
  ]);

  if (Misc.isWin() || Misc.isMac()) {
    const name = Misc.isWin() ? 'hvlprovider.conf' : 'hvltoken.conf';
    const library = softwareKeyStoreLibrary();
    const lines = [
      'logLevel=INFO',
      'logTypes=FILE',
      `logStore=${logs}`,
      'logRotate=7',
      LIBRARY_LINE + library,
    ];
    if (!create(name, lines)) rewriteP11File(join(folder, name), library, log);
  }

  create('pvpkcs11.conf', [
    '# Halvern PVPKCS11 Configuration file',
    'log.level = INFO',
    `log.directory = ${logs}`,
    'log.filename = pvpkcs11.log',
    'log.rotate = 7',
  ]);
}

function rewriteP11File(confFile: string, p11File: string, log: ModuleLogger): void {
  const text = readFileSync(confFile, 'utf8');
  const lines = text.split(/\r?\n/);
  const current = lines.map((line) => (line.startsWith(LIBRARY_LINE) ? LIBRARY_LINE + p11File : line));
  // A start on a full disk must not fail for a file that is right already.
  if (current.join('\n') === text) return;
  log.debug(`rewriteP11File():overwriting ${confFile}`);
  writeWholeFile(confFile, current.join('\n'));
}

/** Tells the library of the document-signing agent where its package lies. */
export async function createQREConfig(): Promise<Result> {
  try {
    const folder = join(ContextUtils.getQreHomeDir(), 'config');
    const file = join(folder, 'qre-pkcs11.json');
    mkdirSync(folder, { recursive: true });
    const settings: unknown = existsSync(file)
      ? JSON.parse(readFileSync(file, 'utf8'))
      : { QRE_LOG_LEVEL: 'INFO' };
    if (!isRecord(settings)) throw new Error(`${file} doesn't hold a JSON object`);
    settings.QRE_P11_BASE_PATH = appPaths.isPackaged
      ? `${appPaths.resources}/libs/qre-pkcs11`
      : join(developmentLibraryFolder(), 'qre-pkcs11');
    writeWholeFile(file, JSON.stringify(settings, undefined, 2));
    return { success: true, error: '' };
  } catch (error) {
    return { success: false, error: Misc.getErrMsg(error) };
  }
}

function softwareKeyStoreLibrary(): string {
  return join(libraryFolder(), Misc.isWin() ? 'hvswkeystore.dll' : 'hvswkeystore.dylib');
}
