import { existsSync, readdirSync } from 'node:fs';
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Result } from '../../../common/result';
import type { RestoreResult } from '../../../common/token-results';
import { TEMP_DIR } from '../../core/context-utils';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { t } from '../../locales';
import { SlotFlag } from '../../pkcs11/slot';
import type { BaseToken } from '../base-token';
import { failed, succeeded } from '../outcome';
import { sendUpdate } from '../send-update';
import { tokenHooks } from '../token-hooks';
import { archiveTokens } from './archive-tokens';
import type { HVLToken } from './hvl-token';
import {
  type BackupSecrets,
  backupName,
  findInputError,
  findUtility,
  runUtility,
  secretOptions,
} from './key-store-utility';
import { removePinStatusFile } from './pin-status';
import { OUTPUT, placeToken, saveTokens, undoReplacement } from './token-files';

const log = Logger.getLogger('HVLToken');

const RELOAD_TRIES = 3;
const RELOAD_PAUSE_MS = 5_000;

export interface Backup extends BackupSecrets {
  base64: string;
  /** Keeps the files of the tokens as they are now for the user. */
  archive: boolean;
}

/**
 * Puts the token of a backup file into the place of this one, whose keys go. Whatever fails or ends before the new
 * token is there leaves the old one.
 */
export async function restoreToken(token: HVLToken, backup: Backup): Promise<RestoreResult> {
  const inputError = findInputError(token, backup);
  if (inputError) return { ...failed(inputError), tokenId: '' };
  return token.withLock(async () => {
    try {
      saveTokens();
      if (backup.archive) await archiveTokens();
      const { name, error: refusal } = await unpack(backup);
      if (!name) return { ...failed(refusal), tokenId: '' };
      const { success, error } = await replaceFiles(token, name);
      return { success: false, error, tokenId: '', ...(success && (await findRestored(token))) };
    } catch (error) {
      log.error(`restoreToken():Caught Exception = ${error}`);
      return { ...failed(Misc.getErrMsg(error)), tokenId: '' };
    } finally {
      cleanUp(token);
    }
  });
}

/** Gives the name of the new token's folder. Comes before the old token goes: most failures show here. */
async function unpack({ base64, ...secrets }: Backup): Promise<{ name?: string; error: string }> {
  const file = join(TEMP_DIR, `${backupName()}.bkup`);
  await writeFile(file, base64, { encoding: 'base64', mode: 0o600 });
  const place = [`--bkfile=${file}`, `--outdir=${OUTPUT}`];
  const { success, error } = await runUtility(['--restore', ...secretOptions(secrets), ...place]);
  if (!success) {
    const isPasswordWrong = error.includes('EVP_DecryptFinal_ex');
    const text = `Failed to restore command: status = false, error = ${error}`;
    return { error: isPasswordWrong ? 'Failed to restore due to wrong password' : text };
  }
  const [name] = existsSync(OUTPUT) ? readdirSync(OUTPUT) : [];
  return { name, error: 'Failed to find output dir' };
}

async function replaceFiles(token: HVLToken, name: string): Promise<Result> {
  const { cwd, appname } = findUtility();
  let result: Result;
  try {
    result = await token.deleteToken(cwd, appname, token);
    if (result.success) placeToken(name);
  } catch (error) {
    result = failed(Misc.getErrMsg(error));
  }
  if (!result.success) {
    undoReplacement();
    // The library knows nothing of files that went and came back.
    await tokenHooks.reloadKeyStoreOf(token);
    sendUpdate();
  }
  return result;
}

async function findRestored(token: BaseToken): Promise<Partial<RestoreResult>> {
  for (let tries = 0; tries < RELOAD_TRIES; tries++) {
    const tokens = await tokenHooks.reloadKeyStoreOf(token);
    const restored = tokens.findLast(({ label }) => label === token.label);
    if (restored && restored.status !== 'UNINITIALIZED') {
      await tokenHooks.reloadCertificates(restored.hash);
      return { success: true, tokenId: restored.id };
    }
    await Misc.sleep(RELOAD_PAUSE_MS);
  }
  log.error(`restoreToken():exceeded retry count = ${RELOAD_TRIES}`);
  return {};
}

function cleanUp({ label }: BaseToken): void {
  for (const step of [undoReplacement, () => removePinStatusFile(label)]) {
    try {
      step();
    } catch (error) {
      // The next start of the program tries again.
      log.error(`restoreToken():Not cleaned up, error = ${error}`);
    }
  }
}

/** Has the utility remove the files of a token. */
export async function deleteToken(cwd: string, appname: string, token: BaseToken): Promise<Result> {
  if ((token.slotInfo.flags & SlotFlag.TOKEN_PRESENT) === 0) return failed('');
  const { serialNumber } = token.tokenInfo;
  // A free slot has no files.
  if (!serialNumber) return token.status === 'UNINITIALIZED' ? succeeded() : failed('');
  const { success } = await runUtility(['--delete-token', '--serial', serialNumber], { cwd, appname });
  return success ? succeeded() : failed(t('error.token-deletion-failed'));
}
