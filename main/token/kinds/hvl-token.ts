import type { Result } from '../../../common/result';
import type { ImportResult, TokenPinStatus } from '../../../common/token-results';
import { desktop } from '../../../platform/desktop';
import { t } from '../../locales';
import type { PINQuality } from './pin-quality';
import * as rules from './pin-rules';
import { readPinStatus, TOKEN_BLOCK_GRACE_PERIOD_DAYS } from './pin-status';
import { postActions } from './post-actions';
import { TokenKind } from './token-kind';

/** The software key store. */
export class HVLToken extends TokenKind {
  static readonly LABEL: string = 'Halvern Vaultline';

  areDuplicatesAllowed(): boolean {
    return true;
  }

  canInstallCaCertsOnToken(): boolean {
    return true;
  }

  /** Throws when the token is locked until its PINs are changed. A login with a given PIN still works then. */
  override async loginByPinPad(method: string): Promise<Result> {
    const { isTokenPinBlock } = await this.getTokenPinStatus();
    if (!isTokenPinBlock) return super.loginByPinPad(method);
    await desktop().showMessageBox({
      type: 'error',
      title: t('dialog.error.token-blocked-title'),
      message: t('dialog.error.token-blocked-msg', { noOfDays: TOKEN_BLOCK_GRACE_PERIOD_DAYS }),
    });
    throw new Error(t('error.token-logon-failed'));
  }

  override async importCert(...file: Parameters<TokenKind['importCert']>): Promise<ImportResult> {
    const result = await super.importCert(...file);
    if (result.success) await this.postActions();
    return result;
  }

  override async deleteCert(certId: string): Promise<Result> {
    const result = await super.deleteCert(certId);
    if (result.success) await this.postActions();
    return result;
  }

  override async getTokenPinStatus(): Promise<TokenPinStatus> {
    return readPinStatus(this);
  }

  override async postActions(): Promise<Result> {
    return postActions();
  }

  async getPINQuality(): Promise<PINQuality> {
    return rules.getPINQuality(this);
  }

  async setPINQuality(quality: PINQuality): Promise<boolean> {
    return rules.setPINQuality(this, quality);
  }

  async applyPINPolicy(): Promise<boolean> {
    return rules.applyPINPolicy(this);
  }
}
