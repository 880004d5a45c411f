import * as core from 'webcrypto-core';
import type { Crypto } from './crypto';

/** The WebCrypto operations of a token. */
export class SubtleCrypto extends core.SubtleCrypto {
  constructor(readonly container: Crypto) {
    super();
  }
}
