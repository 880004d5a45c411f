import type {
  CacheConfig,
  JobConfig,
  KeyStoreSetting,
  ProxySettings,
  ServiceConfig,
  ServiceSetting,
} from '../../../common/configuration';
import { KeyStoreIds } from '../../../common/enums';
import { UPDATE_SERVER } from '../build-settings';
import { LOG_DIR } from '../context-utils';

/** What the migrations write. A released value is never edited here: a new step changes it. */

export const APPMODE = 'DEFAULT';

export const service = (
  index: number,
  name: string,
  setting: ServiceSetting = { authenticate: false },
  enable = true,
): ServiceConfig => ({ index, name, enable, setting: { ...setting } });

const tokenService = { authenticate: true, ignore: [], removable: true };
const apiService = { authenticate: true, host: 'localhost', port: 8900, protocol: 'http' };
const updateJob = { name: 'AutoUpdate', msInterval: 86_400_000 };

/** The default services, from which a missing one is repaired. */
export const template: { services: ServiceConfig[] } = {
  services: [
    service(1, 'LogMgmtService'),
    service(2, 'TokenMgmtService', tokenService),
    service(3, 'KeyMgmtService', tokenService),
    service(4, 'CertMgmtService', { ...tokenService, notifyAfterEnrollRenewRetryCount: 5 }),
    service(5, 'APIService', apiService),
    service(6, 'ProfMgmtService'),
    service(7, 'DiagnosisService'),
    service(8, 'PostScriptService', { authenticate: false, msTimeout: 30_000 }),
    service(9, 'AuthMgmtService'),
    { ...service(10, 'UpdateService'), job: updateJob },
    service(11, 'WorkFlowService', undefined, false),
    service(12, 'JobMgmtService'),
    service(13, 'LocalInfoService'),
  ],
};

type OwnMember = 'id' | 'name' | 'icon' | 'type' | 'path' | 'driver';

/** An entry says only what differs. */
const keyStore = (entry: Partial<KeyStoreSetting> & Pick<KeyStoreSetting, OwnMember>): KeyStoreSetting => ({
  enable: true,
  removable: false,
  readWrite: true,
  friendlyName: entry.name,
  ...entry,
});

/** The configuration of the first version. */
export const templateV1_0_0 = {
  setting: {
    locale: 'en',
    diagnosis: false,
    window: { x: 0, y: 0, width: 1000, height: 600 },
    autoUpdate: false,
    updateServer: UPDATE_SERVER,
  },
  services: [
    service(1, 'LogMgmtService'),
    service(2, 'TokenMgmtService', tokenService),
    service(3, 'KeyMgmtService', tokenService),
    service(4, 'CertMgmtService', tokenService),
    service(5, 'APIService', apiService),
    service(6, 'ProfMgmtService'),
    service(7, 'DiagnosisService', undefined, false),
    service(8, 'WorkFlowService', undefined, false),
    service(9, 'AuthMgmtService', undefined, false),
    { ...service(10, 'UpdateService'), job: updateJob },
  ],
  keystores: [
    keyStore({
      id: KeyStoreIds.MACOS,
      icon: 'Desktop',
      type: 'Platform',
      friendlyName: 'My Computer',
      name: 'MacOS Keychain',
      path: 'mycomputer',
      driver: { osx: '../Resources/libs/libpvpkcs11.dylib' },
    }),
    keyStore({
      id: KeyStoreIds.WINOS,
      icon: 'Desktop',
      type: 'Platform',
      friendlyName: 'My Computer',
      name: 'Windows Provider',
      path: 'mycomputer',
      driver: { win: '.\\resources\\libs\\pvpkcs11.dll' },
    }),
    keyStore({
      id: 'SOFTHSM',
      icon: 'SoftHSM',
      type: 'SWToken',
      name: 'SoftHSM v2.0',
      path: 'softhsm',
      driver: { osx: './libs/libsofthsm2.so', tmp: '/usr/local/lib/softhsm/libsofthsm2.so' },
    }),
    keyStore({
      id: KeyStoreIds.ETOKEN,
      icon: 'HardHSM',
      type: 'HWToken',
      removable: true,
      name: 'Gemalto eToken',
      path: 'etoken',
      driver: {
        win: 'C:\\Windows\\System32\\eTPKCS11.dll',
        osx: '/usr/local/lib/libeTPkcs11.dylib',
        lin: '/usr/lib64/libeTPkcs11.so',
      },
    }),
    keyStore({
      id: KeyStoreIds.YUBIKEY,
      icon: 'HardHSM',
      type: 'HWToken',
      removable: true,
      friendlyName: 'Yubico Yubikey',
      name: 'YubiKey',
      path: 'yubikey',
      driver: {
        win: 'C:\\Program Files\\Yubico\\Yubico PIV Tool\\bin\\libykcs11.dll',
        osx: '/usr/local/lib/libykcs11.dylib',
        lin: '/usr/local/lib/libykcs11.so',
      },
    }),
    keyStore({
      id: 'PLN',
      enable: false,
      icon: 'CloudHSM',
      type: 'SWToken',
      removable: true,
      name: 'Halvern PLN',
      path: 'pln',
      driver: { osx: './libs/anvpkcs11.dylib' },
    }),
    keyStore({
      id: 'HVKC',
      enable: false,
      icon: 'Desktop',
      type: 'HWToken',
      removable: true,
      name: 'Halvern KeyChain',
      path: 'hvkeychain',
      slot: 0,
      driver: { osx: './libs/keychain-pkcs11.dylib' },
    }),
  ],
  logger: {
    format: { level: 'debug', timestamp: 'YYYY-MM-DD HH:mm:ss.SSS' },
    dailyRotate: {
      enable: true,
      dirname: LOG_DIR,
      filename: 'keyward-%DATE%.log',
      datePattern: 'YYYYMMDD',
      zippedArchive: true,
      maxSize: '50m',
      maxFiles: '7d',
    },
    console: { enable: true },
  },
  plugins: [
    {
      name: 'name',
      version: 'version',
      id: 'id',
      main: 'main',
      renderer: 'renderer',
      path: 'path',
      signature: 'signature',
    },
  ],
};

