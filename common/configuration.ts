/** The settings as every part of the program reads them: the stored file under the administrator's overlay. */

/** Where a value comes from. Only values from "config" can be changed in the dashboard. */
export type ConfigSource = 'config' | 'extra-conf';

export interface ProxyAuthInfo {
  type: 'none' | 'basic';
  userName: string;
  /** Encrypted, unless the reader asked for the plain text. */
  password: string;
  /** In exported settings: replaces the identity of the computer as key material of `password`. */
  passKey?: string;
}

export interface CustomProxy {
  type: 'http' | 'https' | 'pac';
  server: string;
  /** Decimal digits. */
  port: string;
  pacFileURL: string;
}

export interface ProxySettings {
  type: 'system' | 'custom';
  authInfo: ProxyAuthInfo;
  customProxy: CustomProxy;
  source?: ConfigSource;
}

export interface Setting {
  locale: string;
  diagnosis: boolean;
  window: { x: number; y: number; width: number; height: number };
  autoUpdate: boolean;
  autoUpdateSource?: ConfigSource;
  blockUpdate?: boolean;
  updateServer: string;
  winSilentUpdate: boolean;
  hvTlsClient: { verbose?: boolean; timeoutSec?: number; source?: ConfigSource };
  proxySettings: ProxySettings;
  job: { netErrRetryIntrvlSec: number };
}

export interface ServiceSetting {
  authenticate?: boolean;
  ignore?: string[];
  removable?: boolean;
  host?: string;
  port?: number;
  protocol?: string;
  msTimeout?: number;
  notifyAfterEnrollRenewRetryCount?: number;
  source?: ConfigSource;
}

export interface ServiceConfig {
  index: number;
  name: string;
  enable: boolean;
  setting: ServiceSetting;
  job?: { name: string; msInterval: number };
  source?: ConfigSource;
}

/** One entry of `keystores`. */
export interface KeyStoreSetting {
  id: string;
  enable: boolean;
  icon: string;
  type: string;
  removable: boolean;
  friendlyName: string;
  name: string;
  path: string;
  readWrite: boolean;
  /** Path of the PKCS#11 library on each platform. */
  driver: { win?: string; osx?: string; lin?: string; [other: string]: string | undefined };
  /** Seconds that a login session stays open; 0 for no timed session. */
  loginSessionValidity?: number;
  slot?: number;
  available?: boolean;
  pin?: string;
  /** On the Windows certificate stores: also use the TPM. */
  tpmEnable?: boolean;
  source?: ConfigSource;
}

export interface LoggerConfig {
  format: { level: string; timestamp: string };
  dailyRotate: {
    enable: boolean;
    dirname: string;
    filename: string;
    datePattern: string;
    zippedArchive: boolean;
    maxSize: string;
    maxFiles: string;
  };
  console: { enable: boolean };
}

export interface CacheConfig {
  name: string;
  ttlSec: number;
}

export interface JobConfig {
  name: string;
  enable: boolean;
  intervalSec: number;
  rememberLast: boolean;
  randomSec: number;
}

/** Where the user signs in; comes from the administrator's overlay alone. */
export interface SignInConfig {
  hostUrl: string;
  accountId: string;
  description: string;
  source?: ConfigSource;
}

export interface Configuration {
  setting: Setting;
  services: ServiceConfig[];
  keystores: KeyStoreSetting[];
  logger: LoggerConfig;
  caches: CacheConfig[];
  jobs: JobConfig[];
  plugins: unknown[];
  application: { mode: string };
  signIn?: SignInConfig[];
}

/** What the dashboard reads. */
export type PartialConfiguration = Pick<Configuration, 'setting' | 'logger' | 'signIn' | 'keystores'>;

/** What the dashboard and the menus send: only the parts that are meant. */
export interface ConfigurationUpdate {
  setting?: Partial<Setting>;
  logger?: { format?: Partial<LoggerConfig['format']> };
  keystores?: KeyStoreSetting[];
}
