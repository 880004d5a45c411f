import type { Cryptoki, Handle } from '../../../platform/cryptoki/types';
import { Logger } from '../../core/logger';
import type { Module } from '../../pkcs11/module';
import type { Slot } from '../../pkcs11/slot';
import { BaseToken } from '../base-token';

/** The token factory makes every kind of token with the same arguments. Most kinds take all certificates. */
export abstract class TokenKind extends BaseToken {
  constructor(module: Module, slot: Slot, handle: Handle, lib: Cryptoki) {
    super(handle, lib);
    const log = Logger.getLogger(this.constructor.name);
    if (log.isSillyEnabled()) {
      const shown = { lib: module.lib, slot: slot.index, handle: handle.toString('hex') };
      log.silly(`constructor():${JSON.stringify(shown)}`);
    }
  }

  areDuplicatesAllowed(): boolean {
    return true;
  }

  canInstallCaCertsOnToken(): boolean {
    return true;
  }
}
