import { existsSync } from 'node:fs';
import { gte, lte, rcompare } from 'semver';
import { TokenRegStatus } from '../../../common/enums';
import { USER_HOME } from '../../core/context-utils';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { shellExec } from '../../core/shell-exec';
import { tokenHooks } from '../token-hooks';
import { findInstalledVersion, toLines } from './installed-versions';

/** How far the software key store is registered with the operating system. */

const log = Logger.getLogger('HVLToken');

/** Under this name Windows lists the provider. */
export const PROVIDER_NAME = 'Halvern Vaultline';
const PROVIDER_LIBRARY = 'C:\\Windows\\System32\\hvlprovider.dll';
export const TOKEN_APPLICATION = `${USER_HOME}/Applications/HVLToken.app`;
export const TOKEN_PROGRAM = `${TOKEN_APPLICATION}/Contents/MacOS/HVLToken`;

/** Later installers can't replace a provider up to this version. */
const LAST_TO_REMOVE = '1.0.3';

/** "UNKNOWN" where the program was installed without the component. Throws when it can't tell. */
export async function getRegistrationStatus(): Promise<TokenRegStatus> {
  const isWin = Misc.isWin();
  const target = (await tokenHooks.getPackagedVersion(isWin ? 'hvlprovider' : 'hvltoken')).trim();
  if (target === '') return TokenRegStatus.UNKNOWN;
  const status = await compareWith(target);
  log.debug(`getRegistrationStatus(): Got HVL(Token|Provider) registration status=${status}`);
  return status;
}

async function compareWith(target: string): Promise<TokenRegStatus> {
  const installed = await getInstalledProvTokenVer();
  if (installed === '') return TokenRegStatus.NOT_INSTALLED;
  if (gte(installed, target)) return TokenRegStatus.INSTALLED_LATEST;
  const forUser = await getProviderVerForUser();
  const mustGoFirst = forUser !== undefined && lte(forUser, LAST_TO_REMOVE);
  return mustGoFirst ? TokenRegStatus.OUTDATED_REQ_CLEAN : TokenRegStatus.INSTALLED_OUTDATED;
}

/** The version of the provider or the token application; an empty text when it isn't installed. */
export async function getInstalledProvTokenVer(): Promise<string> {
  if (Misc.isWin()) return findInstalledVersion(PROVIDER_NAME);
  if (!Misc.isMac()) return '';
  if (!existsSync(TOKEN_APPLICATION)) {
    log.info(`getInstalledProvTokenVer(): ${TOKEN_APPLICATION} does not exist`);
    return '';
  }
  return (await shellExec.runCmd([TOKEN_PROGRAM, 'version'])).stdout.trim();
}

/** The oldest provider that was installed for this user. */
export async function getProviderVerForUser(): Promise<string | undefined> {
  if (!Misc.isWin()) return undefined;
  const query = `(Get-Package -Name '${PROVIDER_NAME}' -WarningAction:SilentlyContinue).Version`;
  const { stdout } = await shellExec.runCmd(query, { shellType: 'powershell' });
  const versions = toLines(stdout);
  return versions.length > 1 ? versions.sort(rcompare).at(-1) : versions[0];
}

/** Whether the provider or the token application is on disk, whatever its version. */
export function isHVLFileExists(): boolean {
  if (Misc.isWin()) return existsSync(PROVIDER_LIBRARY);
  if (Misc.isMac()) return existsSync(TOKEN_APPLICATION);
  log.warn('isHVLFileExists(): Unsupported platform');
  return false;
}
