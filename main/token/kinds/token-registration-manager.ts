import { lt } from 'semver';
import { TokenRegStatus } from '../../../common/enums';
import type { Result } from '../../../common/result';
import type { RegistrationOption } from '../../../common/token-results';
import { Lock } from '../../core/lock';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { t } from '../../locales';
import { failed, succeeded } from '../outcome';
import { type PackagedComponent, tokenHooks } from '../token-hooks';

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
  kind: 'provider' | 'token';
  /** What the operation must have led to. An error text, or nothing when it has. */
  judge(option: RegistrationOption, status: TokenRegStatus): string | undefined;
}

const { NOT_INSTALLED, INSTALLED_LATEST, INSTALLED_OUTDATED, OUTDATED_REQ_CLEAN } = TokenRegStatus;

const WINDOWS_PROVIDER: Flow = {
  isOwnSystem: Misc.isWin,
  kind: 'provider',
  judge: (option, status) =>
    (status === NOT_INSTALLED) === (option === 'unregister') ? undefined : `Failed to ${option}`,
};

const MAC_TOKEN: Flow = {
  isOwnSystem: Misc.isMac,
  kind: 'token',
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
  /** Throws when it can't tell. */
  static async getRegistrationStatus(cfg: ComponentConfig): Promise<TokenRegStatus> {
    try {
      const target = (await tokenHooks.getPackagedVersion(cfg.packagedVersionKey)).trim();
      if (target === '') {
        throw new Error(`getRegistrationStatus(): Couldn't get target version for ${cfg.tokenLabel}`);
      }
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
    const refusal = findRefusal('qre', flow.kind, status, option);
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

const REFUSALS = {
  hvl: {
    provider: {
      notInstalled: 'error.hvl-provider-not-installed',
      latest: 'error.hvl-provider-already-installed-latest',
      outdated: 'error.hvl-provider-already-installed-outdated',
    },
    token: {
      notInstalled: 'error.hvl-token-not-installed',
      latest: 'error.hvl-token-already-installed-latest',
      outdated: 'error.hvl-token-already-installed-outdated',
    },
    requiresCleaning: 'error.hvl-provider-requires-cleaning',
  },
  qre: {
    provider: {
      notInstalled: 'error.qre-provider-not-installed',
      latest: 'error.qre-provider-already-installed-latest',
      outdated: 'error.qre-provider-already-installed-outdated',
    },
    token: {
      notInstalled: 'error.qre-token-not-installed',
      latest: 'error.qre-token-already-installed-latest',
      outdated: 'error.qre-token-already-installed-outdated',
    },
    requiresCleaning: 'error.qre-provider-requires-cleaning',
  },
} as const;

/** The text that refuses the operation in this status, or nothing. */
export function findRefusal(
  component: 'hvl' | 'qre',
  kind: Flow['kind'],
  status: TokenRegStatus,
  option: RegistrationOption,
): string | undefined {
  const { [kind]: texts, requiresCleaning } = REFUSALS[component];
  switch (status) {
    case NOT_INSTALLED:
      return option === 'register' ? undefined : t(texts.notInstalled);
    case INSTALLED_LATEST:
      return option === 'unregister' ? undefined : t(texts.latest);
    case INSTALLED_OUTDATED: {
      const isAllowed = kind === 'token' ? option !== 'register' : option === 'upgrade';
      return isAllowed ? undefined : t(texts.outdated);
    }
    case OUTDATED_REQ_CLEAN:
      return option === 'remove_install' ? undefined : t(requiresCleaning);
    case TokenRegStatus.UNKNOWN:
      return `Unknown registration status=${status}`;
  }
}
