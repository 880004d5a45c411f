import { chmodSync, mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { TEMP_DIR } from '../../core/context-utils';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { writeWholeFile } from '../../core/whole-file';
import { t } from '../../locales';

const log = Logger.getLogger('PostActionManager');

/** A script that could run, if files could be written. */
export class ScriptFileError extends Error {
  override readonly name = 'ScriptFileError';
}

/** Neither a path nor a hidden file: names come from the web service, and from web pages. */
const PLAIN_NAME = /^[\w-][\w.-]*$/;

/**
 * Writes a file that its owner alone may run and change, and gives its path. At once, not in the background: while
 * any process has the file open for writing, the system refuses to run it.
 */
export function writeToFile(name: string, extension: string, datab64: string): string {
  if (!PLAIN_NAME.test(name)) throw new Error(`${JSON.stringify(name)} is no file name`);
  const path = join(TEMP_DIR, `${name}.${extension}`);
  try {
    mkdirSync(TEMP_DIR, { recursive: true });
    writeWholeFile(path, Misc.base64ToUint8Array(datab64));
    chmodSync(path, 0o700);
    return path;
  } catch (error) {
    throw toFileError(error);
  }
}

export function toFileError(cause: unknown): ScriptFileError {
  log.error(`toFileError():${Misc.getErrMsg(cause)}`);
  const isFull = (cause as NodeJS.ErrnoException).code === 'ENOSPC';
  const text = isFull ? Misc.getErrMsg(cause) : t('error.postscript.file-write-failed');
  return new ScriptFileError(text, { cause });
}
