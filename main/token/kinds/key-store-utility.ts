import { join } from 'node:path';
import { libraryFolder } from '../../core/library-paths';
import { Misc } from '../../core/misc';
import { type CmdResponse, ShellExec } from '../../core/shell-exec';
import { t } from '../../locales';
import type { BaseToken } from '../base-token';

export interface BackupSecrets {
  sopin: string;
  pin: string;
  /** Of the backup file. */
  pswd: string;
}

/** Where the program lies that ships with the software key store and knows its files. */
export function findUtility(): { cwd: string; appname: string } {
  return { cwd: libraryFolder(), appname: `hvswkeystore-util${Misc.isWin() ? '.exe' : ''}` };
}

/** What the utility refuses to do once this program has ended. */
const CALLER = { HVSWKEYSTORE_CALLER: String(process.pid) };

export function runUtility(args: readonly string[], { cwd, appname } = findUtility()): Promise<CmdResponse> {
  return ShellExec.getInstance().runCmd([join(cwd, appname), ...args], {
    isCompanion: true,
    options: { env: CALLER },
  });
}

export function secretOptions({ sopin, pin, pswd }: BackupSecrets): string[] {
  return [`--so-pin=${sopin}`, `--pin=${pin}`, `--bkpswd=${pswd}`];
}

/** The text of the first thing that is wrong with what a backup or restore was given. */
export function findInputError({ tokenInfo }: BaseToken, { sopin, pin, pswd }: BackupSecrets): string {
  const { minPinLen, maxPinLen, serialNumber } = tokenInfo;
  if (!sopin) return t('error.pin.sopin-empty');
  if (!pin) return t('error.pin.user-pin-empty');
  if (!pswd) return t('error.password-empty');
  const [sopinLength, pinLength] = [[...sopin].length, [...pin].length];
  if (sopinLength > maxPinLen) return t('error.pin.admin-pin-too-long');
  if (sopinLength < minPinLen) return t('error.pin.admin-pin-too-short');
  if (pinLength > maxPinLen) return t('error.pin.user-pin-too-long');
  if (pinLength < minPinLen) return t('error.pin.user-pin-too-short');
  // That of a free slot is empty.
  return serialNumber === undefined ? t('error.token-missing-serial') : '';
}

/** The name of today's backup files, without its ending. */
export const backupName = () => `HVL-${Misc.date('yyyyMMdd')}`;
