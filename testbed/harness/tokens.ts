import { mkdtempSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { KeyStoreSetting } from '../../common/configuration';
import { UserType } from '../../common/enums';
import { createCryptoki } from '../../companions/hvswkeystore';
import { PIN, SO_PIN } from '../../companions/hvswkeystore/fixture';
import type { Settings } from '../../companions/hvswkeystore/settings';
import { KeyStore } from '../../main/core/key-store';
import { Module } from '../../main/pkcs11/module';
import { connectTokenFactory } from '../../main/pkcs11/slot-token';
import type { BaseToken } from '../../main/token/base-token';
import { TokenFactory } from '../../main/token/token-factory';
import { connectTokenHooks, tokenHooks } from '../../main/token/token-hooks';
import { tokenOfSlot } from '../../main/token/token-of-slot';
import { CKF } from '../../platform/cryptoki/constants';
import { Session } from '../../platform/cryptoki/session';
import type { Cryptoki, Handle } from '../../platform/cryptoki/types';

export { softHsm } from './soft-hsm';
export { PIN, SO_PIN };

connectTokenFactory(TokenFactory.create);
/** Nobody stands on the tokens. A test puts its own functions in place of those that it watches. */
connectTokenHooks({
  pinPad: {
    loginPinPad: () => Promise.reject(new Error('There is no PIN window')),
    setInfoMsg() {},
    clearInfoMsg() {},
  },
  reloadKeyStoreOf: async () => [],
  reloadCertificates: async () => {},
  dropCertificates() {},
  refreshCertificateService: async () => {},
  renewPending: async () => {},
  getIssuedCerts: async () => [],
  getProfiles: async () => [],
  cleanUpOnDelete: async () => {},
  offerLost: async () => {},
  sendToWindows: async () => {},
  isDashboardOpen: () => false,
  getPackagedVersion: async () => '',
});

/** The software key store, in a folder of its own unless `settings` name one. */
export function softwareLibrary(settings: Partial<Settings> = {}): Cryptoki {
  const { folder = mkdtempSync(join(homedir(), 'tokens-')) } = settings;
  return createCryptoki('hvswkeystore.dylib', () => ({ folder, ...settings }));
}

export function openModule(lib: Cryptoki, entry: Partial<KeyStoreSetting> = {}): Module {
  const module = new Module(lib, KeyStore.create({ ...KEY_STORE, ...entry }));
  module.initialize();
  return module;
}

const KEY_STORE: KeyStoreSetting = {
  id: 'TEST',
  enable: true,
  icon: 'HardHSM',
  type: 'HWToken',
  removable: false,
  friendlyName: 'Test tokens',
  name: 'Tokens for tests',
  path: 'test',
  readWrite: true,
  driver: {},
  loginSessionValidity: 300,
};

/** The position of the slot in which the next token can be made. */
export function freeSlot({ lib }: Module): number {
  const isFree = (slot: Handle) => (lib.C_GetTokenInfo(slot).flags & CKF.TOKEN_INITIALIZED) === 0;
  return lib.C_GetSlotList(true).findIndex(isFree);
}

/** Makes a token with both PINs and gives the position of its slot. */
export function initializeToken(module: Module, label = 'Test token'): number {
  const { lib } = module;
  const slot = lib.C_GetSlotList(true)[freeSlot(module)]!;
  lib.C_InitToken(slot, SO_PIN, label);
  const flags = CKF.SERIAL_SESSION | CKF.RW_SESSION;
  const session = new Session(lib.C_OpenSession(slot, flags), undefined, lib);
  session.login(SO_PIN, UserType.SO);
  session.initPin(PIN);
  session.close();
  // A new free slot can stand anywhere in the list.
  return lib.C_GetSlotList(true).findIndex((each) => each.equals(slot));
}

/** The token object with its container, ready for use. That of a free slot has no session yet. */
export async function loadToken(module: Module, index: number): Promise<BaseToken> {
  const slot = module.getSlots(index);
  const token = tokenOfSlot(slot);
  const crypto = await token.load(module.keyStore, index);
  crypto.setModule(module);
  crypto.setSlot(slot);
  const isInitialized = (token.tokenInfo.flags & CKF.TOKEN_INITIALIZED) !== 0;
  if (isInitialized) {
    crypto.open(module.keyStore.readWrite);
    crypto.initialized = true;
  }
  crypto.setToken(token);
  const status = isInitialized ? 'ACTIVE' : 'UNINITIALIZED';
  return Object.assign(token, { status, available: true, crypto, module });
}

/** A token of its own, nobody logged in. */
export async function makeToken(
  lib = softwareLibrary(),
  entry: Partial<KeyStoreSetting> = {},
): Promise<BaseToken> {
  const module = openModule(lib, entry);
  return loadToken(module, initializeToken(module));
}

/** Stands for the user at the PIN window, who types these PINs one after the other and then gives up. */
export function typePins(...pins: string[]): { userTypes: UserType[] } {
  const asked: { userTypes: UserType[] } = { userTypes: [] };
  tokenHooks.pinPad = {
    async loginPinPad(session, userType) {
      asked.userTypes.push(userType);
      const token = tokenOfSlot(session.slot);
      for (const pin of pins) {
        try {
          if ((await token.login(userType, pin)).success) return false;
        } catch {
          // The window stays open for the next try.
        }
      }
      return true;
    },
    setInfoMsg() {},
    clearInfoMsg() {},
  };
  return asked;
}
