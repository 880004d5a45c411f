/*
 * Reads a PKCS#11 slot through the native library and gives access to its token, mechanisms and
 * sessions. Building a slot copies what the library reports into fields, then has the token object
 * made by the connected factory, so that factory must be in place first. Later calls go to the
 * library with the slot's own handle, and an opened session keeps a reference back to the slot.
 */
import { CKF } from '../../platform/cryptoki/constants';
import { HandleObject } from '../../platform/cryptoki/handle-object';
import { runCall } from '../../platform/cryptoki/running-calls';
import type { CkVersion, Cryptoki, Handle } from '../../platform/cryptoki/types';
import { Logger } from '../core/logger';
import { MechanismCollection } from './mechanism';
import type { Module } from './module';
import { SlotSession } from './slot-session';
import { createToken, type SlotToken } from './slot-token';

const log = Logger.getLogger('Slot');

/**
 * The values are bits that combine: flags of 3 mean a removable device (2) with a token present
 * (1). Test them with `&`, not with equality.
 */
export enum SlotFlag {
  UNKNOWN = 0,
  TOKEN_PRESENT = 1,
  REMOVABLE_DEVICE = 2,
  HW_SLOT = 4,
}

/** One slot as it was when it was built, with the token object of its token. */
export class Slot extends HandleObject {
  slotDescription = '';
  manufacturerID = '';
  /** Bits of `SlotFlag`. */
  flags = 0;
  hardwareVersion: CkVersion = { major: 0, minor: 0 };
  firmwareVersion: CkVersion = { major: 0, minor: 0 };
  readonly token: SlotToken;

  constructor(
    readonly index: number,
    handle: Handle,
    readonly module: Module,
    lib: Cryptoki,
  ) {
    super(handle, lib);
    // The slot is read before the token is made, because the factory receives this slot and the
    // error below quotes its description. While the factory runs, `token` is still unset.
    this.getInfo();
    const token = createToken(module, this, handle, lib);
    if (!token) throw new Error(`No token object was made for slot ${index} (${this.slotDescription})`);
    token.enable = true;
    this.token = token;
  }

  getToken(): SlotToken {
    return this.token;
  }

  getMechanisms(): MechanismCollection {
    return new MechanismCollection(this.lib.C_GetMechanismList(this.handle), this.handle, this.lib);
  }

  /** Gives the label as the token holds it. */
  async initToken(soPin: string, label = ''): Promise<string> {
    // PKCS#11 pads a label with blanks to a fixed length, so only the end is trimmed and leading
    // blanks stay.
    const held = await runCall(this.lib, (lib) => lib.C_InitTokenAsync(this.handle, soPin, label));
    return held.trimEnd();
  }

  open(flags: number = CKF.SERIAL_SESSION): SlotSession {
    log.debug('open():ENTER');
    const handle = this.lib.C_OpenSession(this.handle, flags);
    log.debug(`open():hSession = ${handle.toString('hex')}`);
    const session = new SlotSession(handle, this, this.lib);
    log.debug('open():LEAVE');
    return session;
  }

  /**
   * The library ends these sessions by slot. `SlotSession` objects given out earlier aren't told,
   * and their handles no longer work.
   */
  closeAll(): void {
    this.lib.C_CloseAllSessions(this.handle);
  }

  getInfo(): void {
    log.debug('getInfo():ENTER');
    const info = this.lib.C_GetSlotInfo(this.handle);
    log.debug('getInfo():Success in C_GetSlotInfo()');
    log.debug(`getInfo():info = ${JSON.stringify(info)}`);
    this.slotDescription = info.slotDescription;
    this.manufacturerID = info.manufacturerID;
    this.flags = info.flags;
    this.hardwareVersion = info.hardwareVersion;
    this.firmwareVersion = info.firmwareVersion;
    log.debug('getInfo():LEAVE');
  }
}
