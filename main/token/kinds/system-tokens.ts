import { Logger } from '../../core/logger';
import type { Certificate } from '../../pki/certificate';
import { TokenKind } from './token-kind';

const log = Logger.getLogger('MacOSToken');

/** The certificate store of Windows. */
export class WinOSToken extends TokenKind {
  override areDuplicatesAllowed(): boolean {
    return false;
  }
}

export class WinTPMToken extends WinOSToken {}

/** The keychain. */
export class MacOSToken extends TokenKind {
  override async loadCertificates(): Promise<Map<string, Certificate>> {
    log.debug('loadCertificates():ENTER');
    const certificates = await super.loadCertificates();
    log.debug('loadCertificates():LEAVE');
    return certificates;
  }
}
