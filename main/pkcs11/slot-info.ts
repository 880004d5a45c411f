/*
 * Keeps a copy of what a slot reports, so that it can be compared with a later one or brought up
 * to date without asking the library.
 */
import { Logger } from '../core/logger';
import { type Slot, SlotFlag } from './slot';
import { compareFields, VERSION_FIELDS } from './snapshot';

const log = Logger.getLogger('SlotInfo');

class Version {
  constructor(
    public major: number,
    public minor: number,
  ) {}
}

/** What a slot said of itself, kept apart from the library. */
export class SlotInfo {
  slotDescription = '';
  manufacturerID = '';
  /** Bits of `SlotFlag`. */
  flags: number = SlotFlag.UNKNOWN;
  hardwareVersion = new Version(0, 0);
  firmwareVersion = new Version(0, 0);

  constructor(slot?: Slot) {
    // Without a slot the defaults above remain: empty texts, versions 0.0 and the unknown flag.
    if (!slot) return;
    const { hardwareVersion, firmwareVersion } = slot;
    this.slotDescription = slot.slotDescription;
    this.manufacturerID = slot.manufacturerID;
    this.flags = slot.flags;
    // Built anew from the two numbers, so the copy doesn't hold on to the slot's own object.
    this.hardwareVersion = new Version(hardwareVersion.major, hardwareVersion.minor);
    this.firmwareVersion = new Version(firmwareVersion.major, firmwareVersion.minor);
  }

  compare(other: SlotInfo): boolean {
    return compareFields(this, other, [...VERSION_FIELDS, 'manufacturerID', 'slotDescription', 'flags'], log);
  }

  update(other?: SlotInfo): void {
    // Replaces the fields in place, so holders of this object see the new values; without `other`
    // nothing changes.
    if (other) Object.assign(this, other);
  }
}
