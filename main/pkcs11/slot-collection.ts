import { Collection } from '../../platform/cryptoki/collection';
import { tryTwice } from '../../platform/cryptoki/try-twice';
import type { Cryptoki, Handle } from '../../platform/cryptoki/types';
import type { Module } from './module';
import { Slot } from './slot';

/** The slots of one listing. Each access builds the slot, and with it its token object, anew. */
export class SlotCollection extends Collection<Slot> {
  constructor(
    handles: Handle[],
    readonly module: Module,
    lib: Cryptoki,
  ) {
    super(handles, lib, Slot);
  }

  override items(index: number): Slot {
    const handle = this.innerItems[index];
    if (!handle) throw new RangeError(`There is no slot at index ${index}`);
    return tryTwice(() => new Slot(index, handle, this.module, this.lib));
  }

  /** The position of a slot; builds none. */
  override indexOf(slot: Slot): number {
    return this.innerItems.findIndex((handle) => handle.equals(slot.handle));
  }
}
