/*
 * Imports a certificate file and then brings the user's certificate into the Windows store. The
 * copy is either awaited, when `waitOsSync` is set, or left running while the result goes back
 * with a hint. A copy that reports failure doesn't undo the import: the result stays a success,
 * and at most its `warning` tells of it.
 */
import type { ImportResult } from '../../../../common/token-results';
import { Logger } from '../../../core/logger';
import { Misc } from '../../../core/misc';
import { t } from '../../../locales';
import type { Certificate } from '../../../pki/certificate';
import { reopen } from '../../ops/login';
import { failed } from '../../outcome';
import type { ImportRequest } from '../../requests';
import { sendUpdate } from '../../send-update';
import type { YubiKey } from '../yubikey';

const log = Logger.getLogger('YubiKey');

/** Imports with `install`, and on Windows copies the user's certificate into the system's store. */
export async function importToYubiKey(
  token: YubiKey,
  { format, datab64, passwd, options = {} }: ImportRequest,
  install: () => Promise<ImportResult>,
): Promise<ImportResult> {
  // A file that can't be read has none, and `install` says why.
  const { eeCerts } = await token.processCaAndEeCerts(format, datab64, passwd);
  // A file with two user certificates stops before `install`, so the device isn't changed. A file
  // without any goes on, but has nothing to copy.
  const [certificate, ...others] = eeCerts;
  if (others.length > 0) return { ...failed(t('error.yubikey-support-one-cert')), warning: '' };
  const result = await install();
  if (!result.success) return result;

  const canCopy = Misc.isWin() && certificate !== undefined;
  const objectId = token.generateObjectId(options.slot).toString('hex');
  if (options.waitOsSync && Misc.isWin()) {
    // Nothing to copy counts as copied, so such a file gets no warning.
    const isCopied = !canCopy || (await copy(token, certificate, objectId));
    return isCopied ? result : { ...result, warning: t('error.cert-sync-windowstore-failed') };
  }
  if (format === 'X509' || format === 'PKCS7') {
    // Must come before the search for the key, which then works on the new session.
    await openAnew(token);
    result.warning = t('sync-cert-os-store.yubikey-success-x509-pkcs7');
    // An error in the search counts as no key, because the certificate is already installed.
    const hasKey = await token.hasKeyForCert(format, datab64, passwd).catch(() => false);
    if (hasKey) result.warning = t('sync-cert-os-store.replug-token');
    // The copy puts its own text in place of the one about replugging, which therefore remains
    // only outside Windows.
    if (hasKey && canCopy) copyInBackground(token, certificate, objectId, result);
    sendUpdate();
  } else if (canCopy) {
    copyInBackground(token, certificate, objectId, result);
  }
  return result;
}

/** The device shows a new certificate only to new sessions. It has it by now, also when it fails to show it. */
async function openAnew(token: YubiKey): Promise<void> {
  try {
    await reopen(token);
    await token.loadCertificates();
  } catch (error) {
    log.error(`openAnew():Caught Exception = ${error}`);
  }
}

function copyInBackground(
  token: YubiKey,
  certificate: Certificate,
  objectId: string,
  result: ImportResult,
): void {
  // `result` is the object that the caller gets, so the text is set before the copy ends. Nobody
  // awaits the copy, and without the `catch` an exception would be an unhandled rejection.
  result.warning = t('sync-cert-os-store.sync-msg');
  copy(token, certificate, objectId).catch((error) => log.error(`importCert():Not copied, error = ${error}`));
}

/**
 * A first success is announced here; after a failure `retrySync` is told to notify instead, and
 * its result decides.
 */
async function copy(token: YubiKey, certificate: Certificate, objectId: string): Promise<boolean> {
  const { success } = await token.syncCertToWindowStore(certificate, objectId);
  if (!success) return (await token.retrySync(certificate, objectId, true)).success;
  token.notifySyncCertStore(certificate, objectId, true);
  return true;
}
