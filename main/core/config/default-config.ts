import type {
  CacheConfig,
  JobConfig,
  KeyStoreSetting,
  ProxySettings,
  ServiceConfig,
} from '../../../common/configuration';
import { KeyStoreIds } from '../../../common/enums';
import { UPDATE_SERVER } from '../build-settings';
import { LOG_DIR } from '../context-utils';

/** What the migrations write. A released value is never edited here: a new step changes it. */

export const APPMODE = 'DEFAULT';

const tokenService = { authenticate: true, ignore: [], removable: true };
const updateJob = { name: 'AutoUpdate', msInterval: 86_400_000 };

/** The default services, from which a missing one is repaired. */
export const template: { services: ServiceConfig[] } = {
  services: [
    { index: 1, name: 'LogMgmtService', enable: true, setting: { authenticate: false } },
    { index: 2, name: 'TokenMgmtService', enable: true, setting: { ...tokenService } },
    { index: 3, name: 'KeyMgmtService', enable: true, setting: { ...tokenService } },
    {
      index: 4,
      name: 'CertMgmtService',
      enable: true,
      setting: { ...tokenService, notifyAfterEnrollRenewRetryCount: 5 },
    },
    {
      index: 5,
      name: 'APIService',
      enable: true,
      setting: { authenticate: true, host: 'localhost', port: 8900, protocol: 'http' },
    },
    { index: 6, name: 'ProfMgmtService', enable: true, setting: { authenticate: false } },
    { index: 7, name: 'DiagnosisService', enable: true, setting: { authenticate: false } },
    {
      index: 8,
      name: 'PostScriptService',
      enable: true,
      setting: { authenticate: false, msTimeout: 30_000 },
    },
    { index: 9, name: 'AuthMgmtService', enable: true, setting: { authenticate: false } },
    { index: 10, name: 'UpdateService', enable: true, setting: { authenticate: false }, job: updateJob },
    { index: 11, name: 'WorkFlowService', enable: false, setting: { authenticate: false } },
    { index: 12, name: 'JobMgmtService', enable: true, setting: { authenticate: false } },
    { index: 13, name: 'LocalInfoService', enable: true, setting: { authenticate: false } },
  ],
};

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
    { index: 1, name: 'LogMgmtService', enable: true, setting: { authenticate: false } },
    { index: 2, name: 'TokenMgmtService', enable: true, setting: { ...tokenService } },
    { index: 3, name: 'KeyMgmtService', enable: true, setting: { ...tokenService } },
    { index: 4, name: 'CertMgmtService', enable: true, setting: { ...tokenService } },
    {
      index: 5,
      name: 'APIService',
      enable: true,
      setting: { authenticate: true, host: 'localhost', port: 8900, protocol: 'http' },
    },
    { index: 6, name: 'ProfMgmtService', enable: true, setting: { authenticate: false } },
    { index: 7, name: 'DiagnosisService', enable: false, setting: { authenticate: false } },
    { index: 8, name: 'WorkFlowService', enable: false, setting: { authenticate: false } },
    { index: 9, name: 'AuthMgmtService', enable: false, setting: { authenticate: false } },
    { index: 10, name: 'UpdateService', enable: true, setting: { authenticate: false }, job: updateJob },
  ],
  keystores: [
    {
      id: KeyStoreIds.MACOS,
      enable: true,
      icon: 'Desktop',
      type: 'Platform',
      removable: false,
      friendlyName: 'My Computer',
      name: 'MacOS Keychain',
      path: 'mycomputer',
      readWrite: true,
      driver: { osx: '../Resources/libs/libpvpkcs11.dylib' },
    },
    {
      id: KeyStoreIds.WINOS,
      enable: true,
      icon: 'Desktop',
      type: 'Platform',
      removable: false,
      friendlyName: 'My Computer',
      name: 'Windows Provider',
      path: 'mycomputer',
      readWrite: true,
      driver: { win: '.\\resources\\libs\\pvpkcs11.dll' },
    },
    {
      id: 'SOFTHSM',
      enable: true,
      icon: 'SoftHSM',
      type: 'SWToken',
      removable: false,
      friendlyName: 'SoftHSM v2.0',
      name: 'SoftHSM v2.0',
      path: 'softhsm',
      readWrite: true,
      driver: { osx: './libs/libsofthsm2.so', tmp: '/usr/local/lib/softhsm/libsofthsm2.so' },
    },
    {
      id: KeyStoreIds.ETOKEN,
      enable: true,
      icon: 'HardHSM',
      type: 'HWToken',
      removable: true,
      friendlyName: 'Gemalto eToken',
      name: 'Gemalto eToken',
      path: 'etoken',
      readWrite: true,
      driver: {
        win: 'C:\\Windows\\System32\\eTPKCS11.dll',
        osx: '/usr/local/lib/libeTPkcs11.dylib',
        lin: '/usr/lib64/libeTPkcs11.so',
      },
    },
    {
      id: KeyStoreIds.YUBIKEY,
      enable: true,
      icon: 'HardHSM',
      type: 'HWToken',
      removable: true,
      friendlyName: 'Yubico Yubikey',
      name: 'YubiKey',
      path: 'yubikey',
      readWrite: true,
      driver: {
        win: 'C:\\Program Files\\Yubico\\Yubico PIV Tool\\bin\\libykcs11.dll',
        osx: '/usr/local/lib/libykcs11.dylib',
        lin: '/usr/local/lib/libykcs11.so',
      },
    },
    {
      id: 'PLN',
      enable: false,
      icon: 'CloudHSM',
      type: 'SWToken',
      removable: true,
      friendlyName: 'Halvern PLN',
      name: 'Halvern PLN',
      path: 'pln',
      readWrite: true,
      driver: { osx: './libs/anvpkcs11.dylib' },
    },
    {
      id: 'HVKC',
      enable: false,
      icon: 'Desktop',
      type: 'HWToken',
      removable: true,
      friendlyName: 'Halvern KeyChain',
      name: 'Halvern KeyChain',
      path: 'hvkeychain',
      readWrite: true,
      slot: 0,
      driver: { osx: './libs/keychain-pkcs11.dylib' },
    },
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

export const softwareKeyStore: KeyStoreSetting = {
  id: KeyStoreIds.HVSWKS,
  enable: true,
  icon: 'SoftHSM',
  type: 'SWToken',
  removable: false,
  friendlyName: 'Halvern Vaultline',
  name: 'Halvern Vaultline',
  path: 'hvswkeystore',
  readWrite: true,
  driver: {
    osx: '../Resources/libs/hvswkeystore.dylib',
    win: '.\\resources\\libs\\hvswkeystore.dll',
  },
};

export const cloudKeyStore: KeyStoreSetting = {
  id: KeyStoreIds.ANV,
  enable: false,
  icon: 'CloudHSM',
  type: 'SWToken',
  removable: true,
  friendlyName: 'Halvern ANV',
  name: 'Halvern ANV',
  path: 'anv',
  readWrite: true,
  loginSessionValidity: 300,
  driver: { osx: '../Resources/libs/anvpkcs11.dylib', win: '.\\resources\\libs\\anvpkcs11.dll' },
};

export const desktopSigner: KeyStoreSetting = {
  id: KeyStoreIds.PWK,
  enable: false,
  icon: 'CloudHSM',
  type: 'SWToken',
  removable: false,
  friendlyName: 'Penwick Desktop Signer',
  name: 'Penwick Desktop Signer',
  path: 'pwk',
  readWrite: true,
  loginSessionValidity: 0,
  driver: {
    osx: '../Resources/libs/qre-pkcs11/lib/qre-pkcs11.dylib',
    win: '.\\resources\\libs\\qre-pkcs11\\lib\\qre-pkcs11.dll',
  },
};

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
