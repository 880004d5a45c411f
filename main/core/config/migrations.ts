import type { Configuration, KeyStoreSetting, ServiceConfig } from '../../../common/configuration';
import { KeyStoreIds } from '../../../common/enums';
import { isRecord } from '../../../common/is-record';
import { getDefaultLangCode } from '../context-utils';
import * as defaults from './default-config';
import type { Migration } from './settings-store';

/** A new installation runs every step on empty settings; their sum is the default configuration. */
export const ConfigMigrations: Record<string, Migration<Configuration>> = {
  '0.0.1': (config) => {
    Object.assign(config, structuredClone(defaults.templateV1_0_0));
  },

  '1.0.1': (config) => {
    const kept = keyStoresOf(config).filter(({ id }) => id !== 'HVKC' && id !== 'SOFTHSM');
    config.keystores = [structuredClone(defaults.softwareKeyStore), ...kept];
  },

  '1.1.4': (config) => {
    const service = servicesOf(config).find(({ name }) => name === 'WorkFlowService');
    if (!service) return;
    service.name = 'PostScriptService';
    service.enable = true;
    service.setting = { ...service.setting, msTimeout: 10_000 };
  },

  '1.1.5': (config) => {
    const services = firstOfEachName(servicesOf(config));
    if (!services.some(({ name }) => name === 'WorkFlowService')) {
      const workFlow = defaults.template.services.find(({ name }) => name === 'WorkFlowService')!;
      services.push({ ...structuredClone(workFlow), index: services.length + 1 });
    }
    config.services = services;
  },

  '1.2.0': (config) => {
    console.log('ConfigMigration for V1.2.0: START');
    config.keystores = firstOfEachName(keyStoresOf(config)).map((keyStore) => {
      if (keyStore.id === 'PLN') return structuredClone(defaults.cloudKeyStore);
      const loginSessionValidity = keyStore.path === 'mycomputer' ? 0 : 300;
      return { loginSessionValidity, ...keyStore };
    });
    const setting = settingOf(config);
    setting.winSilentUpdate = true;
    setting.hvTlsClient = { verbose: false };
    const services = servicesOf(config);
    for (const service of services) {
      if (service.name === 'AuthMgmtService' || service.name === 'DiagnosisService') service.enable = true;
    }
    addMissing(services, defaults.service(12, 'JobMgmtService'));
    config.caches = structuredClone(defaults.caches);
    config.jobs = structuredClone(defaults.jobs);
    config.logger = { ...config.logger, format: { ...config.logger?.format, level: 'info' } };
    console.log('ConfigMigration for V1.2.0: END');
  },

  '1.2.1': (config) => {
    addMissing(config.jobs, {
      name: 'UnreadOsNotice',
      enable: true,
      intervalSec: 86_400,
      rememberLast: false,
      randomSec: 0,
    });
    const cloud = keyStoresOf(config).find(({ id }) => id === KeyStoreIds.ANV);
    if (cloud) cloud.loginSessionValidity = 0;
    const setting = settingOf(config);
    setting.hvTlsClient = { ...setting.hvTlsClient, timeoutSec: 10 };
    console.log('ConfigMigration for V1.2.1: END');
  },

  '1.2.3': (config) => {
    const setting = settingOf(config);
    setting.proxySettings = structuredClone(defaults.proxySettings);
    setting.job = { netErrRetryIntrvlSec: 300 };
    changeServiceSetting(servicesOf(config), 'PostScriptService', { msTimeout: 30_000 });
    console.log('ConfigMigration for V1.2.3: END');
  },

  '1.2.4': (config) => {
    settingOf(config).locale = getDefaultLangCode();
    if (Array.isArray(config.services)) {
      changeServiceSetting(config.services, 'CertMgmtService', { notifyAfterEnrollRenewRetryCount: 5 });
    }
    console.log('ConfigMigration for V1.2.4: END');
  },

  '1.2.6': (config) => {
    const setting = settingOf(config);
    setting.hvTlsClient = { ...setting.hvTlsClient, timeoutSec: 30 };
    console.log('ConfigMigration for V1.2.6: END');
  },

  '1.2.8': (config) => {
    addMissing(config.services, defaults.service(13, 'LocalInfoService'));
    addMissing(config.caches, { name: 'crlCache', ttlSec: 604_800 });
    console.log('ConfigMigration for V1.2.8: END');
  },

  '1.3.0': (config) => {
    const windows = keyStoresOf(config).find(({ id }) => id === KeyStoreIds.WINOS);
    if (windows) windows.tpmEnable = true;
    console.log('ConfigMigration for V1.3.0: END');
  },

  '1.3.1': (config) => {
    const keyStores = keyStoresOf(config);
    if (!keyStores.some(({ id }) => id === KeyStoreIds.PWK)) {
      keyStores.push(structuredClone(defaults.desktopSigner));
    }
    config.application = { ...config.application, mode: defaults.APPMODE };
    console.log('ConfigMigration for V1.3.1: END');
  },
};

function keyStoresOf(config: Configuration): KeyStoreSetting[] {
  if (Array.isArray(config.keystores)) return config.keystores;
  throw new Error('Detected illegal config manipulation, keystores object is not an array');
}

function servicesOf(config: Configuration): ServiceConfig[] {
  if (Array.isArray(config.services)) return config.services;
  throw new Error('Detected illegal config manipulation, services object is not an array');
}

function settingOf(config: Configuration): Configuration['setting'] {
  if (!isRecord(config.setting)) config.setting = {} as Configuration['setting'];
  return config.setting;
}

function firstOfEachName<T extends { name: string }>(entries: T[]): T[] {
  return entries.filter((entry, index) => entries.findIndex(({ name }) => name === entry.name) === index);
}

/** Leaves alone what isn't a list. */
function addMissing<T extends { name: string }>(entries: T[], entry: T): void {
  if (Array.isArray(entries) && !entries.some(({ name }) => name === entry.name)) entries.push(entry);
}

function changeServiceSetting(
  services: ServiceConfig[],
  name: string,
  change: ServiceConfig['setting'],
): void {
  const service = services.find((entry) => entry.name === name);
  if (service) service.setting = { ...service.setting, ...change };
}
