/*
 * Adapts the general token behaviour of the base class to this device and hands most of the work
 * to the modules in `yubikey/`. These get the token itself, or a callback such as the one around
 * `super.importCert`, so control often goes from here to a helper and back into this class. What
 * they share is the state of the token: `tokenInfo` for PIN lengths and serial number, `crypto`
 * for the session, `library` for finding tools.
 */
import { dirname } from 'node:path';
import { UserType, YubiKeySlot } from '../../../common/enums';
import type { Result } from '../../../common/result';
import type { ImportResult, ResetPinResult } from '../../../common/token-results';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import type { CmdResponse } from '../../core/shell-exec';
import { t } from '../../locales';
import type { Certificate } from '../../pki/certificate';
import { yubiKeyObjectId } from '../ops/yubikey-slots';
import { failed } from '../outcome';
import type { ImportRequest } from '../requests';
import { TokenKind } from './token-kind';
import { importToYubiKey } from './yubikey/import-cert';
import * as manager from './yubikey/manager-program';
import * as pins from './yubikey/pins';
import * as pivTool from './yubikey/piv-tool';
import * as storeCopy from './yubikey/store-copy';

const log = Logger.getLogger('YubiKey');

/**
 * A YubiKey with its PIV application. Other programs reset it and keep it known to Windows: they stand in `yubikey/`,
 * with everything that this kind does in its own way.
 */
export class YubiKey extends TokenKind {
  override canInstallCaCertsOnToken(): boolean {
    return false;
  }

  /**
   * Both `undefined` and an empty string fall back to the authentication slot. `importToYubiKey`
   * calls this with `options.slot` to name the certificate that it copies.
   */
  override generateObjectId(slot?: string): Buffer {
    if (!slot) log.warn('generateObjectId():No slot, taking the one for authentication');
    return yubiKeyObjectId(slot || YubiKeySlot.Authentication);
  }

  /**
   * `method` is only logged; the login that follows is that of the security officer, whatever the
   * value.
   */
  override async loginByPinPad(method: string): Promise<Result> {
    log.info(`loginByPinPad():method = ${method}`);
    return pins.loginByPinPad(this);
  }

  override async initToken(sopin: string, pin: string, label: string): Promise<Result> {
    return pins.initToken(this, sopin, pin, label);
  }

  /**
   * An empty PIN skips the length check and the CHUID step and goes straight to the base class.
   * For a user's PIN on Windows the order is length check, `provePin`, `setChuid`, login. A PIN of
   * wrong length throws here instead of giving a failed result.
   */
  override async login(userType: UserType, pin: string, load = true): Promise<Result> {
    if (pin) this.assertLength(pin);
    // Between a key's start and its use nobody else may talk to the device.
    const needsChuid = Misc.isWin() && pin && userType !== UserType.CONTEXT_SPECIFIC;
    // The tool gets only a PIN that is right: a wrong one would cost a second try. And it comes before the login, which
    // it could end.
    if (needsChuid && (await this.provePin(userType, pin))) {
      // A failed result is only logged, and the login goes on without it.
      const { success, error } = await this.setChuid(pin);
      if (!success) log.warn(`login():The CHUID stays as it is, error = ${error}`);
    }
    return super.login(userType, pin, load);
  }

  /**
   * `login` has checked the length by now; the check here covers calls that come directly.
   */
  override async provePin(userType: UserType, pin: string): Promise<boolean> {
    this.assertLength(pin);
    return super.provePin(userType, pin);
  }

  /** Always that of the user. */
  override async changePIN(pin: string, newpin: string, _userType?: UserType): Promise<Result> {
    if (!this.crypto) return failed('Session is not available');
    const result = await super.changePIN(pin, newpin, UserType.USER);
    // After a failed change a user login doesn't stay open, while a login of another type is left
    // alone. The caller gets the result of the change, not that of the logout.
    if (!result.success && this.loginUser === UserType.USER) await this.logout(UserType.USER);
    return result;
  }

  /** `managementKey` counts also after a failure: the device has it by then. */
  override async resetPIN(
    _mgmkey: string,
    userpin: string,
    _label: string,
    keyAlgo?: string,
  ): Promise<ResetPinResult> {
    // The caller's management key and label are not used: after the reset the device has its
    // default key, and the steps in `resetPIN` start from that.
    return pins.resetPIN(this, userpin, keyAlgo);
  }

