import type { UserType } from '../enums';
import type { KeyStoreRecord } from '../key-store';
import type { TokenRecord } from '../token';
import type {
  BackupResult,
  CsrResult,
  DataResult,
  GenerateOptions,
  RegistrationOption,
  ResetPinResult,
  RestoreResult,
  SignOptions,
} from '../token-results';
import type { Command } from './command';

export interface TokenCommands {
  /** One token, or all. */
  token: Command<{ tokenId: string } | undefined, { tokens: TokenRecord[] }>;
  keystore: Command<undefined, { keystores: KeyStoreRecord[] }>;
  /** Looks at the removable tokens again and opens every token anew. */
  refresh: Command;

  /** With an empty PIN the program asks the user for it. */
  login: Command<{ tokenId: string; userType: UserType; pin: string }>;
  logout: Command<{ tokenId: string; userType: UserType }>;
  changepin: Command<{ tokenId: string; pin: string; newPin: string }>;
  verifypin: Command<{ tokenId: string; pin: string }>;
  /** `keyAlgo` names the kind of management key that a YubiKey gets. */
  resetpin: Command<
    { tokenId: string; sopin: string; pin: string; label: string; keyAlgo?: string },
    ResetPinResult
  >;
  /** The reply's `tokenId` can be a new one. */
  initToken: Command<{ tokenId: string; sopin: string; pin: string; label: string }, RestoreResult>;
  backupToken: Command<{ tokenId: string; sopin: string; pin: string; pswd: string }, BackupResult>;
  /** With `archive` the key store that is replaced is saved first. The reply's `tokenId` can be a new one. */
  restoreToken: Command<
    {
      tokenId: string;
      base64: string;
      sopin: string;
      pin: string;
      pswd: string;
      archive: boolean;
    },
    RestoreResult
  >;
  registerProvider: Command<{ option: RegistrationOption }>;
  registerToken: Command<{ option: RegistrationOption }>;

  /** Makes a key pair. */
  generate: Command<
    {
      tokenId: string;
      format: 'PKCS10';
      keyType: string;
      keySize: number | string;
      sigAlgo: string;
      extractable: boolean;
      options?: GenerateOptions;
    },
    CsrResult
  >;
  sign: Command<
    {
      tokenId: string;
      certId: string;
      sigAlgo: string;
      format: string;
      datab64: string;
      options?: SignOptions;
    },
    DataResult
  >;
  encrypt: Command<CryptParameter, DataResult>;
  decrypt: Command<CryptParameter, DataResult>;
}

interface CryptParameter {
  tokenId: string;
  certId: string;
  paddingType: string;
  hashAlgo: string;
  datab64: string;
}
