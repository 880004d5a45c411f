/*
 * Gives numbers to the token folders on the disk and describes them as slots. A listing reads the
 * settings again, then follows either their fixed slots or the folders it finds, with one free
 * place added for a new token. Slots are remembered by the path of their folder, so a folder keeps
 * its number and its `Token` from one listing to the next. Looking up a number finds only what a
 * listing has made before.
 */
import { randomBytes, randomUUID } from 'node:crypto';
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { CKF, CKR } from '../../platform/cryptoki/constants';
import type { CkSlotInfo, CkTokenInfo } from '../../platform/cryptoki/types';
import { readJson, writeWhole } from './files';
import { MAX_PIN_LENGTH, MIN_PIN_LENGTH } from './pin-rules';
import { Refusal } from './refusal';
import type { Settings, SlotSettings } from './settings';
import { Token } from './token';
import { type Role, TokenFolder } from './token-folder';

export interface Slot {
  id: number;
  token: Token;
}

const VERSION = { major: 1, minor: 0 };
/** All bits of a CK_ULONG. */
const UNAVAILABLE = Number(0xffffffffffffffffn);
const HAS_RANDOM = 0x1;

/** Bits that tell how near a PIN is to being locked. */
const PIN_FLAGS = {
  user: { countLow: 0x10000, finalTry: 0x20000, locked: 0x40000 },
  so: { countLow: 0x100000, finalTry: 0x200000, locked: 0x400000 },
};

/** The slots of a library. Their numbers hold as long as the library is loaded. */
export class Slots {
  private readonly slots = new Map<string, Slot>();
  /**
   * Only rises, so the number of a slot that was dropped isn't given to another. The first slot
   * gets 1.
   */
  private lastId = 0;
  /**
   * Replaced by each listing; the descriptions answer from the latest one.
   */
  settings: Settings;

  constructor(private readonly readSettings: () => Settings) {
    this.settings = readSettings();
  }

  /** Looks what tokens there are now. */
  list(tokenPresent: boolean): Slot[] {
    this.settings = this.readSettings();
    const { settings } = this;
    if (settings.slots) {
      // Every entry gets its slot before the unplugged ones are left out. So the index, and with
      // it the folder name, doesn't shift: when the first of two is unplugged, the second is still
      // `slot-1`.
      return settings.slots
        .map((each, index) => ({ each, slot: this.fixedSlot(each, index) }))
        .filter(({ each }) => !tokenPresent || each.present !== false)
        .map(({ slot }) => slot);
    }
    const folders = TokenFolder.list(settings.folder);
    const paths = new Set(folders.map((folder) => folder.path));
    // The free place offered earlier is offered again, or each listing would invent a new folder
    // and number. `isFree` passes over a folder whose header exists but is damaged.
    const free = [...this.slots].findLast(([path, { token }]) => !paths.has(path) && token.folder.isFree);
    for (const path of this.slots.keys()) {
      if (!paths.has(path) && path !== free?.[0]) this.slots.delete(path);
    }
    const taken = folders.map((folder) => this.slotAt(folder.path));
    // The free place comes last. Once a token is made in it, its path is among the folders and
    // keeps the number, and the next listing adds a new free place.
    return [...taken, free?.[1] ?? this.slotAt(join(settings.folder, randomUUID()))];
  }

  get(id: number): Slot {
    const slot = [...this.slots.values()].find((each) => each.id === id);
    if (!slot) throw new Refusal(CKR.SLOT_ID_INVALID);
    return slot;
  }

  /** The slot, when its token is plugged in. */
  getPresent(id: number): Slot {
    const slot = this.get(id);
    // Only an explicit false means unplugged; a slot without settings of its own counts as
    // present.
    if (this.settingsOf(slot)?.present === false) throw new Refusal(CKR.TOKEN_NOT_PRESENT);
    return slot;
  }

  describeSlot(slot: Slot): CkSlotInfo {
    const { settings } = this;
    const own = this.settingsOf(slot);
    return {
      slotDescription: own?.description ?? settings.description,
      manufacturerID: own?.manufacturer ?? settings.manufacturer,
      flags:
        (own?.present === false ? 0 : CKF.TOKEN_PRESENT) | (settings.removable ? CKF.REMOVABLE_DEVICE : 0),
      hardwareVersion: VERSION,
      firmwareVersion: VERSION,
    };
  }

