import { randomBytes } from 'node:crypto';
import { chmodSync, existsSync, mkdirSync, statSync } from 'node:fs';
import { join } from 'node:path';
import type {
  Configuration,
  ConfigurationUpdate,
  PartialConfiguration,
  ProxySettings,
  ServiceConfig,
} from '../../../common/configuration';
import { isRecord } from '../../../common/is-record';
import { appVersion } from '../../../platform/host';
import { HKW_HOME } from '../context-utils';
import { StartupError } from '../errors';
import { Logger, type ModuleLogger } from '../logger';
import { Misc } from '../misc';
import { once } from '../once';
import { template } from './default-config';
import { createQREConfig, writeLibraryFiles } from './library-files';
import { addSections, mergedView, type Overlay } from './merged-view';
import { ConfigMigrations } from './migrations';
import { decryptPassword, encryptPassword, encryptPasswordForApi } from './proxy-password';
import { findConfigFault, findOverlayFault } from './settings-faults';
import { type MigrationContext, SettingsStore } from './settings-store';
import { readSystemUID } from './system-uid';
import { applyUpdate } from './update';
import { WatchedSettings } from './watched-settings';

const CNF_NAME = 'config';
const EXT_CNF_NAME = 'extra-conf';
const OWNER_ONLY = 0o700;

/** May answer with a promise; nobody waits for it. */
type ConfigListener = (newConfig: Configuration, oldConfig: Configuration) => unknown;

/** The owner of the settings file and of the administrator's overlay. All reads are deep copies. */
export class ConfigManager {
  static readonly getInstance = once(() => new ConfigManager(HKW_HOME));

  private readonly store: SettingsStore<Configuration>;
  private readonly extStore: WatchedSettings<Overlay>;
  private readonly callback: ConfigListener[] = [];
  /** The merged view last announced. */
  private oldConfig: Configuration;
  private initialized = false;
  private systemUID = '';

  /** A separate instance over another folder. */
  static getInstanceInternal(folder: string): ConfigManager {
    return new ConfigManager(folder);
  }

  private constructor(private readonly path: string) {
    this.ensureFolders();
    const log = () => this.log;
    this.store = new SettingsStore<Configuration>(path, CNF_NAME, log, {
      steps: ConfigMigrations,
      findFault: findConfigFault,
      programVersion: appVersion(),
      beforeEach: (settings, context) => this.beforeEachMigration(settings, context),
    });
    this.store.onDidAnyChange((next, previous) => this.announce(CNF_NAME, next, previous));
    writeLibraryFiles(path, this.log);
    this.extStore = this.openOverlay();
    this.extStore.onDidAnyChange((next, previous) => this.announce(EXT_CNF_NAME, next, previous));
    this.oldConfig = this.getConfig();
    this.log.debug(`constructor():config = ${masked(this.oldConfig)}`);
    this.initialized = true;
  }

  /**
   * The stored settings under the overlay. Logs nothing unless it decrypts: the logger asks while it sets
   * itself up.
   * @param decryptPass gives the proxy password in plain text
   */
  getConfig(decryptPass = false): Configuration {
    const config = mergedView(this.store.read(), this.extStore.read());
    const authInfo = config.setting.proxySettings?.authInfo;
    if (decryptPass && authInfo?.password && authInfo.userName) {
      try {
        authInfo.password = decryptPassword(authInfo, authInfo.passKey || this.getSystemUID());
      } catch (error) {
        // Another computer or user name: the settings must stay open, or nobody could enter it anew.
        this.log.error(`getConfig():The proxy password can't be read: ${Misc.getErrMsg(error)}`);
        authInfo.password = '';
      }
    }
    return config;
  }

  getPartial(): PartialConfiguration {
    const { setting, logger, signIn, keystores } = this.getConfig(true);
    return { setting, logger, signIn, keystores };
  }

  getProxySettings(decryptPass = true): ProxySettings {
    return this.getConfig(decryptPass).setting.proxySettings;
  }

  /** For a local API client, which decrypts the password with its nonce and the phrase. */
  getProxySettingsForApi(requestNonce: string, apiPhrase: string): ProxySettings {
    const { type, authInfo, customProxy } = this.getProxySettings();
    const password = encryptPasswordForApi(authInfo, requestNonce, apiPhrase);
    return { type, authInfo: { type: authInfo.type, userName: authInfo.userName, password }, customProxy };
  }

  /** Stores the parts that are given. Throws for a refused or invalid one. */
  update(newCnf: ConfigurationUpdate): void {
    applyUpdate(newCnf, {
      current: this.getConfig(true),
      change: (edit) =>
        this.store.change((config) => {
          addSections(config);
          edit(config);
        }),
      getSystemUID: () => this.getSystemUID(),
      log: this.log,
    });
  }

  /** Repairs the list of services from the defaults when the service is missing. */
  getServiceConfig(name: string): ServiceConfig {
    const find = () => {
      const { services } = this.getConfig();
      if (!Array.isArray(services)) throw new Error("Config 'services' need to be array");
      return services.find((service) => service.name === name);
    };
    const service = find();
    if (service) return service;

    this.log.warn(`getServiceConfig():serviceConfig not found for service = ${name}`);
    this.log.warn(
      'getServiceConfig():detected invalid serviceConfigs, injecting default service config instead',
    );
    const services = structuredClone(template.services);
    if (!services.some((entry) => entry.name === name)) {
      this.log.error(
        `getServiceConfig():Requested service '${name}' not found in default template. Injection aborted.`,
      );
      throw new Error(`getServiceConfig():Service '${name}' not found in default template.`);
    }
    this.store.change((config) => {
      config.services = services;
    });
    this.log.info(`getServiceConfig():Injected default service configs ${JSON.stringify(services)}`);
    const repaired = find();
    if (!repaired) throw new Error(`getServiceConfig():Service '${name}' not found in config`);
    return repaired;
  }

