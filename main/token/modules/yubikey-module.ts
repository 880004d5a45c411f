import { Pkcs11Error } from '../../../platform/cryptoki/error';
import type { Slot } from '../../pkcs11/slot';
import { SlotCollection } from '../../pkcs11/slot-collection';
import type { BaseToken } from '../base-token';
import { HWModule } from './hw-module';

export class YubiKeyModule extends HWModule {
  /** The library refuses to list its slots while no reader is there. */
  override getSlots(index: number, tokenPresent?: boolean): Slot;
  override getSlots(tokenPresent?: boolean): SlotCollection;
  override getSlots(index?: number | boolean, tokenPresent = true): SlotCollection | Slot {
    const present = typeof index === 'boolean' ? index : tokenPresent;
    const slots = new SlotCollection(this.listHandles(present), this, this.lib);
    return typeof index === 'number' ? slots.items(index) : slots;
  }

  /** The library shows the readers of other makers too. */
  override isServed({ manufacturerID, slotDescription }: Slot): boolean {
    const isServed = manufacturerID.includes('Yubico');
    if (!isServed) this.log.warn(`load():Not a YubiKey: ${slotDescription}`);
    return isServed;
  }

  /** Sessions that were left open would keep the new one from logging in. */
  protected override beforeOpen(slot: Slot, { tokenInfo }: BaseToken): void {
    this.log.info(`load():rwSessionCount = ${tokenInfo.rwSessionCount}`);
    if (tokenInfo.rwSessionCount === 0) return;
    slot.closeAll();
    this.log.debug('load():Closed all sessions of the slot');
  }

  private listHandles(tokenPresent: boolean) {
    try {
      const handles = this.lib.C_GetSlotList(tokenPresent);
      this.log.silly(`getSlots():${JSON.stringify(handles.map((handle) => handle.toString('hex')))}`);
      return handles;
    } catch (error) {
      if (!(error instanceof Pkcs11Error)) throw error;
      this.log.silly(`getSlots():${error}`);
      return [];
    }
  }
}
