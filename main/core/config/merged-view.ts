import type {
  Configuration,
  KeyStoreSetting,
  ProxySettings,
  ServiceConfig,
} from '../../../common/configuration';
import { isRecord } from '../../../common/is-record';
import { once } from '../once';
import { proxySettings as defaultProxySettings } from './default-config';
import { ConfigMigrations } from './migrations';

/** The administrator's file as it may be written: any JSON object. */
export type Overlay = Record<string, unknown>;

/** Lays the administrator's overlay over the stored settings and marks where each value comes from. */
export function mergedView(config: Configuration, overlay: Overlay): Configuration {
  addSections(config);
  markSources(config);
  if (Array.isArray(overlay.signIn)) {
    config.signIn = overlay.signIn
      .filter(isRecord)
      .map((entry) => ({ ...entry, source: 'extra-conf' })) as Configuration['signIn'];
  }
  if (isRecord(overlay.setting)) mergeSetting(config.setting, overlay.setting);
  if (Array.isArray(overlay.services) && Array.isArray(config.services)) {
    mergeServices(config.services, overlay.services.filter(isRecord));
  }
  if (Array.isArray(overlay.keystores) && Array.isArray(config.keystores)) {
    mergeKeyStores(config.keystores, overlay.keystores.filter(isRecord));
  }
  return config;
}

/** Made once, and only where something is missing: it logs each of its steps, and the system takes long to name its language. */
const newConfiguration = once(() => {
  const config = {} as Configuration;
  for (const step of Object.values(ConfigMigrations)) step(config);
  return config;
});

/** Whoever edits the file by hand leaves sections out. Without key stores and jobs there would be no certificates. */
export function addSections(config: Configuration): void {
  config.logger ??= {} as Configuration['logger'];
  config.logger.format ??= {} as Configuration['logger']['format'];
  config.logger.format.level ??= 'info';
  const { dailyRotate } = config.logger;
  if (isRecord(dailyRotate)) {
    dailyRotate.dirname ??= newConfiguration().logger.dailyRotate.dirname;
    dailyRotate.filename ??= newConfiguration().logger.dailyRotate.filename;
    dailyRotate.datePattern ??= newConfiguration().logger.dailyRotate.datePattern;
  }
  config.services ??= [];
  if (Array.isArray(config.services)) for (const service of config.services) service.setting ??= {};
  config.keystores ??= structuredClone(newConfiguration().keystores);
  config.jobs ??= structuredClone(newConfiguration().jobs);
  config.setting ??= {} as Configuration['setting'];
  config.setting.locale ||= newConfiguration().setting.locale;
  config.setting.hvTlsClient ??= {};
  config.setting.job ??= {} as Configuration['setting']['job'];
}

function markSources(config: Configuration): void {
  config.setting.autoUpdateSource = 'config';
  config.setting.proxySettings = wholeProxyRecord(config.setting.proxySettings, 'config');
  if (Array.isArray(config.services)) {
    for (const service of config.services) {
      service.source = 'config';
      if (isRecord(service.setting)) service.setting.source = 'config';
    }
  }
  if (Array.isArray(config.keystores)) for (const keyStore of config.keystores) keyStore.source = 'config';
}

function mergeSetting(setting: Configuration['setting'], overlay: Overlay): void {
  if ('autoUpdate' in overlay) {
    setting.autoUpdate = overlay.autoUpdate as boolean;
    setting.autoUpdateSource = 'extra-conf';
  }
  if ('blockUpdate' in overlay) {
    setting.blockUpdate = overlay.blockUpdate as boolean;
    if (overlay.blockUpdate) {
      setting.autoUpdate = false;
      setting.autoUpdateSource = 'extra-conf';
    }
  }
  if (isRecord(overlay.hvTlsClient)) {
    setting.hvTlsClient = overlay.hvTlsClient;
    if ('timeoutSec' in overlay.hvTlsClient) setting.hvTlsClient.source = 'extra-conf';
  }
  if (isRecord(overlay.proxySettings)) {
    setting.proxySettings = wholeProxyRecord(overlay.proxySettings, 'extra-conf');
  }
}

/** Whoever edits a file writes short records such as {"type": "system"}: readers still find every member. */
function wholeProxyRecord(written: unknown, source: NonNullable<ProxySettings['source']>): ProxySettings {
  const record = isRecord(written) ? written : {};
  const { type, authInfo, customProxy } = defaultProxySettings;
  return {
    ...record,
    type: (record.type ?? type) as ProxySettings['type'],
    authInfo: withTexts(authInfo, record.authInfo),
    customProxy: withTexts(customProxy, record.customProxy),
    source,
  };
}

/** Administrators also write a port as a number, and null for what they don't need. */
function withTexts<T extends object>(defaults: T, written: unknown): T {
  const given = Object.entries(isRecord(written) ? written : {}).filter(([, value]) => value !== null);
  return { ...defaults, ...Object.fromEntries(given.map(([name, value]) => [name, String(value)])) };
}

/** Two values can be overlaid. A `setting` without the value clears the stored one. */
const SERVICE_VALUES = [
  ['PostScriptService', 'msTimeout'],
  ['CertMgmtService', 'notifyAfterEnrollRenewRetryCount'],
] as const;

function mergeServices(services: ServiceConfig[], overlay: Overlay[]): void {
  for (const [name, key] of SERVICE_VALUES) {
    const setting = services.find((entry) => entry.name === name)?.setting;
    const overlaid = overlay.find((entry) => entry.name === name)?.setting;
    if (!isRecord(setting) || !isRecord(overlaid)) continue;
    if (key in overlaid) setting[key] = overlaid[key] as number;
    else delete setting[key];
  }
}

function mergeKeyStores(keyStores: KeyStoreSetting[], overlay: Overlay[]): void {
  for (const entry of overlay) {
    const stored = keyStores.find(({ id }) => id === entry.id);
    if (!stored) {
      keyStores.push({ ...(entry as unknown as KeyStoreSetting), source: 'extra-conf' });
      continue;
    }
    // Null says nothing. Taken for a value, it would switch the key store off.
    const { enable, loginSessionValidity } = entry;
    const isGiven = (value: unknown) => value !== undefined && value !== null;
    if (isGiven(enable)) {
      stored.enable = enable as boolean;
      stored.source = 'extra-conf';
    }
    if (isGiven(loginSessionValidity)) stored.loginSessionValidity = loginSessionValidity as number;
  }
}
