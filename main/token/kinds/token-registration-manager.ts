import { lt } from 'semver';
import { TokenRegStatus } from '../../../common/enums';
import type { Result } from '../../../common/result';
import type { RegistrationOption } from '../../../common/token-results';
import { Lock } from '../../core/lock';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { failed, succeeded } from '../outcome';
import { type PackagedComponent, tokenHooks } from '../token-hooks';
import { findRefusal } from './registration-rules';

const log = Logger.getLogger('TokenRegistrationManager');

/** Not the tokens' own: an installer may wait for the user, and he can go on with them, or end the program. */
export const installers = new Lock();

/** The component that lets other applications use a key store. */
export interface ComponentConfig {
  /** Names the component in the log and in failures. */
  tokenLabel: string;
  packagedVersionKey: PackagedComponent;
  /** Gives an empty text when the component isn't installed. */
  getInstalledVersion(): Promise<string>;
}

export interface RegistrationConfig extends ComponentConfig {
  lockKey: string;
  /** Runs the installer or uninstaller. */
  executeOperationCallback(): Promise<Result>;
}

interface Flow {
  isOwnSystem(): boolean;
  component: 'qre-provider' | 'qre-token';
  /** What the operation must have led to. An error text, or nothing when it has. */
  judge(option: RegistrationOption, status: TokenRegStatus): string | undefined;
}

const { NOT_INSTALLED, INSTALLED_LATEST, INSTALLED_OUTDATED } = TokenRegStatus;

const WINDOWS_PROVIDER: Flow = {
  isOwnSystem: Misc.isWin,
  component: 'qre-provider',
  judge: (option, status) =>
    (status === NOT_INSTALLED) === (option === 'unregister') ? undefined : `Failed to ${option}`,
};

const MAC_TOKEN: Flow = {
  isOwnSystem: Misc.isMac,
  component: 'qre-token',
  judge(option, status) {
    if (option === 'unregister' || option === 'remove_install') {
      return status === NOT_INSTALLED ? undefined : `Failed to ${option}`;
    }
    // The installer ends without an error when the user cancels it.
    return status === INSTALLED_LATEST
      ? undefined
      : 'Failed to register, error occurred or user cancelled the operation';
  },
};

/** Installs, upgrades and removes components, and looks afterwards whether that has worked. */
export class TokenRegistrationManager {
  /** "UNKNOWN" where the program was installed without the component. Throws when it can't tell. */
  static async getRegistrationStatus(cfg: ComponentConfig): Promise<TokenRegStatus> {
    try {
      const target = (await tokenHooks.getPackagedVersion(cfg.packagedVersionKey)).trim();
      if (target === '') return TokenRegStatus.UNKNOWN;
      const status = compare((await cfg.getInstalledVersion()).trim(), target);
      log.debug(`${cfg.tokenLabel} status=${status}`);
      return status;
    } catch (error) {
      log.error(`getRegistrationStatus(): failed for ${cfg.tokenLabel}. err=${Misc.getErrMsg(error)}`);
      throw error;
    }
  }

  static registerWinProvider(cfg: RegistrationConfig, option: RegistrationOption): Promise<Result> {
    return register(WINDOWS_PROVIDER, cfg, option);
  }

  static registerMacToken(cfg: RegistrationConfig, option: RegistrationOption): Promise<Result> {
    return register(MAC_TOKEN, cfg, option);
  }
}

function compare(installed: string, target: string): TokenRegStatus {
  if (installed === '') return NOT_INSTALLED;
  return lt(installed, target) ? INSTALLED_OUTDATED : INSTALLED_LATEST;
}

async function register(flow: Flow, cfg: RegistrationConfig, option: RegistrationOption): Promise<Result> {
  log.info(`register(): option=${option}, token=${cfg.tokenLabel}, lock=${cfg.lockKey}`);
  if (!flow.isOwnSystem()) return failed('invalid operating system');
  try {
    const status = await TokenRegistrationManager.getRegistrationStatus(cfg);
    const refusal = findRefusal(flow.component, status, option);
    if (refusal) {
      log.warn(`register(): ${refusal}`);
      return failed(refusal);
    }
    return await installers.acquire(cfg.lockKey, async () => {
      const result = await cfg.executeOperationCallback();
      if (!result.success) return result;
      const failure = flow.judge(option, await TokenRegistrationManager.getRegistrationStatus(cfg));
      return failure ? failed(failure) : succeeded();
    });
  } catch (error) {
    return failed(Misc.getErrMsg(error));
  }
}
