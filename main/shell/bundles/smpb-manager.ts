import { extname } from 'node:path';
import { desktop } from '../../../platform/desktop';
import { Lock } from '../../core/lock';
import { Logger } from '../../core/logger';
import { Manager } from '../../core/manager';
import { Misc } from '../../core/misc';
import { once } from '../../core/once';
import { t } from '../../locales';
import { AppContext } from '../app-context';
import { findMatchingRecipient, readBundle, type SavedZip, saveDecryptedZip } from './bundle-file';
import { decryptContent, decryptContentKey, findEncryptionCert, orUnexpected } from './bundle-key';

const log = Logger.getLogger('SmpbManager');

export interface DecryptResult {
  success: boolean;
  /** The text for the user. */
  error: string;
  zip?: SavedZip;
}

export const SMPB_EXTENSION = 'smpb';

export function isSmpbFile(filePath: string): boolean {
  return extname(filePath).toLowerCase() === `.${SMPB_EXTENSION}`;
}

/** Decrypts the certificate archives that are sent to the user. */
export class SmpbManager extends Manager {
  static readonly LOCK = 'SmpbManagerLock';
  static readonly getInstance = once(() => new SmpbManager());
  private readonly lock = new Lock();

  /** Ends when the user has seen what came of it. Never throws. */
  async decrypt(smpbPath: string): Promise<void> {
    const { success, error, zip } = await this.doDecrypt(smpbPath);
    if (!success) return desktop().showErrorBox(t('dialog.smpb.error.title'), error);
    await desktop().showMessageBox({
      type: 'info',
      title: t('dialog.smpb.success.title'),
      message: t('dialog.smpb.success.msg'),
      detail: t('dialog.smpb.success.msg-detail', { zipPath: zip?.path }),
    });
  }

  /** The plain archive then lies beside the bundle. Never throws. */
  async doDecrypt(smpbPath: string): Promise<DecryptResult> {
    try {
      const zip = await this.lock.acquire(SmpbManager.LOCK, () => openBundle(smpbPath));
      log.info(`doDecrypt():${zip.filecount} files in ${zip.path}`);
      return { success: true, error: '', zip };
    } catch (error) {
      const text = Misc.getErrMsg(error);
      log.error(`doDecrypt():${text}`);
      return { success: false, error: text };
    }
  }
}

async function openBundle(smpbPath: string): Promise<SavedZip> {
  // Opened while the program starts, it waits for the tokens.
  await AppContext.getInstance().waitForActivate();
  const { certificate, data } = await readBundle(smpbPath);
  const recipient = findMatchingRecipient(certificate, data);
  const keyHolder = await findEncryptionCert(certificate);
  return orUnexpected(async () => {
    const contentKey = await decryptContentKey(keyHolder, recipient);
    return saveDecryptedZip(smpbPath, decryptContent(data, contentKey));
  });
}
