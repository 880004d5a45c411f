import type { TokenRegStatus, UserType } from '../../../common/enums';
import type { Result } from '../../../common/result';
import type {
  BackupResult,
  ImportResult,
  RegistrationOption,
  RestoreResult,
  TokenPinStatus,
} from '../../../common/token-results';
import { desktop } from '../../../platform/desktop';
import { t } from '../../locales';
import type { BaseToken } from '../base-token';
import type { ImportRequest, RestoreRequest } from '../requests';
import { backupToken } from './backup-token';
import * as registration from './hvl-registration';
import * as status from './hvl-status';
import { listInstalledVersions } from './installed-versions';
import type { PINQuality } from './pin-quality';
import * as rules from './pin-rules';
import { readPinStatus, TOKEN_BLOCK_GRACE_PERIOD_DAYS } from './pin-status';
import { postActions } from './post-actions';
import { deleteToken, restoreToken } from './restore-token';
import { TokenKind } from './token-kind';

/** The software key store. */
export class HVLToken extends TokenKind {
  static readonly LABEL: string = 'Halvern Vaultline';
  /** The box that says why the token is locked, while it is open. */
  private static box: Promise<unknown> | undefined;

  /** Throws when the token is locked until its PINs are changed. A login with a given PIN still works then. */
  override async loginByPinPad(method: string): Promise<Result> {
    const { isTokenPinBlock } = await this.getTokenPinStatus();
    if (!isTokenPinBlock) return super.loginByPinPad(method);
    const message = t('dialog.error.token-blocked-msg', { noOfDays: TOKEN_BLOCK_GRACE_PERIOD_DAYS });
    // Nobody waits for it: the user may be away, and other work with him.
    HVLToken.box ??= desktop()
      .showMessageBox({ type: 'error', title: t('dialog.error.token-blocked-title'), message })
      .finally(() => {
        HVLToken.box = undefined;
      });
    throw new Error(t('error.token-logon-failed'));
  }

  /** A PIN that the key store refuses comes back with the rules for it. */
  override async changePIN(pin: string, newpin: string, userType: UserType): Promise<Result> {
    const result = await super.changePIN(pin, newpin, userType);
    const isRefused = [t('error.ckr.pin-invalid'), t('error.ckr.pin-len-range')].includes(result.error);
    if (!isRefused) return result;
    return { ...result, error: `${result.error} ${rules.describeRules(await this.getPINQuality())}` };
  }

  override async importCert(request: ImportRequest): Promise<ImportResult> {
    const result = await super.importCert(request);
    if (result.success) await this.postActions();
    return result;
  }

  override async deleteCert(certId: string): Promise<Result> {
    const result = await super.deleteCert(certId);
    if (result.success) await this.postActions();
    return result;
  }

  /** `pswd` will open the backup file. */
  override async backupToken(sopin: string, pin: string, pswd: string): Promise<BackupResult> {
    return backupToken(this, { sopin, pin, pswd });
  }

  /** Afterwards another object stands for the token, under the id of the result. */
  override async restoreToken(request: RestoreRequest): Promise<RestoreResult> {
    return restoreToken(this, request);
  }

  async deleteToken(cwd: string, appname: string, token: BaseToken): Promise<Result> {
    return deleteToken(cwd, appname, token);
  }

  override async getTokenPinStatus(): Promise<TokenPinStatus> {
    return readPinStatus(this);
  }

  override async postActions(): Promise<Result> {
    return postActions();
  }

  /** Registers with Windows. */
  override async registerProvider(option: RegistrationOption): Promise<Result> {
    return registration.registerProvider(option);
  }

  /** Registers with macOS. */
  override async registerToken(option: RegistrationOption): Promise<Result> {
    return registration.registerToken(option);
  }

  override async getRegistrationStatus(): Promise<TokenRegStatus> {
    return status.getRegistrationStatus();
  }

  /** The version of each provider that is installed on this computer. */
  async getInstalledProvVersions(): Promise<string[]> {
    return listInstalledVersions(status.PROVIDER_NAME);
  }

  async getInstalledProvTokenVer(): Promise<string> {
    return status.getInstalledProvTokenVer();
  }

  isHVLFileExists(): boolean {
    return status.isHVLFileExists();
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

/** A further token of the software key store, under a label of its own. */
export class DynamicToken extends HVLToken {}
