import { existsSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { ActionType, TokenRegStatus } from '../../../common/enums';
import type { Result } from '../../../common/result';
import type { RegistrationOption } from '../../../common/token-results';
import { packageFolder } from '../../core/library-paths';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { notices } from '../../core/notices';
import { shellExec } from '../../core/shell-exec';
import { t } from '../../locales';
import { failed, succeeded } from '../outcome';
import { getProviderVerForUser, getRegistrationStatus, TOKEN_APPLICATION } from './hvl-status';
import { PROVIDER_PRODUCT_CODES } from './provider-product-codes';
import { findRefusal } from './registration-rules';
import { installers } from './token-registration-manager';

/** Registers the software key store with the operating system, so that other applications can use it. */

const log = Logger.getLogger('HVLToken');

const PROVIDER_PACKAGE = 'hvlprovider.msi';
const PROVIDER_COMMANDS: Record<RegistrationOption, string> = {
  register: PROVIDER_PACKAGE,
  remove_install: PROVIDER_PACKAGE,
  upgrade: `msiexec /i ${PROVIDER_PACKAGE} /passive`,
  unregister: `msiexec /x ${PROVIDER_PACKAGE}`,
};

const TOKEN_PACKAGE = 'HVLToken.pkg';

/** Throws when the status can't be read. */
export async function registerProvider(option: RegistrationOption): Promise<Result> {
  if (!Misc.isWin()) return failed('invalid operating system');
  const refusal = findRefusal('hvl-provider', await getRegistrationStatus(), option);
  if (refusal) return failed(refusal);
  return installers.acquire('registerProvider', async () => {
    const cwd = packageFolder();
    const file = join(cwd, PROVIDER_PACKAGE);
    // Before the old provider goes: without the package nothing would take its place.
    if (!existsSync(file)) {
      log.error(`registerProvider(): Path ${file} doesn't exists!`);
      return failed('');
    }
    try {
      if (option === 'remove_install') await removeOldProvider();
    } catch (error) {
      return failed(Misc.getErrMsg(error));
    }
    const run = { lockName: PROVIDER_PACKAGE, options: { cwd } };
    const { success } = await shellExec.runCmd(PROVIDER_COMMANDS[option], run);
    if (!success) return failed('');
    notices.removeUnique(ActionType.UpdateHVLProviderAction);
    return succeeded();
  });
}

const isOld = (version = '') => Object.hasOwn(PROVIDER_PRODUCT_CODES, version);

async function removeOldProvider(): Promise<void> {
  const version = await getProviderVerForUser();
  if (!version) throw new Error('Invalid operation [remove_install], user has no provider installed.');
  if (!isOld(version)) {
    throw new Error('Invalid operation [remove_install], provider version must be between 1.0.0 - 1.0.3');
  }
  const code = PROVIDER_PRODUCT_CODES[version];
  if (!code) log.error(`registerProvider(): No product code is known for provider version ${version}`);
  const isRemoved =
    code && (await shellExec.runCmd(['msiexec', '-x', code], { lockName: PROVIDER_PACKAGE })).success;
  // Another old one may stand behind it.
  if (!isRemoved || isOld(await getProviderVerForUser())) throw new Error(t('error.uninstall-incomplete'));
}

/** Throws when the status can't be read. */
export async function registerToken(option: RegistrationOption): Promise<Result> {
  if (!Misc.isMac()) return failed('invalid operating system');
  if (option === 'remove_install') return failed('invalid operation');
  const refusal = findRefusal('hvl-token', await getRegistrationStatus(), option);
  if (refusal) return failed(refusal);
  return installers.acquire('registerToken', async () => {
    try {
      const result = option === 'unregister' ? await removeApplication() : await installApplication(option);
      if (result.success) notices.removeUnique(ActionType.UpdateHVLTokenAction);
      return result;
    } catch (error) {
      return failed(`Failed to ${option} the provider with err=${Misc.getErrMsg(error)}`);
    }
  });
}

async function installApplication(option: 'register' | 'upgrade'): Promise<Result> {
  const cwd = packageFolder();
  const file = join(cwd, TOKEN_PACKAGE);
  if (!existsSync(file)) return failed(`Path ${file} does not exist`);
  const command =
    option === 'register'
      ? `open -W ${TOKEN_PACKAGE}`
      : `installer -pkg ${TOKEN_PACKAGE} -target CurrentUserHomeDirectory`;
  const run = { lockName: 'registerTokenPkg', options: { cwd } };
  const { success, error } = await shellExec.runCmd(command, run);
  if (!success) return failed(error);
  // The installer ends without an error when the user cancels it.
  const isCurrent = (await getRegistrationStatus()) === TokenRegStatus.INSTALLED_LATEST;
  return isCurrent
    ? succeeded()
    : failed('Failed to register, error occurred or user cancelled the operation');
}

async function removeApplication(): Promise<Result> {
  if (!existsSync(TOKEN_APPLICATION)) {
    log.error(`registerToken(): Could't unregister, since path ${TOKEN_APPLICATION} doesn't exists!`);
    return failed('');
  }
  await rm(TOKEN_APPLICATION, { recursive: true });
  return succeeded();
}
