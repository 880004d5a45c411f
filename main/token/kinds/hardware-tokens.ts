import { TokenKind } from './token-kind';

abstract class HardwareToken extends TokenKind {
  areDuplicatesAllowed(): boolean {
    return true;
  }

  canInstallCaCertsOnToken(): boolean {
    return true;
  }
}

export class eToken5100 extends HardwareToken {}

export class eToken5110 extends HardwareToken {}

export class eToken5300 extends HardwareToken {}

/** Every token that no other kind is made for. */
export class GenericHWToken extends HardwareToken {}