  /** How long a cache file of that name serves; nothing when the settings don't say. */
  getCacheTtlSec(name: string): number | undefined {
    const { caches } = this.getConfig();
    if ((caches ?? undefined) === undefined) {
      this.log.debug("getCacheTtlSec():'caches' section not found in config");
      return undefined;
    }
    if (!Array.isArray(caches)) throw new Error("Config 'caches' need to be array");
    const cache = caches.find((entry) => entry.name === name);
    if (!cache) this.log.debug(`getCacheTtlSec():cacheConfig not found for cache =${name}`);
    return cache?.ttlSec;
  }

  /** The content of an "extra-conf.json" that gives another computer these proxy settings. */
  export(): Overlay {
    const result = this.extStore.read();
    const setting = isRecord(result.setting) ? result.setting : {};
    result.setting = setting;
    if (!setting.proxySettings) {
      const { source: _, ...proxySettings } = this.getProxySettings(true);
      const { authInfo } = proxySettings;
      if (authInfo?.password && authInfo.userName) {
        authInfo.passKey = randomBytes(16).toString('hex');
        authInfo.password = encryptPassword(authInfo, authInfo.passKey);
      }
      setting.proxySettings = proxySettings;
    }
    this.log.debug(`export():result = ${masked(result)}`);
    return result;
  }

  /** Listeners run in the order of their registration, before the change returns to whoever made it. */
  onChange(listener: ConfigListener): void {
    this.callback.push(listener);
  }

  createQREConfig = createQREConfig;

  /** A text that identifies this computer. Kept once read: each reading holds up the whole program. */
  getSystemUID(): string {
    this.systemUID ||= readSystemUID(this.log);
    return this.systemUID;
  }

  /** Ends the watching of the files. */
  close(): void {
    this.store.close();
    this.extStore.close();
  }

  /** The console serves until the logger can have read its settings. */
  private get log(): ModuleLogger {
    return this.initialized ? Logger.getLogger('ConfigManager') : consoleLogger;
  }

  private ensureFolders(): void {
    try {
      if (!existsSync(this.path)) {
        mkdirSync(this.path, { recursive: true, mode: Misc.isWin() ? undefined : OWNER_ONLY });
      } else if (Misc.isMac()) {
        const mode = statSync(this.path).mode & 0o777;
        if (mode !== OWNER_ONLY) {
          this.log.debug(`constructor(): fixing permissions for ${this.path} (current ${mode.toString(8)})`);
          chmodSync(this.path, OWNER_ONLY);
        }
      }
    } catch (error) {
      this.log.error(`Error ensuring home directory permissions:${Misc.getErrMsg(error)}`);
    }
    for (const name of ['logs', 'tokens']) mkdirSync(join(this.path, name), { recursive: true });
  }

  private openOverlay(): WatchedSettings<Overlay> {
    try {
      return new WatchedSettings<Overlay>(this.path, EXT_CNF_NAME, () => this.log, findOverlayFault);
    } catch (error) {
      this.store.close();
      this.log.error(`constructor():Failed to load extra config file, error=${error}`);
      throw new StartupError(
        'Halvern Keyward - Application will exit',
        `Failed to load extra-conf.json with error: "${Misc.getErrMsg(error)}"`,
        { cause: error },
      );
    }
  }

  private beforeEachMigration(settings: Configuration, { fromVersion, toVersion }: MigrationContext): void {
    if (fromVersion === '0.0.0') {
      if (Object.keys(settings).length === 0) {
        this.log.debug(`beforeEachMigration(): config file does not exist, creating one at ${this.path}`);
      } else {
        this.log.warn(
          'beforeEachMigration(): the existing config file carries no migration version, its values are overwritten with the defaults once',
        );
      }
    }
    this.log.info(`beforeEachMigration(): migrate from ${fromVersion} → ${toVersion}`);
  }

  private announce(file: string, next: object, previous: object): void {
    this.log.info(`onDidAnyChange():[${file}]Config change detected`);
    if (this.log.isSillyEnabled()) {
      this.log.silly(`onDidAnyChange():[${file}]new = ${masked(next)}, old = ${masked(previous)}`);
    }
    this.onDidAnyChange();
  }

  private onDidAnyChange(): void {
    this.log.info('onDidAnyChange():Config change detected, calling callbacks');
    const newConfig = this.getConfig();
    const { oldConfig } = this;
    // Set first: a listener may change the configuration itself.
    this.oldConfig = newConfig;
    const failed = (error: unknown) =>
      this.log.error(`onDidAnyChange():A callback failed: ${Misc.getErrMsg(error)}`);
    for (const listener of this.callback) {
      try {
        Promise.resolve(listener(structuredClone(newConfig), structuredClone(oldConfig))).catch(failed);
      } catch (error) {
        failed(error);
      }
    }
  }
}

export function getConfig(decryptPass = false): Configuration {
  return ConfigManager.getInstance().getConfig(decryptPass);
}

export function getPartial(): PartialConfiguration {
  return ConfigManager.getInstance().getPartial();
}

export function getProxySettings(decryptPass = false): ProxySettings {
  return ConfigManager.getInstance().getProxySettings(decryptPass);
}

function masked(value: object): string {
  return Misc.maskJson(value, 'password', 'passKey', 'pin');
}

const consoleLogger: ModuleLogger = {
  error: (message) => console.error(message),
  warn: (message) => console.warn(message),
  info: (message) => console.info(message),
  debug: (message) => console.debug(message),
  silly: (message) => console.debug(message),
  isDebugEnabled: () => false,
  isSillyEnabled: () => false,
};
