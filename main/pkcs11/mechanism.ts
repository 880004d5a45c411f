/*
 * Describes the mechanisms of a slot as the library reports them. The collection is given bare
 * mechanism numbers, and its items method builds a new Mechanism from one of them, whose
 * constructor asks the library at once for key sizes and flags. A refusal by the library therefore
 * surfaces while an item is being built, and tryGetItem turns it into an absent value. The toJSON
 * methods reduce the result to plain records.
 */
import type { TokenMechanism } from '../../common/token';
import { Collection } from '../../platform/cryptoki/collection';
import { MechanismEnum } from '../../platform/cryptoki/constants';
import { toHandle } from '../../platform/cryptoki/handle';
import { HandleObject } from '../../platform/cryptoki/handle-object';
import { type MechanismType, toMechanismRecord } from '../../platform/cryptoki/mechanism-record';
import { tryTwice } from '../../platform/cryptoki/try-twice';
import type { Cryptoki, Handle, MechanismRecord } from '../../platform/cryptoki/types';

/** One mechanism of one slot. `flags` holds bits of `MechanismFlag`. */
export class Mechanism extends HandleObject {
  minKeySize = 0;
  maxKeySize = 0;
  flags = 0;

  constructor(
    readonly type: number,
    handle: Handle,
    readonly slotHandle: Handle,
    lib: Cryptoki,
  ) {
    super(handle, lib);
    // Has to follow super: the field initialisers run right after it, and their zeros would
    // overwrite an answer fetched earlier.
    this.getInfo();
  }

  /** The mechanism as the init calls take it. */
  static create(algorithm: MechanismType): MechanismRecord {
    return toMechanismRecord(algorithm);
  }

  get name(): string {
    return MechanismEnum[this.type] ?? 'unknown';
  }

  getInfo(): void {
    const { minKeySize, maxKeySize, flags } = this.lib.C_GetMechanismInfo(this.slotHandle, this.type);
    this.minKeySize = minKeySize;
    this.maxKeySize = maxKeySize;
    this.flags = flags;
  }

  toJSON(): TokenMechanism {
    const { type, minKeySize, maxKeySize, flags } = this;
    // A number without a name stays recognisable here, 2147483649 as 0x80000001, whereas the name
    // getter gives 'unknown'.
    const name = MechanismEnum[type] ?? `0x${type.toString(16)}`;
    return { name, type, minKeySize, maxKeySize, flags };
  }
}

const byType = (a: Mechanism, b: Mechanism) => a.type - b.type;

/** A slot's mechanisms in the order of the library; `toArray` and `toJSON` sort them by number. */
export class MechanismCollection extends Collection<Mechanism, number> {
  constructor(
    types: number[],
    readonly slotHandle: Handle,
    lib: Cryptoki,
  ) {
    super(types, lib, Mechanism);
  }

  static toJSON(mechanisms: Mechanism[]): TokenMechanism[] {
    // toSorted leaves the caller's array in its own order.
    return mechanisms.toSorted(byType).map((mechanism) => mechanism.toJSON());
  }

  override items(index: number): Mechanism {
    const type = this.innerItems[index]!;
    return new Mechanism(type, toHandle(type), this.slotHandle, this.lib);
  }

  /** Absent when the library can't describe the mechanism. */
  tryGetItem(index: number): Mechanism | undefined {
    try {
      return tryTwice(() => this.items(index));
    } catch {
      return undefined;
    }
  }

  override toArray(): Mechanism[] {
    // The spread makes a new array, so sorting it doesn't disturb the collection. A position in
    // the result is therefore no index for items.
    return [...this].sort(byType);
  }
}