export const softwareKeyStore = keyStore({
  id: KeyStoreIds.HVSWKS,
  icon: 'SoftHSM',
  type: 'SWToken',
  name: 'Halvern Vaultline',
  path: 'hvswkeystore',
  driver: {
    osx: '../Resources/libs/hvswkeystore.dylib',
    win: '.\\resources\\libs\\hvswkeystore.dll',
  },
});

export const cloudKeyStore = keyStore({
  id: KeyStoreIds.ANV,
  enable: false,
  icon: 'CloudHSM',
  type: 'SWToken',
  removable: true,
  name: 'Halvern ANV',
  path: 'anv',
  loginSessionValidity: 300,
  driver: { osx: '../Resources/libs/anvpkcs11.dylib', win: '.\\resources\\libs\\anvpkcs11.dll' },
});

export const desktopSigner = keyStore({
  id: KeyStoreIds.PWK,
  enable: false,
  icon: 'CloudHSM',
  type: 'SWToken',
  name: 'Penwick Desktop Signer',
  path: 'pwk',
  loginSessionValidity: 0,
  driver: {
    osx: '../Resources/libs/qre-pkcs11/lib/qre-pkcs11.dylib',
    win: '.\\resources\\libs\\qre-pkcs11\\lib\\qre-pkcs11.dll',
  },
});

export const caches: CacheConfig[] = [
  { name: 'postscripts', ttlSec: 1_209_600 },
  { name: 'profiles', ttlSec: 604_800 },
  { name: 'notifications', ttlSec: 1_209_600 },
  { name: 'account', ttlSec: 604_800 },
  { name: 'userInfo', ttlSec: 604_800 },
  { name: 'clientPolicy', ttlSec: 82_800 },
  { name: 'hksCert', ttlSec: 604_800 },
  { name: 'hksEnroll', ttlSec: 604_800 },
];

export const jobs: JobConfig[] = [
  { name: 'AutoUpdateCheck', enable: true, intervalSec: 86_400, rememberLast: false, randomSec: 0 },
  { name: 'EnrollCheck', enable: true, intervalSec: 86_400, rememberLast: true, randomSec: 3600 },
  { name: 'RenewCheck', enable: true, intervalSec: 86_400, rememberLast: true, randomSec: 3600 },
  { name: 'TokenPeriodic', enable: true, intervalSec: 5, rememberLast: false, randomSec: 0 },
  { name: 'NotifyPeriodic', enable: true, intervalSec: 5, rememberLast: false, randomSec: 0 },
  { name: 'DeviceCertReissue', enable: true, intervalSec: 604_800, rememberLast: true, randomSec: 0 },
];

export const proxySettings: ProxySettings = {
  type: 'system',
  authInfo: { type: 'none', userName: '', password: '' },
  customProxy: { type: 'http', server: '', port: '', pacFileURL: '' },
};
