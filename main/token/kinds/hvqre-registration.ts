import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { ActionType, type TokenRegStatus } from '../../../common/enums';
import type { Result } from '../../../common/result';
import type { RegistrationOption } from '../../../common/token-results';
import { USER_HOME } from '../../core/context-utils';
import { packageFolder } from '../../core/library-paths';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { notices } from '../../core/notices';
import { type ProgramCommand, shellExec } from '../../core/shell-exec';
import { failed } from '../outcome';
import { findInstalledVersion } from './installed-versions';
import { type ComponentConfig, TokenRegistrationManager } from './token-registration-manager';

/** Registers the document-signing agent with the operating system, so that other applications can use it. */

const log = Logger.getLogger('HVQREToken');

const NAME = 'Penwick Desktop Signer Agent';
const LABEL = 'Penwick-Desktop-Signer-Agent';
const APPLICATION_CONTENTS = `${USER_HOME}/Applications/${NAME}.app/Contents`;

const component = (): ComponentConfig => ({
  tokenLabel: LABEL,
  packagedVersionKey: Misc.isWin() ? 'qreprovider' : 'qretoken',
  getInstalledVersion: getInstalledProvTokenVer,
});

export function getRegistrationStatus(): Promise<TokenRegStatus> {
  return TokenRegistrationManager.getRegistrationStatus(component());
}

/** An empty text when the agent isn't installed. */
export async function getInstalledProvTokenVer(): Promise<string> {
  if (Misc.isWin()) return findInstalledVersion(NAME);
  if (!Misc.isMac()) return '';
  if (!existsSync(APPLICATION_CONTENTS)) {
    log.info(`${APPLICATION_CONTENTS} doesn't exist, ${NAME} not installed.`);
    return '';
  }
  const query: ProgramCommand = [
    'defaults',
    'read',
    `${APPLICATION_CONTENTS}/Info`,
    'CFBundleShortVersionString',
  ];
  const { success, stdout } = await shellExec.runCmd(query);
  return success ? stdout.trim() : '';
}

export async function registerProvider(option: RegistrationOption): Promise<Result> {
  const lockKey = `${LABEL}-Provider`;
  const executeOperationCallback = () => runWindowsInstaller(option, lockKey);
  const cfg = { ...component(), tokenLabel: lockKey, lockKey, executeOperationCallback };
  const result = await TokenRegistrationManager.registerWinProvider(cfg, option);
  withdrawUpdate(ActionType.UpdateQREProviderAction, option, result);
  return result;
}

export async function registerToken(option: RegistrationOption): Promise<Result> {
  const lockKey = `${LABEL}-token`;
  const executeOperationCallback = () => runMacInstaller(option, lockKey);
  const cfg = { ...component(), lockKey, executeOperationCallback };
  const result = await TokenRegistrationManager.registerMacToken(cfg, option);
  withdrawUpdate(ActionType.UpdateQRETokenAction, option, result);
  return result;
}

async function runWindowsInstaller(option: RegistrationOption, lockName: string): Promise<Result> {
  const file = `${LABEL}.msi`;
  const path = join(packageFolder(), file);
  if (!existsSync(path)) return failed(`Path ${path} does not exist`);
  switch (option) {
    case 'upgrade':
      return run(['msiexec', '/i', file, '/passive'], lockName);
    case 'unregister':
      return run(['msiexec', '/x', file], lockName);
    case 'register':
    case 'remove_install':
      // Windows opens the package with its installer.
      return run(file, lockName);
  }
}

async function runMacInstaller(option: RegistrationOption, lockName: string): Promise<Result> {
  const file = `${LABEL}.pkg`;
  switch (option) {
    case 'register':
      return run(['open', '-W', file], lockName);
    case 'upgrade':
      return run(['installer', '-pkg', file, '-target', 'CurrentUserHomeDirectory'], lockName);
    case 'unregister': {
      const script = `uninstall-${LABEL}.sh`;
      const path = join(packageFolder(), script);
      return existsSync(path) ? run(['bash', script], lockName) : failed(`Path ${path} does not exist`);
    }
    case 'remove_install':
      return failed(`Unsupported operation: ${option}`);
  }
}

async function run(command: string | ProgramCommand, lockName: string): Promise<Result> {
  const options = { cwd: packageFolder() };
  const { success, error } = await shellExec.runCmd(command, { lockName, options });
  return { success, error };
}

function withdrawUpdate(action: ActionType, option: RegistrationOption, { success }: Result): void {
  if (success && option !== 'unregister') notices.removeUnique(action);
}
