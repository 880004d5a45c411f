import type { GenerateOptions, ImportOptions } from '../../common/token-results';
import type { Session } from '../../platform/cryptoki/session';

/** What the larger operations of a token take. Data, files and certificates are base64 texts. */

export interface GenerateRequest {
  format: string;
  keyType: string;
  /** A post-quantum key has the name of its parameter set here. */
  keySize: string | number;
  sigAlgo: string;
  extractable: boolean;
  options?: GenerateOptions;
}

export interface SignRequest {
  certId: string;
  sigAlgo: string;
  format: string;
  datab64: string;
  options?: unknown;
}

export interface VerifyRequest extends SignRequest {
  /** An ECDSA signature is expected as tokens give it: r and s side by side. */
  sigb64: string;
}

export interface CryptRequest {
  certId: string;
  paddingType: string;
  /** For OAEP. */
  hashAlgo: string;
  datab64: string;
}

export interface ImportRequest {
  format: string;
  datab64: string;
  passwd?: string;
  /** The SHA-256 thumbprints of the CA certificates that are wanted, or their serial numbers. */
  importCA?: string[];
  /** Without it a key that is on the token already stays as it is, and a new one never leaves. */
  extractable?: boolean;
  options?: ImportOptions;
}

export interface ExportRequest {
  format: string;
  /** The certificate. */
  datab64: string;
  passwd: string;
  /** Certificates that go along. Nobody has to have them on the same token. */
  authorities?: string[];
  encAlgo?: string;
}

export interface RestoreRequest {
  base64: string;
  sopin: string;
  pin: string;
  /** Opens the backup file. */
  pswd: string;
  /** Keeps the files of the tokens as they are now for the user. */
  archive: boolean;
}

/** A private key that is to lie on the token. */
export interface InstallKeyRequest {
  session: Session;
  /** Its PKCS#8 form. */
  pkcs8: string;
  extractable: boolean;
  options: ImportOptions;
  /** The CKA_ID, where it is chosen already. */
  objId?: Uint8Array;
}

/** The same key for one of the two ways in which tokens take it. */
export interface ImportKeyRequest {
  session: Session;
  objectId: Uint8Array;
  /** Its PKCS#8 form. */
  datab64: string;
  extractable: boolean;
  isHW: boolean;
  strongKeyProtection: boolean;
}
