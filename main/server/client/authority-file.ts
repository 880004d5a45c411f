import { existsSync, mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { ownAuthorities } from '../../../platform/network';
import { ContextUtils } from '../../core/context-utils';
import { writeWholeFile } from '../../core/whole-file';

const FILE_NAME = 'authorities.pem';

let written = '';

/**
 * For the TLS client program: a file of the authorities that this computer trusts beside the usual ones, such as a
 * company's own. An empty text when there are none.
 */
export async function authorityFile(): Promise<string> {
  const text = (await ownAuthorities()).join('\n');
  if (!text) return '';
  const folder = ContextUtils.getTempDir();
  const path = join(folder, FILE_NAME);
  if (text !== written || !existsSync(path)) {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    writeWholeFile(path, text);
    written = text;
  }
  return path;
}
