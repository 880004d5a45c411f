import { TokenKind } from './token-kind';

export class YubiKey extends TokenKind {
  areDuplicatesAllowed(): boolean {
    return true;
  }

  canInstallCaCertsOnToken(): boolean {
    return false;
  }
}
