import { createWriteStream } from 'node:fs';
import { readdir, readFile } from 'node:fs/promises';
import { join, relative, sep } from 'node:path';
import { Writable } from 'node:stream';
import { decodeSettings } from '../../core/config/settings-text';
import { HKW_HOME, LOG_DIR, QRE_HOME } from '../../core/context-utils';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import type { Report } from './report';

const log = Logger.getLogger('DiagnosisManager');

const LOG_FILE = /^(?:keyward-.*\.log(?:\..*)?|(?:hvswkeystore|hvlprovider|hvltoken)-.*\.log)$/;

type Add = (name: string, content: string | Uint8Array) => Promise<unknown>;

/** Packs the report with the program's settings and logs, encrypted by the WinZip AES scheme with a 256-bit key. */
export async function writeArchive(path: string, password: string, report: Report): Promise<void> {
  const { Uint8ArrayReader, ZipWriter } = await import('@zip.js/zip.js');
  const output = createWriteStream(path, { mode: 0o600 });
  // Whoever writes next hears of it too.
  output.on('error', () => {});
  const zip = new ZipWriter(Writable.toWeb(output), { password, encryptionStrength: 3, level: 9 });
  try {
    await addEntries(report, (name, content) => zip.add(name, new Uint8ArrayReader(Buffer.from(content))));
    await zip.close();
  } catch (error) {
    output.destroy();
    if (output.errored) throw output.errored;
    log.error(`Archiving the data failed with error=${JSON.stringify(error)}`);
    throw new Error(`Archiving the data failed, err=${Misc.getErrMsg(error)}`, { cause: error });
  }
}

async function addEntries({ sections, info }: Report, add: Add): Promise<void> {
  if (sections.length > 0) await add('system-diagnostics.log', sections.join('\n\n'));
  await add('DiagnosticsInfo.json', JSON.stringify(info));
  for (const name of settingsFiles()) {
    const content = await read(join(HKW_HOME, name));
    if (content) await add(name, name.endsWith('.json') ? withoutSecrets(content) : content);
  }
  for (const path of await list(LOG_DIR)) {
    const content = LOG_FILE.test(path) && (await read(join(LOG_DIR, path)));
    if (content) await add(`logs/${path}`, content);
  }
  const agentLogs = join(QRE_HOME, 'logs');
  for (const path of await list(agentLogs, true)) {
    const content = await read(join(agentLogs, path));
    if (content) await add(`qre-logs/${path}`, content);
  }
}

function settingsFiles(): string[] {
  const files = ['config.json', 'hvswkeystore.conf', 'extra-conf.json'];
  if (Misc.isWin()) files.push('hvlprovider.conf');
  if (Misc.isMac()) files.push('hvltoken.conf');
  return files;
}

/** A stored PIN is plain text, and exported settings hold the key of their password. */
function withoutSecrets(settings: Buffer): string {
  return Misc.maskJson(decodeSettings(settings), 'password', 'passKey', 'pin');
}

/** The files in a folder, by their paths from there. */
async function list(folder: string, recursive = false): Promise<string[]> {
  try {
    const entries = await readdir(folder, { recursive, withFileTypes: true });
    return entries
      .filter((entry) => entry.isFile())
      .map(({ parentPath, name }) => relative(folder, join(parentPath, name)).replaceAll(sep, '/'));
  } catch (error) {
    log.warn(`createZipArchive():Left out: ${Misc.getErrMsg(error)}`);
    return [];
  }
}

/** Nothing for a file that isn't there: logs are packed and removed at any time. */
async function read(path: string): Promise<Buffer | undefined> {
  try {
    return await readFile(path);
  } catch (error) {
    log.warn(`createZipArchive():Left out: ${Misc.getErrMsg(error)}`);
    return undefined;
  }
}
