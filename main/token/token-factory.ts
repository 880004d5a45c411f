/*
 * Turns a slot into the token object that fits its key store. The key store's id picks the class,
 * and for some stores the token's label or the slot's description decides further. The object is
 * then filled step by step, with slot and token details before the hash, and the mechanisms last.
 * An error at any step ends the filling but isn't thrown on, so callers must expect undefined or
 * an object that is only partly filled.
 */
import { KeyStoreIds } from '../../common/enums';
import { tryTwice } from '../../platform/cryptoki/try-twice';
import type { Cryptoki, Handle } from '../../platform/cryptoki/types';
import { Logger } from '../core/logger';
import type { Mechanism } from '../pkcs11/mechanism';
import type { Module } from '../pkcs11/module';
import type { Slot } from '../pkcs11/slot';
import { SlotInfo } from '../pkcs11/slot-info';
import { TokenInfo } from '../pkcs11/token-info';
import type { BaseToken } from './base-token';
import { DeviceToken } from './kinds/device-token';
import { eToken5100, eToken5110, eToken5300, GenericHWToken } from './kinds/hardware-tokens';
import { HVANVToken } from './kinds/hvanv-token';
import { DynamicToken, HVLToken } from './kinds/hvl-token';
import { HVQREToken } from './kinds/hvqre-token';
import { MacOSToken, WinOSToken, WinTPMToken } from './kinds/system-tokens';
import type { TokenKind } from './kinds/token-kind';
import { YubiKey } from './kinds/yubikey';

const log = Logger.getLogger('TokenFactory');

type TokenClass = new (...args: ConstructorParameters<typeof TokenKind>) => TokenKind;

/** Makes the token object of a slot. */
export class TokenFactory {
  /** Logs every failure. Nothing comes back when it came before there was an object. */
  static create(module: Module, slot: Slot, handle: Handle, lib: Cryptoki): BaseToken | undefined {
    // Declared outside the try so that a failure after the constructor still returns the object.
    // If the mechanisms can't be read, for example, it already has its label and its hash.
    let token: BaseToken | undefined;
    try {
      const { index, slotDescription } = slot;
      // PKCS#11 pads labels with blanks to a fixed length. Untrimmed, a label would equal none of
      // the names in chooseClass(), and a blank one wouldn't count as empty.
      const label = module.lib.C_GetTokenInfo(handle).label.trimEnd();
      log.debug(`create():Slot[${index}]:Token Label = ${label}`);
      const Kind = chooseClass(module.keyStore.id, label, slotDescription);
      token = new Kind(module, slot, handle, lib);
      log.debug(`create():Slot[${index}]:Created Token = ${Kind.name}`);
      token.label = label;
      token.slotInfo = new SlotInfo(slot);
      // Has to be set before calcHash(), as the serial number goes into the hash.
      token.tokenInfo = tryTwice(() => new TokenInfo(handle, lib));
      // Comes before the mechanisms: nothing is replaced on a token that isn't known by it.
      token.hash = token.calcHash();
      token.mechanism = readMechanisms(slot);
    } catch (error) {
      log.error(`create():Caught Exception = ${error}`);
    }
    return token;
  }
}

/** By their numbers. Some libraries list what they can't describe. */
function readMechanisms(slot: Slot): Mechanism[] {
  const all = tryTwice(() => slot.getMechanisms());
  // Each index is tried by itself, so one mechanism without a description costs only its own
  // entry: five listed and one unknown leave four.
  const known = Array.from({ length: all.length }, (_, index) => all.tryGetItem(index));
  return known.filter((mechanism) => mechanism !== undefined).sort((a, b) => a.type - b.type);
}

function chooseClass(keyStoreId: string, label: string, slotDescription: string): TokenClass {
  switch (keyStoreId) {
    case KeyStoreIds.HVSWKS:
      // The match is exact, including case.
      if (label === DeviceToken.LABEL) return DeviceToken;
      // A free slot has no label yet.
      return label === HVLToken.LABEL || label === '' ? HVLToken : DynamicToken;
    case KeyStoreIds.WINOS:
      return WinOSToken;
    case KeyStoreIds.TPM:
      return WinTPMToken;
    case KeyStoreIds.MACOS:
      return MacOSToken;
    case KeyStoreIds.ETOKEN:
      // The order decides when a description names several models: "eToken 5300 or 5110" gives
      // eToken5110, because 5300 is looked for last.
      if (slotDescription.includes('5100')) return eToken5100;
      if (slotDescription.includes('5110')) return eToken5110;
      return slotDescription.includes('5300') ? eToken5300 : GenericHWToken;
    case KeyStoreIds.YUBIKEY:
      return YubiKey;
    case KeyStoreIds.ANV:
      return HVANVToken;
    case KeyStoreIds.PWK:
      return HVQREToken;
    // An id that isn't listed is no error.
    default:
      return GenericHWToken;
  }
}
