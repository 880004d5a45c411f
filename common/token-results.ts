import type { Result } from './result';

/** What the operations of a token answer beside `success` and `error`. Each value is empty until success. */

export interface CsrResult extends Result {
  /** Base64 of the DER. */
  csr: string;
}

/** A signature, cipher text or plain text. */
export interface DataResult extends Result {
  datab64: string;
}

export interface ImportResult extends Result {
  warning: string;
}

export interface ExportResult extends Result {
  /** Base64 of the file. */
  exported: string;
}

export interface BackupResult extends Result {
  filename: string;
  base64: string;
}

export interface RestoreResult extends Result {
  /** The id under which the restored token was loaded again. */
  tokenId: string;
}

export interface ResetPinResult extends Result {
  /** The new management key of a YubiKey. */
  managementKey?: string;
}

export interface TokenPinStatus {
  isChangePinRequired: boolean;
  isTokenPinBlock: boolean;
  /** -1 where no period runs. */
  remainingDays: number;
}

/** A certificate as the operating system's store lists it. Every field is empty when it isn't there. */
export interface OsStoreEntry {
  thumbPrint: string;
  providerName: string;
  subject: string;
  serialNo: string;
}

export interface GenerateOptions {
  /** CKA_ID of both keys, in hex. */
  keyId?: string;
  strongKeyProtection?: boolean;
  /** Name of a `YubiKeySlot`. */
  slot?: string;
  /** What the certificate request is to contain. */
  certRequestInfo?: object;
}

export interface SignOptions {
  /** Context of a post-quantum signature. */
  contextb64?: string;
}

export interface ImportOptions {
  /** On Windows: chosen CA certificates go into the system's trusted stores instead of onto the token. */
  installToCaStore?: boolean;
  /** Removes an identical certificate with its keys first. */
  overwriteExisting?: boolean;
  /** Name of a `YubiKeySlot`. */
  slot?: string;
  strongKeyProtection?: boolean;
  waitOsSync?: boolean;
}

/** What happens to the operating-system component of a key store. */
export type RegistrationOption = 'register' | 'upgrade' | 'unregister' | 'remove_install';

export function isRegistrationOption(value: unknown): value is RegistrationOption {
  return value === 'register' || value === 'upgrade' || value === 'unregister' || value === 'remove_install';
}
