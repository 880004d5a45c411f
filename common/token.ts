import { KeyStoreIds, type UserType } from './enums';

/** A token as the windows and the local API get it: plain JSON. */
export interface TokenRecord {
  /** Key store id, "-", slot number. */
  id: string;
  name: string;
  icon: string;
  type: string;
  friendlyName: string;
  path: string;
  enable: boolean;
  available: boolean;
  status: TokenStatus;
  info?: ProviderInfoRecord;
  slot: number;
  module?: ModuleRecord;
  slotInfo: SlotInfoRecord;
  tokenInfo: TokenInfoRecord;
  /** Sorted by `type`. */
  mechanism: TokenMechanism[];
  removable: boolean;
  readWrite: boolean;
  keyStoreId: string;
  /** The key store id once more: the windows compare it with key store ids. */
  keyStoreName: string;
  keyStoreFriendlyName: string;
  keyStoreType: string;
  keyStorePath: string;
  loginUser: UserType;
  library: string;
  /** Null for the stores of the operating system. */
  pinQuality?: PinQualityRecord | null;
  pinPolicy?: PinPolicyRecord;
  keyStorePolicy: KeyStorePolicyRecord;
  /** Seconds; 0 for no timed session. */
  loginSessionValidity: number;
}

/** Whether the program can give the token a new PIN without the old one. */
export const canResetPin = (tokenId: string): boolean =>
  [KeyStoreIds.HVSWKS, KeyStoreIds.YUBIKEY, KeyStoreIds.ETOKEN].some((id) => tokenId.includes(id));

export type TokenStatus = '' | 'INACTIVE' | 'ACTIVE' | 'UNINITIALIZED';

export interface VersionRecord {
  major: number;
  minor: number;
}

export interface ProviderInfoRecord {
  id: string;
  slot: number;
  name: string;
  reader: string;
  serialNumber: string;
  /** Names of algorithm families. */
  algorithms: string[];
  isRemovable: boolean;
  isHardware: boolean;
}

interface ModuleRecord extends LibraryInfoRecord {
  lib: { libPath: string };
  libFile: string;
  libName: string;
  isInitialized: boolean;
}

export interface LibraryInfoRecord {
  cryptokiVersion: VersionRecord;
  manufacturerID: string;
  flags: number;
  libraryDescription: string;
  libraryVersion: VersionRecord;
}

export interface SlotInfoRecord {
  slotDescription: string;
  manufacturerID: string;
  flags: number;
  hardwareVersion: VersionRecord;
  firmwareVersion: VersionRecord;
}

export interface TokenInfoRecord {
  label: string;
  manufacturerID: string;
  model: string;
  serialNumber: string;
  flags: number;
  maxSessionCount: number;
  sessionCount: number;
  maxRwSessionCount: number;
  rwSessionCount: number;
  maxPinLen: number;
  minPinLen: number;
  totalPublicMemory: number;
  freePublicMemory: number;
  totalPrivateMemory: number;
  freePrivateMemory: number;
  hardwareVersion: VersionRecord;
  firmwareVersion: VersionRecord;
  utcTime: string | null;
}

export interface TokenMechanism {
  name: string;
  type: number;
  minKeySize: number;
  maxKeySize: number;
  /** CKF bits. */
  flags: number;
}

/** The PIN rules that the token itself enforces. */
export interface PinQualityRecord {
  version: number | string;
  minimumLength: number;
  maximumLength: number;
  maximumAttempts: number;
  format: number;
  validity: number;
  history: number;
  option: number;
  so: object | null;
  user: object | null;
}

export interface PasswordPolicyRecord {
  id: string;
  minLength: number;
  maxLength: number;
  expiration: number;
  characters: string[];
  complexity: string[];
  history: number;
  lockout: number;
  forceChange: boolean;
  createdAt?: string;
}

export interface PinPolicyRecord {
  id: string;
  enable: boolean;
  needToApply: boolean;
  appliedDate: string | Date | null;
  /** Days. */
  applyPeriod: number;
  pinChanged: boolean;
  pinChangePeriod: null;
  pinLastChanged: null;
  quality: PinQualityRecord | null;
  passwordPolicy: PasswordPolicyRecord | null;
}

export interface KeyStorePolicyRecord {
  id: string;
  name: string;
  importFormats: string[];
  exportFormats: string[];
  fips: boolean;
  allowBackup: boolean;
  passwordPolicy: PasswordPolicyRecord;
  createdAt: string;
  createdBy: string;
  updatedAt: string;
  updatedBy: string;
}
