import type { Result } from '../../../common/result';
import type { ImportOptions, ImportResult } from '../../../common/token-results';
import type { Certificate } from '../../pki/certificate';
import type { BaseToken } from '../base-token';

/** The contents of a certificate file, each list in the order of the file. */
export interface FileContents extends Result {
  eeCerts: Certificate[];
  caCerts: Certificate[];
  /** Base64 of the private key's PKCS#8 DER, empty when there is none. */
  pkcs8: string;
}

export async function processCaAndEeCerts(
  _format: string,
  _datab64: string,
  _pwd?: string,
): Promise<FileContents> {
  throw new Error('not built yet');
}

/** Throws when the token can't hold the certificate's key. */
export async function verifyKeyTypeAndSize(_token: BaseToken, _cert: Certificate): Promise<void> {
  throw new Error('not built yet');
}

export async function removeCertWithPubkey(_token: BaseToken, _cert: Certificate): Promise<boolean> {
  throw new Error('not built yet');
}

export async function importCert(
  _token: BaseToken,
  _format: string,
  _datab64: string,
  _passwd: string | undefined,
  _importCA: string[] | undefined,
  _extractable: boolean,
  _options?: ImportOptions,
): Promise<ImportResult> {
  throw new Error('not built yet');
}
