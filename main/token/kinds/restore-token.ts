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
import type { RestoreRequest } from '../requests';
import { sendUpdate } from '../send-update';
import { tokenHooks } from '../token-hooks';
import { tokenOfSlot } from '../token-of-slot';
import { archiveTokens } from './archive-tokens';
import type { HVLToken } from './hvl-token';
import { backupName, findInputError, findUtility, runUtility, secretOptions } from './key-store-utility';
import { PINQuality } from './pin-quality';
import { describeRules } from './pin-rules';
import { removePinStatusFile } from './pin-status';
import { keepReplacement, OUTPUT, placeToken, saveTokens, undoReplacement } from './token-files';

const log = Logger.getLogger('HVLToken');

/** How the utility refuses a file that holds something else. */
const NO_BACKUP = 'The file is no backup';

const RELOAD_TRIES = 3;
const RELOAD_PAUSE_MS = 5_000;

/**
 * Puts the token of a backup file into the place of this one, whose keys go. Whatever fails or ends before the new
 * token is there leaves the old one.
 */
export async function restoreToken(token: HVLToken, backup: RestoreRequest): Promise<RestoreResult> {
  const inputError = findInputError(token, backup);
  if (inputError) return { ...failed(inputError), tokenId: '' };
  return token.withLock(async () => {
    try {
      saveTokens();
      if (backup.archive) await archiveTokens();
      const { name, error } = await unpack(backup);
      return name ? await replaceToken(token, name) : { ...failed(error), tokenId: '' };
    } catch (error) {
      log.error(`restoreToken():Caught Exception = ${error}`);
      return { ...failed(Misc.getErrMsg(error)), tokenId: '' };
    } finally {
      cleanUp(token);
    }
  });
}

/** Gives the name of the new token's folder. Comes before the old token goes: most failures show here. */
async function unpack({ base64, ...secrets }: RestoreRequest): Promise<{ name?: string; error: string }> {
  const file = join(TEMP_DIR, `${backupName()}.bkup`);
  await writeFile(file, base64, { encoding: 'base64', mode: 0o600 });
  const place = [`--bkfile=${file}`, `--outdir=${OUTPUT}`];
  const { success, error } = await runUtility(['--restore', ...secretOptions(secrets), ...place]);
  if (!success) return { error: describeRefusal(error) };
  const [name] = existsSync(OUTPUT) ? readdirSync(OUTPUT) : [];
  return { name, error: 'Failed to find output dir' };
}

function describeRefusal(error: string): string {
  if (error.includes('EVP_DecryptFinal_ex')) return t('error.token-restore-wrong-password');
  if (error.includes(NO_BACKUP)) return t('error.token-restore-no-backup');
  // Only backups of earlier versions ask for their own PINs. All others take those that are given.
  if (error.includes('CKR_PIN_INCORRECT')) return t('error.token-restore-needs-old-pins');
  const text = Misc.getErrMsg(error);
  if (text === error) return `Failed to restore command: status = false, error = ${error}`;
  const rules = /CKR_PIN_\w+ (\{.*\})/.exec(error)?.[1];
  return rules
    ? `${text} ${describeRules(PINQuality.create({ so: {}, user: {}, ...JSON.parse(rules) }))}`
    : text;
}

async function replaceToken(token: HVLToken, name: string): Promise<RestoreResult> {
  const { cwd, appname } = findUtility();
  let result: Result;
  try {
    const present = [...(token.module?.getSlots(true) ?? [])].map((slot) => tokenOfSlot(slot).hash);
    const others = present.filter((hash) => hash !== token.hash);
    result = await token.deleteToken(cwd, appname, token);
    if (result.success) {
      placeToken(name);
      const restored = await findRestored(token, others);
      if (restored) {
        keepReplacement(name);
        const load = tokenHooks.reloadCertificates(restored.hash);
        await load.catch((error) => log.error(`restoreToken():No certificates, error = ${error}`));
        return { ...result, tokenId: restored.id };
      }
      result = failed(t('error.token-restore-other-token'));
    }
  } catch (error) {
    result = failed(Misc.getErrMsg(error));
  }
  undoReplacement();
  // The library knows nothing of files that went and came back.
  await tokenHooks.reloadKeyStoreOf(token);
  sendUpdate();
  return { ...result, tokenId: '' };
}

/** Nothing when the backup was that of another token, also of one that was there before. */
async function findRestored(token: BaseToken, others: readonly string[]): Promise<BaseToken | undefined> {
  for (let tries = 1; ; tries++) {
    const tokens = await tokenHooks.reloadKeyStoreOf(token);
    const restored = tokens.findLast(({ label, hash }) => label === token.label && !others.includes(hash));
    if (restored && restored.status !== 'UNINITIALIZED') return restored;
    if (tries === RELOAD_TRIES) return undefined;
    await Misc.sleep(RELOAD_PAUSE_MS);
  }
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
