import { PKCS11CertAttributes, type TokenRegStatus, type UserType } from '../../../common/enums';
import type { Result } from '../../../common/result';
import type {
  CsrResult,
  ExportResult,
  ImportResult,
  RegistrationOption,
  ResetPinResult,
} from '../../../common/token-results';
import { Logger } from '../../core/logger';
import { t } from '../../locales';
import type { Certificate } from '../../pki/certificate';
import { failed } from '../outcome';
import * as registration from './hvqre-registration';
import { TokenKind } from './token-kind';

const log = Logger.getLogger('HVQREToken');

const NOT_SUPPORTED = failed('Not supported on QRE token');

/**
 * A token of the document-signing agent. It shows the user's credentials at the signing service, which keeps their
 * keys and PINs: what would change them is refused.
 */
export class HVQREToken extends TokenKind {
  override areDuplicatesAllowed(): boolean {
    return false;
  }

  override canInstallCaCertsOnToken(): boolean {
    return false;
  }

  override getCustomAttributeTypes(): number[] {
    const { CERT_STATUS, CERT_TYPE, CKA_APPLICATION, CKA_CERT_USER_NAME } = PKCS11CertAttributes;
    return [CERT_STATUS, CERT_TYPE, CKA_APPLICATION, CKA_CERT_USER_NAME];
  }

  /** The agent changes what its certificates say of themselves, so none is kept from the last listing. */
  override async loadCertificates(): Promise<Map<string, Certificate>> {
    this.certificates.clear();
    return super.loadCertificates();
  }

  /**
   * @param region tells the agent's library what to do with the credentials. It takes the place of a PIN, but is
   *   no secret.
   */
  override async login(userType: UserType, region: string, load = true): Promise<Result> {
    if (!region) {
      log.error('login():Region is required');
      return failed(t('error.qre.region-required'));
    }
    log.info(`login():region = ${region}`);
    // The library has done its work by then, but the job that ends such a login comes only every few seconds.
    const isOver = this.loginSessionExpiration > 0 && this.loginSessionExpiration <= Date.now();
    if (isOver) await this.logout(this.loginUser);
    return super.login(userType, region, load);
  }

  override async changePIN(): Promise<Result> {
    return { ...NOT_SUPPORTED };
  }

  override async resetPIN(): Promise<ResetPinResult> {
    return { ...NOT_SUPPORTED };
  }

  override async generate(): Promise<CsrResult> {
    return { ...NOT_SUPPORTED, csr: '' };
  }

  override async importCert(): Promise<ImportResult> {
    return { ...NOT_SUPPORTED, warning: '' };
  }

  override async exportCert(): Promise<ExportResult> {
    return { ...NOT_SUPPORTED, exported: '' };
  }

  override async deleteCert(): Promise<Result> {
    return { ...NOT_SUPPORTED };
  }

  override async registerProvider(option: RegistrationOption): Promise<Result> {
    return registration.registerProvider(option);
  }

  override async registerToken(option: RegistrationOption): Promise<Result> {
    return registration.registerToken(option);
  }

  override async getRegistrationStatus(): Promise<TokenRegStatus> {
    return registration.getRegistrationStatus();
  }
}
