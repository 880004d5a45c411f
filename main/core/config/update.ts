import { isDeepStrictEqual } from 'node:util';
import type {
  Configuration,
  ConfigurationUpdate,
  KeyStoreSetting,
  ProxySettings,
} from '../../../common/configuration';
import { isValidPort, isValidServer, isValidURL } from '../../../common/validators';
import { t } from '../../locales';
import { Logger, type ModuleLogger } from '../logger';
import { Misc } from '../misc';
import { encryptPassword } from './proxy-password';

interface UpdateContext {
  /** The merged view with the proxy password in plain text. */
  current: Configuration;
  change(edit: (settings: Configuration) => void): void;
  getSystemUID(): string;
  log: ModuleLogger;
}

/**
 * Stores what differs from the current configuration, part by part. A part that is absent stays as it is. When
 * one part is refused, those before it stay stored.
 */
export function applyUpdate(update: ConfigurationUpdate, context: UpdateContext): void {
  const { current, change, log } = context;
  const { setting = {} } = update;
  const changed = (name: string, now: unknown, wanted: unknown) =>
    wanted !== undefined && canUpdate(name, now, wanted, log);
  const store = (name: 'autoUpdate' | 'diagnosis' | 'locale') => {
    change((config) => {
      Object.assign(config.setting, { [name]: setting[name] });
    });
    log.info(`update():Updated ${name} to ${setting[name]}`);
  };

  const { autoUpdate, diagnosis, locale } = setting;
  if (changed('setting.autoUpdate', current.setting.autoUpdate, autoUpdate)) {
    if (current.setting.autoUpdateSource !== 'config' && setting.autoUpdateSource !== 'config') {
      throw new Error('update(): Cannot update autoUpdate as source is not config');
    }
    store('autoUpdate');
  }

  if (changed('setting.diagnosis', current.setting.diagnosis, diagnosis)) store('diagnosis');

  if (changed('setting.proxySettings', current.setting.proxySettings, setting.proxySettings)) {
    const stored = storedProxySettings(setting.proxySettings!, context.getSystemUID);
    change((config) => {
      config.setting.proxySettings = stored;
    });
    log.info('update():Updated proxySettings');
  }

  if (locale && locale !== current.setting.locale) store('locale');

  const level = update.logger?.format?.level;
  if (level && level !== current.logger?.format?.level) {
    change((config) => {
      config.logger = { ...config.logger, format: { ...config.logger?.format, level } };
    });
    Logger.setLogLevel(level);
    log.info(`update():Updated logger level to ${level}`);
  }

  const { keystores } = update;
  if (keystores) {
    log.info(`update():New keystores = ${Misc.maskJson(keystores, 'pin')}`);
    if (changed('keystores', current.keystores, keystores)) {
      change((config) => {
        config.keystores = withoutOverlay(keystores, current.keystores, config.keystores);
      });
    }
  }
}

/**
 * The submitted list shows the administrator's values among the user's own. Only what differs from the list as it was
 * shown is the user's: the rest stays as it was stored, or would outlive the administrator's file.
 */
function withoutOverlay(
  submitted: KeyStoreSetting[],
  shown: readonly KeyStoreSetting[],
  stored: readonly KeyStoreSetting[],
): KeyStoreSetting[] {
  return submitted.flatMap((entry) => {
    const before: object = shown.find(({ id }) => id === entry.id) ?? {};
    const own: object | undefined = stored.find(({ id }) => id === entry.id);
    if (!own) return isDeepStrictEqual(entry, before) ? [] : [entry];
    const isChanged = ([name, value]: [string, unknown]) =>
      !isDeepStrictEqual(value, Reflect.get(before, name));
    const changes = Object.entries(entry).filter(isChanged);
    const kept = Object.entries(own).filter(([name]) => name in entry);
    return [Object.fromEntries([...kept, ...changes]) as unknown as KeyStoreSetting];
  });
}

/** Whether there is something to store. Throws for a value that the administrator has set. */
function canUpdate(name: string, orgObj: unknown, newObj: unknown, log: ModuleLogger): boolean {
  log.debug(`canUpdate():name = ${name}`);
  if (isDeepStrictEqual(orgObj, newObj)) return false;
  const source = sourceOf(orgObj);
  if (source && (source !== 'config' || sourceOf(newObj) !== 'config')) {
    throw new Error(`Cannot update ${name} as source is not config`);
  }
  return true;
}

/** The fields of the proxy kinds that aren't chosen become empty. */
function filterByProxyType(proxySettings: ProxySettings): ProxySettings {
  const { type, customProxy } = proxySettings;
  if (type !== 'custom') return proxySettings;
  const unused = customProxy.type === 'pac' ? { server: '', port: '' } : { pacFileURL: '' };
  return { ...proxySettings, customProxy: { ...customProxy, ...unused } };
}

function sourceOf(value: unknown): unknown {
  return (value as { source?: unknown } | null | undefined)?.source;
}

function storedProxySettings(submitted: ProxySettings, getSystemUID: () => string): ProxySettings {
  if (submitted.type === 'custom') assertCustomProxy(submitted.customProxy);
  const { source: _, ...record } = submitted;
  // A pass key belongs to exported settings: kept here it would hide the password for good.
  const { passKey, ...authInfo } = submitted.authInfo;
  if (authInfo.type !== 'none' && authInfo.password) {
    authInfo.password = encryptPassword(authInfo, getSystemUID());
  } else {
    authInfo.userName = '';
    authInfo.password = '';
  }
  return filterByProxyType({ ...record, authInfo });
}

function assertCustomProxy({ type, server, port, pacFileURL }: ProxySettings['customProxy']): void {
  if (type === 'pac') {
    if (!isValidURL(pacFileURL)) throw new Error(t('error.proxy.invalid-pac-url'));
    return;
  }
  if (!isValidServer(server)) throw new Error(t('error.proxy.invalid-server'));
  if (!isValidPort(port)) throw new Error(t('error.proxy.invalid-port'));
}
