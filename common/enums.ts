/** The closed sets of names that both processes, stored files and the local API exchange as texts. */

export enum NoticeType {
  ActionRequired = 'ActionRequired',
  Notification = 'Notification',
  Error = 'Error',
  Unknown = 'Unknown',
}

/** What a notice can ask the user to do. Stored notices are revived by these names. */
export enum ActionType {
  UpdateAppAction = 'UpdateAppAction',
  ReauthenticateAction = 'ReauthenticateAction',
  EnrollCertAction = 'EnrollCertAction',
  RenewCertAction = 'RenewCertAction',
  RecoverKeyAction = 'RecoverKeyAction',
  UpdateHVLProviderAction = 'UpdateHVLProviderAction',
  UpdateHVLTokenAction = 'UpdateHVLTokenAction',
  UpdateQREProviderAction = 'UpdateQREProviderAction',
  UpdateQRETokenAction = 'UpdateQRETokenAction',
  RegisterHVLProviderAction = 'RegisterHVLProviderAction',
  RegisterHVLTokenAction = 'RegisterHVLTokenAction',
  /** The former name of `RunScriptsAction`. */
  RerunPostScriptAction = 'RerunPostScriptAction',
  RunScriptsAction = 'RunScriptsAction',
  SignInAction = 'SignInAction',
  ApplyPINPolicyAction = 'ApplyPINPolicyAction',
  SyncToWindowsStore = 'SyncToWindowsStore',
  RetryJobAction = 'RetryJobAction',
  DLInstructionAction = 'DLInstructionAction',
}

export enum ActionStatus {
  NONE = 'NONE',
  RUNNING = 'RUNNING',
  SUCCESS = 'SUCCESS',
  CANCELLED = 'CANCELLED',
  FAIL = 'FAIL',
}

/** How far a key store's provider or token component is registered with the operating system. */
export enum TokenRegStatus {
  UNKNOWN = 'UNKNOWN',
  NOT_INSTALLED = 'NOT_INSTALLED',
  INSTALLED_LATEST = 'INSTALLED_LATEST',
  INSTALLED_OUTDATED = 'INSTALLED_OUTDATED',
  /** Outdated, and the old installation must be removed before the new one. */
  OUTDATED_REQ_CLEAN = 'OUTDATED_REQ_CLEAN',
}

export enum KeyStoreIds {
  HVSWKS = 'HVSWKS',
  MACOS = 'MACOS',
  WINOS = 'WINOS',
  ETOKEN = 'ETOKEN',
  YUBIKEY = 'YUBIKEY',
  ANV = 'ANV',
  TPM = 'TPM',
  PWK = 'PWK',
}

/** Key store kinds as the profiles of the web service name them. */
export enum PolicyKSType {
  OSKS = 'OSKS',
  HVSWKS = 'HVSWKS',
  ETOKEN = 'ETOKEN',
  YUBIKEY = 'YUBIKEY',
  ANY_HARDWARE = 'ANY_HARDWARE',
  ANV = 'ANV',
  TPM = 'TPM',
}

export enum KeyTypeStr {
  RSA = 'RSA',
  ECDSA = 'ECDSA',
  DSA = 'DSA',
  ML_DSA = 'ML-DSA',
  SLH_DSA = 'SLH-DSA',
  UNKNOWN = 'UNKNOWN',
}

export enum CertStatus {
  VALID = 'VALID',
  EXPIRED = 'EXPIRED',
  SUSPENDED = 'SUSPENDED',
  REVOKED = 'REVOKED',
  DELETED = 'DELETED',
  ERROR = 'ERROR',
  UNAVAILABLE = 'UNAVAILABLE',
  UNKNOWN = 'UNKNOWN',
}

/** Reasons for which a profile may have inactive certificates deleted. */
export enum InactiveCertStatus {
  EXPIRED = 'EXPIRED',
  REVOKED = 'REVOKED',
  SUPERSEDED = 'SUPERSEDED',
}

export enum ProfileStatus {
  ACTIVE = 'ACTIVE',
  SUSPENDED = 'SUSPENDED',
  DELETED = 'DELETED',
}

/** How far the web service is with the request for a certificate. */
export enum EnrollStatus {
  NEW = 'NEW',
  READY = 'READY',
  ISSUED = 'ISSUED',
  DELETED = 'DELETED',
  LOCKED = 'LOCKED',
  PENDING = 'PENDING',
  REJECTED = 'REJECTED',
  EXPIRED = 'EXPIRED',
}

export enum SystemType {
  HKS = 'HKS',
  HVNEXUS = 'HVNEXUS',
  HVNEXUS_ORC = 'HVNEXUS_ORC',
}

/** The PIV slots that a profile can name for a YubiKey. */
export enum YubiKeySlot {
  Authentication = 'Authentication',
  DigitalSignature = 'DigitalSignature',
  KeyManagement = 'KeyManagement',
  CardAuthentication = 'CardAuthentication',
}

/** Who is logged in to a token: the PKCS#11 user types, and 3 for nobody. */
export enum UserType {
  SO = 0,
  USER = 1,
  CONTEXT_SPECIFIC = 2,
  UNKNOWN = 3,
}

/** Attributes read from certificate objects of the document-signing token; all but the last are vendor-defined. */
export enum PKCS11CertAttributes {
  CERT_STATUS = 0x80000003,
  CERT_TYPE = 0x80000004,
  CKA_CERT_USER_NAME = 0x80000005,
  CKA_APPLICATION = 0x10,
}