  /**
   * `super` works only inside the class, so the base import travels as a closure. The helper
   * decides when it runs, and doesn't run it for a file with several user certificates.
   */
  override async importCert(request: ImportRequest): Promise<ImportResult> {
    return importToYubiKey(this, request, () => super.importCert(request));
  }

  override async getSyncedStatus(tokenCert: Certificate): Promise<boolean> {
    return storeCopy.getSyncedStatus(this, tokenCert);
  }

  override async syncCertToWindowStore(cert: Certificate, _objectId: string): Promise<Result> {
    return storeCopy.syncCertToWindowStore(cert);
  }

  async retrySync(cert: Certificate, objectId: string, notify = false): Promise<Result> {
    return storeCopy.retrySync(this, cert, objectId, notify);
  }

  notifySyncCertStore(certImported: Certificate, objectId: string, isSuccess: boolean): void {
    storeCopy.notifySyncCertStore(this.id, certImported, objectId, isSuccess);
  }

  /** Whether the device has the key of the file's only user certificate. */
  async hasKeyForCert(format: string, datab64: string, passwd?: string): Promise<boolean> {
    const { eeCerts } = await this.processCaAndEeCerts(format, datab64, passwd);
    const [certificate, ...others] = eeCerts;
    // With two user certificates `others` has one entry, and the answer is no, as for a file
    // without any.
    if (!certificate || others.length > 0) return false;
    return (await this.findKeyByCert('public', certificate)) !== undefined;
  }

  getYubikeyManagerPath(): string | undefined {
    return manager.getYubikeyManagerPath();
  }

  isYubikeyManagerInstalled(): boolean {
    return this.getYubikeyManagerPath() !== undefined;
  }

  /**
   * Ties the command to this device by its serial number, and lends `validatePin` so that the
   * module can check a PIN without knowing the token.
   */
  async runYkmanCmd(command: manager.YkmanCmd, cmdInput?: manager.YkmanInput): Promise<CmdResponse> {
    const { serialNumber } = this.tokenInfo;
    return manager.runYkmanCmd(serialNumber, command, cmdInput, (pin) => this.validatePin(pin));
  }

  async getYubikeyFirmwareVersion(): Promise<Result & { version: string }> {
    return manager.getFirmwareVersion((command) => this.runYkmanCmd(command));
  }

  async getManagementKeyAlgo(): Promise<manager.SupportedAlgorithm[]> {
    return manager.getManagementKeyAlgo((command) => this.runYkmanCmd(command));
  }

  /**
   * Both limits are allowed values: with a range of 6 to 8, `123456` passes and `12345` throws.
   * Unlike `assertLength` it throws a translated text, and it refuses an empty PIN whatever the
   * minimum is.
   */
  validatePin(pin: string): void {
    const { minPinLen, maxPinLen } = this.tokenInfo;
    if (!pin || !pins.isWithin(pin, minPinLen, maxPinLen)) throw new Error(t('error.invalid-userpin-length'));
  }

  /**
   * Turns the exception of `validatePin` into a failed result, so `login` can go on after a bad
   * length. Outside Windows the result is a failure with an empty error text, and no tool is
   * started.
   */
  async setChuid(pin: string): Promise<pivTool.ToolResult> {
    if (!Misc.isWin()) return { ...failed(''), stdout: '' };
    try {
      this.validatePin(pin);
    } catch (error) {
      return { ...failed(Misc.getErrMsg(error)), stdout: '' };
    }
    return pivTool.setChuid(this, pin);
  }

  get libraryFolder(): string {
    return dirname(this.library);
  }

  getYubicoPivToolPath(): string | undefined {
    return pivTool.getYubicoPivToolPath(this.library);
  }

  async isChuidSetOnToken(): Promise<boolean> {
    return pivTool.isChuidSetOnToken(this);
  }

  /** As the device would say it, without costing a try. */
  private assertLength(pin: string): void {
    const { minPinLen, maxPinLen } = this.tokenInfo;
    if (pins.isWithin(pin, minPinLen, maxPinLen)) return;
    // Name and message are those of a PIN refused through PKCS#11, so code that sorts errors by
    // them needs no extra case for a wrong length.
    throw Object.assign(new Error('CKR_PIN_INCORRECT'), { name: 'Pkcs11Error' });
  }
}
