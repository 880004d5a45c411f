import { CKR } from '../../platform/cryptoki/constants';
import { Pkcs11Error } from '../../platform/cryptoki/error';
import { loadCryptoki } from '../../platform/cryptoki/load';
import { tryTwice } from '../../platform/cryptoki/try-twice';
import type { CkVersion, Cryptoki } from '../../platform/cryptoki/types';
import type { KeyStore } from '../core/key-store';
import { Logger } from '../core/logger';
import './certificate-objects';
import type { Slot } from './slot';
import { SlotCollection } from './slot-collection';

const log = Logger.getLogger('Module');

/** A loaded PKCS#11 library that serves one key store. Two modules may share one library. */
export class Module {
  libFile = '';
  libName = '';
  isInitialized = false;
  cryptokiVersion: CkVersion = { major: 0, minor: 0 };
  manufacturerID = '';
  flags = 0;
  libraryDescription = '';
  libraryVersion: CkVersion = { major: 0, minor: 0 };

  constructor(
    readonly lib: Cryptoki,
    /** The token factory chooses the kind of the tokens by it. */
    public keyStore: KeyStore,
  ) {}

  static load(libFile: string, keyStore: KeyStore): Module {
    const module = new Module(loadCryptoki(libFile), keyStore);
    module.libFile = libFile;
    module.libName = keyStore.name;
    return module;
  }

  /** Also succeeds when someone else in this process has initialised the library. */
  initialize(): void {
    if (this.isInitialized) {
      log.warn('initialize():it has already been initialized');
      return;
    }
    try {
      this.lib.C_Initialize();
      this.getInfo();
      this.isInitialized = true;
    } catch (cause) {
      const error = cause instanceof Error ? cause : new Error(`Unknown error. ${cause}`);
      if (!(error instanceof Pkcs11Error && error.code === CKR.CRYPTOKI_ALREADY_INITIALIZED)) {
        log.warn(`initialize(): caught exception = ${error}`);
        throw error;
      }
      log.silly('initialize():Cryptoki library has already been initialized');
      this.isInitialized = true;
      this.getInfo();
    }
  }

  finalize(): void {
    if (!this.isInitialized) {
      log.silly('finalize():Module has not already initialized');
      return;
    }
    this.lib.C_Finalize();
    this.isInitialized = false;
  }

  getInfo(): void {
    const info = this.lib.C_GetInfo();
    log.silly(`getInfo():info = ${JSON.stringify(info)}`);
    if (!info?.cryptokiVersion) return;
    this.cryptokiVersion = info.cryptokiVersion;
    this.manufacturerID = info.manufacturerID;
    this.flags = info.flags;
    this.libraryDescription = info.libraryDescription;
    this.libraryVersion = info.libraryVersion;
  }

  /** The slots, or the one at `index` in their list. Each slot taken from the list is built anew. */
  getSlots(index: number, tokenPresent?: boolean): Slot;
  getSlots(tokenPresent?: boolean): SlotCollection;
  getSlots(index?: number | boolean, tokenPresent = true): SlotCollection | Slot {
    const present = typeof index === 'boolean' ? index : tokenPresent;
    const handles = tryTwice(() => this.lib.C_GetSlotList(present));
    const slots = new SlotCollection(handles, this, this.lib);
    return typeof index === 'number' ? slots.items(index) : slots;
  }

  /** Unloads the library: nothing that was built on it works afterwards. */
  close(): void {
    this.lib.close();
  }

  /** Travels inside token records and log lines, so without the PIN that a key store entry may carry. */
  toJSON() {
    return { ...this, keyStore: { ...this.keyStore, pin: '' } };
  }
}
