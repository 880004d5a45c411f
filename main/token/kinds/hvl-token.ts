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
}
