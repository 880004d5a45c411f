import { TokenKind } from './token-kind';

export class eToken5100 extends TokenKind {}

export class eToken5110 extends TokenKind {}

export class eToken5300 extends TokenKind {}

/** Every token that no other kind is made for. */
export class GenericHWToken extends TokenKind {}
