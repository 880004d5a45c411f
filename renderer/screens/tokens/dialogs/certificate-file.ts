import type { TFunction } from 'i18next';
import type { CertificateFileFormat } from '../../../../common/certificate';
import type { IPCClient } from '../../../foundation/client/ipc-client';
import { Misc } from '../../../foundation/misc';
import type { ParsedCert } from '../../../foundation/records/cert-dto';

const FORMATS = new Map<string, CertificateFileFormat>([
  ['pem', 'X509'],
  ['crt', 'X509'],
  ['cer', 'X509'],
  ['der', 'X509'],
  ['p7b', 'PKCS7'],
  ['pfx', 'PKCS12'],
  ['p12', 'PKCS12'],
  ['glck', 'GLCK'],
]);

const MAX_FILE_BYTES = 200 * 1024;

/** How the key store's readers say that a password is wrong, in lower case and without quotes. */
const PASSWORD_ERRORS = ['decoding private key', 'invalid password', 'invalid glck data header'];

/** A file with certificates, and what could be read of it. */
export interface CertificateFile {
  file: File;
  format: CertificateFileFormat;
  /** Holds a private key, and opens with a password. */
  hasPrivKey: boolean;
  isVerified: boolean;
  certs: ParsedCert[];
}

/** Such files open with a password. */
export function hasPrivateKey(format: CertificateFileFormat | undefined): boolean {
  return format === 'PKCS12' || format === 'GLCK';
}

/** Throws the reason for the user when the file can't be imported. */
export async function readCertificateFile(
  file: File,
  client: IPCClient,
  t: TFunction,
): Promise<CertificateFile> {
  if (!file.name.includes('.')) throw new Error(t('import-cert.msg.noextension'));
  const named = FORMATS.get(Misc.getFileExtension(file.name).toLowerCase());
  if (!named) throw new Error(t('import-cert.msg.unsupport'));
  if (file.size === 0) throw new Error(t('input.file-empty'));
  if (file.size > MAX_FILE_BYTES) throw new Error(t('import-cert.msg.filesize-exceed'));
  const { success, type, certs, error } = await client.parseFile(await Misc.readFileAsBase64(file));
  // What the file holds counts, whatever its name says.
  const format = type || named;
  const hasPrivKey = hasPrivateKey(format);
  // Such a file seldom opens without its password.
  if (!success && !hasPrivKey) throw new Error(`${t('import-cert.msg.invalid-file')}: ${error}`);
  return { file, format, hasPrivKey, isVerified: false, certs: success ? certs : [] };
}

/** Throws the reason for the user when the password doesn't open the file. */
export async function openCertificateFile(
  source: CertificateFile,
  password: string,
  client: IPCClient,
  t: TFunction,
): Promise<CertificateFile> {
  const { success, type, certs, error } = await client.parseFile(
    await Misc.readFileAsBase64(source.file),
    password,
  );
  if (success) return { ...source, format: type || source.format, isVerified: true, certs };
  const reason = error.replace(/["']/g, '').toLowerCase();
  const isPasswordWrong = PASSWORD_ERRORS.some((marker) => reason.includes(marker));
  throw new Error(
    isPasswordWrong ? t('import-cert.msg.pwd-invalid') : `${t('import-cert.msg.invalid-file')}: ${error}`,
  );
}
