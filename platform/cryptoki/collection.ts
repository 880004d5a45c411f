import type { HandleObject } from './handle-object';
import type { Cryptoki, Handle } from './types';

/** The kind of a collection's items. Subclasses whose items take other arguments override `items`. */
type ItemClass<Item> = new (...args: never[]) => Item;

/** What a library listed: identifiers, from which each access builds the item anew. */
export class Collection<Item extends HandleObject, Id = Handle> {
  constructor(
    protected readonly innerItems: readonly Id[],
    readonly lib: Cryptoki,
    protected readonly classType: ItemClass<Item>,
  ) {}

  get length(): number {
    return this.innerItems.length;
  }

  items(index: number): Item {
    const ItemType = this.classType as unknown as new (id: Id | undefined, lib: Cryptoki) => Item;
    return new ItemType(this.innerItems[index], this.lib);
  }

  indexOf(item: HandleObject, fromIndex = 0): number {
    if (item.lib.libPath !== this.lib.libPath) return -1;
    for (let index = fromIndex; index < this.length; index++) {
      if (this.items(index).handle.equals(item.handle)) return index;
    }
    return -1;
  }

  toArray(): (Id | Item)[] {
    return [...this.innerItems];
  }

  *[Symbol.iterator](): Iterator<Item> {
    for (let index = 0; index < this.length; index++) yield this.items(index);
  }
}
