import { UserType } from '../../../common/enums';
import type { PinQualityRecord } from '../../../common/token';
import { CKR } from '../../../platform/cryptoki/constants';
import { Pkcs11Error } from '../../../platform/cryptoki/error';
import { tryTwice } from '../../../platform/cryptoki/try-twice';
import type { KeyStore } from '../../core/key-store';
import { Logger, type ModuleLogger } from '../../core/logger';
import { Module } from '../../pkcs11/module';
import type { Slot } from '../../pkcs11/slot';
import type { SlotCollection } from '../../pkcs11/slot-collection';
import { KeyStorePolicy } from '../../pki/policies';
import type { BaseToken } from '../base-token';
import { PINQuality } from '../kinds/pin-quality';
import { tokenOfSlot } from '../token-of-slot';

/**
 * The module of every key store that no other kind is made for, and what all kinds share: it makes the key
 * store's tokens ready for use.
 */
export class HWModule extends Module {
  /** Never throws. A token that can't be made ready ends the pass, and those before it are given. */
  async load(keyStore: KeyStore): Promise<BaseToken[]> {
    const tokens: BaseToken[] = [];
    try {
      if (!this.isInitialized) {
        if (!(await this.prepareLibrary())) return tokens;
        tryTwice(() => this.initialize());
      }
      await this.loadTokens(keyStore, tokens);
    } catch (error) {
      this.log.error(`load():${keyStore.id}:Caught Exception = ${error}`);
    }
    return tokens;
  }

  /** What the library needs before it starts. False keeps it from starting. */
  protected async prepareLibrary(): Promise<boolean> {
    return true;
  }

  protected async loadTokens(keyStore: KeyStore, tokens: BaseToken[]): Promise<void> {
    const slots = this.listSlots(keyStore);
    for (let index = 0; index < slots.length; index++) {
      const slot = slots.items(index);
      if (this.isServed(slot)) tokens.push(await this.prepareToken(keyStore, slot, index));
    }
  }

  /** The slots with a token. Their number is what the search for removable tokens compares with. */
  protected listSlots(keyStore: KeyStore): SlotCollection {
    const slotCount = this.getSlots(false).length;
    const slots = this.getSlots(true);
    this.keyStore = keyStore;
    keyStore.slotCount = slotCount;
    keyStore.availableSlots = slots.length;
    this.log.info(`load():${keyStore.id}:availableSlots = ${slots.length}`);
    return slots;
  }

  /** Whether the tokens of this slot belong to the key store. */
  isServed(_slot: Slot): boolean {
    return true;
  }

  /** For key stores at which nobody looks again: one failed call would hide the token until the next start. */
  protected async makeReady(keyStore: KeyStore, slot: Slot, slotNumber: number): Promise<BaseToken> {
    try {
      return await this.prepareToken(keyStore, slot, slotNumber);
    } catch (error) {
      if (isFreeSlot(error)) throw error;
      this.log.warn(`load():Once more, error = ${error}`);
      return this.prepareToken(keyStore, slot, slotNumber);
    }
  }

  protected async prepareToken(keyStore: KeyStore, slot: Slot, slotNumber: number): Promise<BaseToken> {
    const token = tokenOfSlot(slot);
    const crypto = await token.load(keyStore, slotNumber);
    const { id, slotId, label, hash } = token;
    this.log.info(`load():${JSON.stringify({ id, slotId, label, hash, container: crypto.uuid })}`);
    crypto.setModule(this);
    crypto.setSlot(slot);
    token.crypto = crypto;
    try {
      this.beforeOpen(slot, token);
      crypto.open(keyStore.readWrite);
      crypto.initialized = true;
      Object.assign(token, { status: 'ACTIVE', available: true, module: this });
      token.tokenInfo.update();
      token.keyStorePolicy = new KeyStorePolicy();
      token.keyStorePolicy.passwordPolicy.minLength = token.tokenInfo.minPinLen;
      token.keyStorePolicy.passwordPolicy.maxLength = token.tokenInfo.maxPinLen;
      token.pinQuality = await this.readPinQuality(token);
      crypto.setToken(token);
      return token;
    } catch (error) {
      // Another object may stand for the same token and be logged in.
      token.release(true);
      throw error;
    }
  }

  protected beforeOpen(_slot: Slot, _token: BaseToken): void {}

  protected async readPinQuality({ tokenInfo }: BaseToken): Promise<PinQualityRecord | null | undefined> {
    const { minPinLen: minimumLength, maxPinLen: maximumLength } = tokenInfo;
    return Object.assign(new PINQuality(), { minimumLength, maximumLength });
  }

  /** By the kind's own name. A field would travel in the module's record. */
  protected get log(): ModuleLogger {
    return Logger.getLogger(this.constructor.name);
  }
}

/** There is no token yet to open a session with. */
export function isFreeSlot(error: unknown): boolean {
  return error instanceof Pkcs11Error && error.code === CKR.TOKEN_NOT_RECOGNIZED;
}

export class eTokenModule extends HWModule {}

/** The cloud key service: its library has logged the user in already. */
export class HVANVModule extends HWModule {
  protected override async prepareToken(keyStore: KeyStore, slot: Slot, slotNumber: number) {
    return Object.assign(await super.prepareToken(keyStore, slot, slotNumber), { loginUser: UserType.USER });
  }
}
