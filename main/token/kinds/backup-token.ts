import { existsSync } from 'node:fs';
import { mkdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { UserType } from '../../../common/enums';
import type { BackupResult } from '../../../common/token-results';
import { removeHeldFile } from '../../../platform/host/rename-held';
import { TEMP_DIR } from '../../core/context-utils';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { t } from '../../locales';
import type { BaseToken } from '../base-token';
import { pinValidationFailed } from '../ops/pins';
import {
  type BackupSecrets,
  backupName,
  findInputError,
  runUtility,
  secretOptions,
} from './key-store-utility';

const log = Logger.getLogger('HVLToken');

/** Whoever isn't told which PIN was wrong tries until it is locked. */
function describeRefusal(error: string): string {
  if (error.includes('CKR_PIN_INCORRECT (so)')) return pinValidationFailed(UserType.SO);
  if (error.includes('CKR_PIN_INCORRECT (user)')) return pinValidationFailed(UserType.USER);
  if (error.includes('CKR_PIN_LOCKED (so)')) return t('error.admin-pin-locked');
  return error && Misc.getErrMsg(error);
}

/** Gives the whole token as a file that only its password opens. */
export async function backupToken(token: BaseToken, secrets: BackupSecrets): Promise<BackupResult> {
  const failed = (error: string) => ({ success: false, error, filename: '', base64: '' });
  const filename = `${backupName()}.bkup`;
  const file = join(TEMP_DIR, filename);
  const inputError = findInputError(token, secrets);
  if (inputError) return failed(inputError);
  try {
    await mkdir(TEMP_DIR, { recursive: true });
    await removeHeldFile(file);
    return await token.withLock(async () => {
      const serial = `--serial=${token.tokenInfo.serialNumber}`;
      const { success, error } = await runUtility([
        '--backup',
        serial,
        ...secretOptions(secrets),
        `--bkfile=${file}`,
      ]);
      if (!success) return failed(describeRefusal(error));
      if (!existsSync(file)) return failed(t('error.token-backup-failed'));
      return { success, error: '', filename, base64: await readFile(file, 'base64') };
    });
  } catch (error) {
    log.error(`backupToken():Caught Exception = ${error}`);
    return failed(Misc.getErrMsg(error));
  } finally {
    // Otherwise only its password opens it, and the next start of the program removes it.
    await removeHeldFile(file).catch((error) => log.warn(`backupToken():${file} stays: ${error}`));
  }
}