  describeToken({ token }: Slot, sessions: { all: number; readWrite: number }): CkTokenInfo {
    const { manufacturer, model, loginRequired } = this.settings;
    const header = token.folder.readHeader();
    let flags = HAS_RANDOM | (loginRequired ? CKF.LOGIN_REQUIRED : 0);
    // Without a header there is no PIN to ask about, and the calls below would throw.
    if (header) {
      flags |=
        CKF.TOKEN_INITIALIZED | describeTries(token.folder, 'so') | describeTries(token.folder, 'user');
      if (token.folder.hasPin('user')) flags |= CKF.USER_PIN_INITIALIZED;
    }
    return {
      label: header?.label ?? '',
      manufacturerID: manufacturer,
      model,
      serialNumber: header?.serial ?? '',
      flags,
      maxSessionCount: 0,
      sessionCount: sessions.all,
      maxRwSessionCount: 0,
      rwSessionCount: sessions.readWrite,
      maxPinLen: MAX_PIN_LENGTH,
      minPinLen: MIN_PIN_LENGTH,
      totalPublicMemory: UNAVAILABLE,
      freePublicMemory: UNAVAILABLE,
      totalPrivateMemory: UNAVAILABLE,
      freePrivateMemory: UNAVAILABLE,
      hardwareVersion: VERSION,
      firmwareVersion: VERSION,
      utcTime: '',
    };
  }

  /**
   * Finds the entry by its path, as a slot doesn't hold its index. Gives nothing when the slots
   * come from the folders.
   */
  private settingsOf(slot: Slot): SlotSettings | undefined {
    const { folder, slots } = this.settings;
    return slots?.find((_, index) => slot.token.folder.path === fixedPath(folder, index));
  }

  /**
   * `ownPin` counts only when the slot is made; a known slot is returned unchanged.
   */
  private slotAt(path: string, ownPin?: string): Slot {
    const known = this.slots.get(path);
    if (known) return known;
    const slot = { id: ++this.lastId, token: new Token(new TokenFolder(path), ownPin) };
    this.slots.set(path, slot);
    return slot;
  }

  private fixedSlot({ description, token }: SlotSettings, index: number): Slot {
    const { settings } = this;
    const path = fixedPath(settings.folder, index);
    const folder = new TokenFolder(path);
    const ownPin = settings.loginRequired ? undefined : readOwnPin(settings.folder);
    const initial =
      token ?? (ownPin === undefined ? undefined : { label: description, soPin: ownPin, pin: ownPin });
    // Only a free folder is filled, so objects and changed PINs outlast the next listing.
    // `initial` also hands over the serial number, if it has one.
    if (initial && folder.isFree) folder.initialize(initial.soPin, initial.label, initial);
    return this.slotAt(path, ownPin);
  }
}

const fixedPath = (folder: string, index: number) => join(folder, `slot-${index}`);

/**
 * With 10 tries for the user, 1 failure gives 0x10000, 9 give 0x30000 and 10 give 0x50000. The
 * count can pass the limit, as `unlock` counts before it refuses, hence the comparison with zero
 * or less.
 */
function describeTries(folder: TokenFolder, role: Role): number {
  const failed = folder.countFailed(role);
  const { countLow, finalTry, locked } = PIN_FLAGS[role];
  const left = folder.readRules().maxtry - failed;
  if (left <= 0) return countLow | locked;
  return (failed > 0 ? countLow : 0) | (left === 1 ? finalTry : 0);
}

/** The PIN that a store without login gives itself. */
function readOwnPin(folder: string): string {
  // The PIN must be the same each time, because the keys of the tokens are sealed with it. A new
  // one has 48 hexadecimal digits.
  const path = join(folder, 'pin.json');
  const known = readJson<string>(path);
  if (known !== undefined) return known;
  const pin = randomBytes(24).toString('hex');
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  writeWhole(path, JSON.stringify(pin));
  return pin;
}
