import { CKF } from '../../../platform/cryptoki/constants';
import type { CkTokenInfo } from '../../../platform/cryptoki/types';
import type { KeyStore } from '../../core/key-store';
import type { Slot } from '../../pkcs11/slot';
import type { BaseToken } from '../base-token';
import { deriveSoPin, deriveUserPin } from '../kinds/device-pins';
import { DeviceToken } from '../kinds/device-token';
import { DynamicToken, HVLToken } from '../kinds/hvl-token';
import { tokenOfSlot } from '../token-of-slot';
import { completeDeviceToken } from './complete-device-token';
import { HWModule, isFreeSlot } from './hw-module';

/**
 * The software key store. Its library always has a free slot. This module makes the device token there, and
 * offers the next free slot to the user as long as the user has no token.
 */
export class HVSWModule extends HWModule {
  /** True when this call made the token. Completes one whose making was cut off. Never throws. */
  async createDeviceToken(keyStore: KeyStore): Promise<boolean> {
    let isMade = false;
    try {
      const tokens = this.readTokens();
      const existing = tokens.findIndex(({ label }) => label.trimEnd() === DeviceToken.LABEL);
      const index = existing >= 0 ? existing : tokens.findLastIndex(isFree);
      if (index < 0) return false;
      const slot = this.getSlots(index);
      if (existing < 0) {
        const { serialNumber } = tokens[index]!;
        const pins = [deriveSoPin(serialNumber), deriveUserPin(serialNumber)] as const;
        isMade = await this.initializeToken(DeviceToken, keyStore, slot, ...pins, DeviceToken.LABEL);
        if (!isMade) return false;
      }
      completeDeviceToken(slot);
    } catch (error) {
      this.log.error(`createDeviceToken():Caught Exception = ${error}`);
    }
    return isMade;
  }

  /** Makes a further token. Without a free slot nothing happens. */
  async createDynamicToken(keyStore: KeyStore, sopin: string, pin: string, label: string): Promise<void> {
    const free = this.readTokens().findLastIndex(isFree);
    if (free >= 0) {
      await this.initializeToken(DynamicToken, keyStore, this.getSlots(free), sopin, pin, label);
    }
  }

  /** A token that can't be made ready is left out. */
  protected override async loadTokens(keyStore: KeyStore, tokens: BaseToken[]): Promise<void> {
    const isMade = await this.createDeviceToken(keyStore);
    this.log.info(`load():device token made now: ${isMade}`);
    const slots = this.listSlots(keyStore);
    let hasMainToken = false;
    let free: number | undefined;
    for (let index = 0; index < slots.length; index++) {
      const slot = slots.items(index);
      if (slot.getToken().label === HVLToken.LABEL) hasMainToken = true;
      try {
        tokens.push(await this.makeReady(keyStore, slot, index));
      } catch (error) {
        if (isFreeSlot(error)) {
          this.log.info(`load():${keyStore.id}[${index}]:The slot is free`);
          free = index;
        } else {
          this.log.error(`load():${keyStore.id}[${index}]:Caught Exception = ${error}`);
        }
      }
    }
    if (!hasMainToken && free !== undefined) {
      tokens.push(await this.offerToken(keyStore, slots.items(free), free));
    }
  }

  protected override async readPinQuality(token: BaseToken) {
    return (token as HVLToken).getPINQuality();
  }

  /** The free slot as the user's token, which waits for its initialisation. It has no session yet. */
  private async offerToken(keyStore: KeyStore, slot: Slot, slotNumber: number): Promise<BaseToken> {
    const token = tokenOfSlot(slot);
    const crypto = await token.load(keyStore, slotNumber);
    crypto.setModule(this);
    crypto.setSlot(slot);
    token.label = HVLToken.LABEL;
    token.tokenInfo.label = HVLToken.LABEL;
    Object.assign(token, { status: 'UNINITIALIZED', available: true, enable: true, crypto, module: this });
    crypto.setToken(token);
    this.log.info(`load():${token.id} waits for its initialisation, container ${crypto.uuid}`);
    return token;
  }

  /** The object made here serves for this alone. */
  private async initializeToken(
    Kind: typeof DeviceToken | typeof DynamicToken,
    keyStore: KeyStore,
    slot: Slot,
    sopin: string,
    pin: string,
    label: string,
  ): Promise<boolean> {
    const token = new Kind(this, slot, slot.handle, this.lib);
    const crypto = await token.load(keyStore, slot.index);
    crypto.setModule(this);
    crypto.setSlot(slot);
    Object.assign(token, { status: 'ACTIVE', available: true, crypto, hash: token.calcHash() });
    crypto.setToken(token);
    try {
      return (await token.initToken(sopin, pin, label)).success;
    } finally {
      token.release();
    }
  }

  private readTokens(): CkTokenInfo[] {
    const tokens = this.lib.C_GetSlotList(true).map((slot) => this.lib.C_GetTokenInfo(slot));
    this.log.info(`readTokens():labels = ${JSON.stringify(tokens.map(({ label }) => label.trimEnd()))}`);
    return tokens;
  }
}

/** A token may have been initialised without a label. */
function isFree({ label, flags }: CkTokenInfo): boolean {
  return label.trimEnd() === '' && (flags & CKF.TOKEN_INITIALIZED) === 0;
}
