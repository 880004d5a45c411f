import { TokenKind } from './token-kind';

/** A token of the document-signing agent. */
export class HVQREToken extends TokenKind {
  areDuplicatesAllowed(): boolean {
    return false;
  }

  canInstallCaCertsOnToken(): boolean {
    return false;
  }
}
