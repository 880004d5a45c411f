import { KeyStoreIds, UserType } from '../../../common/enums';
import type { KeyStore } from '../../core/key-store';
import { Misc } from '../../core/misc';
import type { Slot } from '../../pkcs11/slot';
import type { SlotCollection } from '../../pkcs11/slot-collection';
import type { BaseToken } from '../base-token';
import { HWModule } from './hw-module';

/** On Windows both stores come from one library, each in a slot of its own. */
const WINDOWS_SLOTS: Record<string, string> = {
  [KeyStoreIds.WINOS]: 'Windows CryptoAPI',
  [KeyStoreIds.TPM]: 'Trusted Platform Module',
};

/** The stores of the operating system. They ask for no PIN of ours: the user counts as logged in. */
export class OSSWModule extends HWModule {
  /** A token that can't be made ready is left out. */
  protected override async loadTokens(keyStore: KeyStore, tokens: BaseToken[]): Promise<void> {
    const slots = this.listSlots(keyStore);
    for (let index = 0; index < slots.length; index++) {
      try {
        const slot = slots.items(index);
        if (!this.isServed(slot)) continue;
        const token = await this.makeReady(keyStore, slot, Misc.isWin() ? 0 : index);
        token.loginUser = UserType.USER;
        tokens.push(token);
        this.log.debug(`load():${JSON.stringify(token)}`);
      } catch (error) {
        this.log.error(`load():${keyStore.id}[${index}]:Caught Exception = ${error}`);
      }
    }
  }

  protected override listSlots(keyStore: KeyStore): SlotCollection {
    const slots = super.listSlots(keyStore);
    if (Misc.isWin()) Object.assign(keyStore, { slotCount: 1, availableSlots: 1 });
    return slots;
  }

  override isServed({ slotDescription }: Slot): boolean {
    const isServed = !Misc.isWin() || slotDescription === WINDOWS_SLOTS[this.keyStore.id];
    if (!isServed) this.log.info(`load():${this.keyStore.id}:skipping slot ${slotDescription}`);
    return isServed;
  }

  protected override async readPinQuality(): Promise<null> {
    return null;
  }
}
