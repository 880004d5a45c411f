import type { ImportOptions, ImportResult } from '../../../common/token-results';
import type { Session } from '../../../platform/cryptoki/session';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { startSlices } from '../../core/slices';
import { t } from '../../locales';
import type { Certificate } from '../../pki/certificate';
import type { BaseToken } from '../base-token';
import type { ImportRequest } from '../requests';
import { allOrNothing } from './all-or-nothing';
import type { FileContents } from './certificate-file';
import { findCertificates, findOnCard } from './find-on-card';
import { installWithKey } from './install-with-key';
import { runLocked } from './locked-work';
import { isMadeByYubico } from './yubikey-slots';

const log = Logger.getLogger('BaseToken');

const CERTIFICATE_FORMATS = ['X509', 'PKCS7'];
const KEY_FORMATS = ['PKCS12', 'GLCK'];

interface Import {
  token: BaseToken;
  session: Session;
  file: FileContents;
  /** Those CA certificates of the file that the caller wants. */
  authorities: Certificate[];
  extractable?: boolean;
  options: ImportOptions;
}

/**
 * Brings the user's certificate of a file onto the token, with its private key when the file has one, and the
 * chosen CA certificates. What was created before an error stays.
 */
export async function importCert(token: BaseToken, request: ImportRequest): Promise<ImportResult> {
  const { format, datab64, passwd, importCA, extractable, options } = request;
  // Without the data: even a file of certificates may have a private key beside them.
  log.info(`importCert():${JSON.stringify({ format, importCA, extractable, options })}`);

  const { value, error } = await runLocked(token, 'importCert', async () => {
    needSession(token);
    if (![...CERTIFICATE_FORMATS, ...KEY_FORMATS].includes(format)) {
      throw new Error(t('error.import-invalid-format-cert'));
    }
    await token.loginByPinPad('import');
    // The login at a YubiKey can open another one.
    const session = needSession(token);
    const file = await token.processCaAndEeCerts(format, datab64, passwd);
    if (!file.success) {
      throw new Error(`Import failed: Unable to process given ${format}, error=${file.error}`);
    }
    const authorities = file.caCerts.filter(
      ({ thumbprintSha256, serial }) => importCA?.includes(thumbprintSha256) || importCA?.includes(serial),
    );
    const work = { token, session, file, authorities, extractable, options: options ?? {} };
    const isInstalled = KEY_FORMATS.includes(format) ? await importKey(work) : await importCertificates(work);
    const failure = authorities.length > 0 ? await importAuthorities(work, isInstalled) : '';
    const mustReplug = Misc.isMac() && token.keyStoreType === 'HWToken';
    return { error: failure, warning: mustReplug ? t('sync-cert-os-store.replug-token') : '' };
  });
  const result = value ?? { error, warning: '' };
  return { success: !result.error, ...result };
}

function needSession({ crypto }: BaseToken): Session {
  try {
    if (crypto) return crypto.session;
  } catch (error) {
    log.error(`importCert():${error}`);
  }
  throw new Error('Failed to get crypto session');
}

/** Whether any certificate was installed. A key that was generated on the token finds its certificate here. */
async function importCertificates(work: Import): Promise<boolean> {
  const { token, file, authorities } = work;
  let isInstalled = false;
  const pause = startSlices();
  for (const certificate of file.eeCerts) {
    await pause();
    const isThere = findCertificates(token.crypto!, certificate).length > 0;
    // A copy would only show as a second equal row. The places of a YubiKey each need one of their own.
    if (isThere && !isMadeByYubico(token.slotInfo)) continue;
    await installCertificate(work, certificate);
    isInstalled = true;
  }
  const areAllThere = file.eeCerts.length > 0 && !isInstalled;
  if (areAllThere && !token.areDuplicatesAllowed()) assertWorkLeft(authorities);
  return isInstalled;
}

async function installCertificate({ token, session, options }: Import, certificate: Certificate) {
  await token._verifyKeyTypeAndSize(certificate);
  const id = token.generateObjectId(options.slot);
  await allOrNothing(token, id, () => token._installCert(session, certificate, options, id));
}

/** Whether the certificate and its key were installed. */
async function importKey(work: Import): Promise<boolean> {
  const { token, session, file, authorities, extractable, options } = work;
  const [certificate, ...others] = file.eeCerts;
  if (!file.pkcs8) throw new Error(t('error.private-key-not-found'));
  if (others.length > 0) throw new Error(t('error.invalid-cert-data'));
  if (!certificate) throw new Error(t('error.no-ee-cert-found'));

  const old = await findOnCard(token, token.crypto!, certificate);
  const isThere = old.certificates.length > 0 && old.privateKey !== undefined;
  if (isThere && !options.overwriteExisting && !token.areDuplicatesAllowed()) {
    assertWorkLeft(authorities);
    return false;
  }
  await installWithKey(token, { session, certificate, pkcs8: file.pkcs8, extractable, options, old });
  return true;
}

/** A certificate that is there already is no failure while CA certificates are still to come. */
function assertWorkLeft(authorities: Certificate[]): void {
  if (authorities.length === 0) throw new Error(t('error.import-cert-already-exists'));
}

/** Gives the text of a failure, or nothing. */
async function importAuthorities(work: Import, isInstalled: boolean): Promise<string> {
  const { token, authorities, options } = work;
  if (options.installToCaStore && Misc.isWin()) {
    if (await token.installCaCertsIntoCaStore(authorities.map(({ pem }) => pem))) return '';
    return isInstalled
      ? t('error.import-ee-cert-succeeded-ca-cert-failed-os-store')
      : t('error.import-ca-cert-failed-os-store');
  }
  if (!token.canInstallCaCertsOnToken()) {
    log.warn("importCert():Can't install CA certificates into current token");
    return '';
  }
  const pause = startSlices();
  for (const authority of authorities) {
    await pause();
    const { serial } = authority;
    try {
      // Not by the serial alone: each authority counts its own.
      if (findCertificates(token.crypto!, authority).length > 0) {
        log.warn(`importCert():the CA already exists, skipping, serial = ${serial}`);
        continue;
      }
      await installCertificate(work, authority);
    } catch (error) {
      log.error(`importCert():serial = ${serial}, error = ${error}`);
      return t('error.import-ca-cert-failed', { serial, error: Misc.getErrMsg(error) });
    }
  }
  return '';
}
