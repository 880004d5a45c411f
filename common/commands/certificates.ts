import type { CertificateRecord, ParseResult } from '../certificate';
import type { ExportResult, ImportOptions, ImportResult } from '../token-results';
import type { Command, RequestOptions } from './command';

export interface CertificateCommands {
  /** By the first member that is there. Without any, all certificates. */
  certificate: Command<
    { id?: string; spkiHash?: string; tokenId?: string; options?: RequestOptions } | undefined,
    { certificates: CertificateRecord[] }
  >;
  /** A file that can't be read is an answer too: its type may be known. */
  parseFile: Command<{ datab64: string; password?: string }, ParseResult>;
  /** `importCA` holds the SHA-256 thumbprints of the CA certificates to take along, or their serials. */
  importCert: Command<
    {
      tokenId: string;
      format: string;
      datab64: string;
      passwd: string;
      importCA: string[];
      /** Without it a key that is on the token already stays as it is, and a new one never leaves. */
      extractable?: boolean;
      options?: ImportOptions;
    },
    ImportResult
  >;
  /** `importCA` holds the SHA-256 thumbprints of the CA certificates to take along, or their serials. */
  exportCert: Command<
    {
      tokenId: string;
      format: 'PKCS12' | 'GLCK';
      certId: string;
      passwd: string;
      importCA: string[];
      encAlgo?: string;
    },
    ExportResult
  >;
  /** Deletes the keys with it. */
  deleteCert: Command<{ certId: string; tokenId?: string }>;
}
