/*
 * Turns a key store record into the module object that drives its library. The id picks the class,
 * and for the stores of an operating system the platform has a say too. A Windows store elsewhere
 * gives undefined, while MACOS off a Mac throws. Reading the tokens is left to the module's
 * load().
 */
import { KeyStoreIds } from '../../../common/enums';
import { loadCryptoki } from '../../../platform/cryptoki/load';
import type { KeyStore } from '../../core/key-store';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import type { Module } from '../../pkcs11/module';
import { HVQREModule } from './hvqre-module';
import { HVSWModule } from './hvsw-module';
import { eTokenModule, HVANVModule, HWModule } from './hw-module';
import { OSSWModule } from './ossw-module';
import { YubiKeyModule } from './yubikey-module';

const log = Logger.getLogger('ModuleFactory');

const isWindowsStore = (id: string) => id === KeyStoreIds.WINOS || id === KeyStoreIds.TPM;

export class ModuleFactory {
  /**
   * Loads the key store's library and wraps it in the kind of module that the key store needs. The Windows
   * stores have none on other platforms.
   * @param modules those in use: the two Windows stores share one library
   */
  static async create(keyStore: KeyStore, modules: readonly Module[] = []): Promise<HWModule | undefined> {
    const { id, library } = keyStore;
    log.debug(`create():ENTER:${id}`);
    if (isWindowsStore(id)) {
      if (!Misc.isWin()) {
        log.warn(`create():${id} exists on Windows only`);
        return undefined;
      }
      // Either store matches, so TPM finds the module of WINOS and the reverse. Only the lib
      // object is shared: the module is new, because it keeps its own key store and picks its slot
      // by that store's id.
      const shared = modules.find((module) => isWindowsStore(module.keyStore.id));
      log.info(`create():${id}:${modules.length} modules, ${shared ? 'reusing' : 'loading'} the library`);
      return new OSSWModule(shared?.lib ?? loadCryptoki(library), keyStore);
    }
    const Kind = chooseClass(id);
    if (!Kind) throw new Error(`create():Unable to create module for KeyStoreId ${id}`);
    const module = new Kind(loadCryptoki(library), keyStore);
    log.debug('create():LEAVE');
    return module;
  }
}

/**
 * Gives undefined, which create() turns into an error, for MACOS on another platform. An id
 * without a case gets the plain HWModule. WINOS and TPM don't come this far.
 */
function chooseClass(keyStoreId: string): typeof HWModule | undefined {
  switch (keyStoreId) {
    case KeyStoreIds.HVSWKS:
      return HVSWModule;
    case KeyStoreIds.MACOS:
      return Misc.isMac() ? OSSWModule : undefined;
    case KeyStoreIds.ETOKEN:
      return eTokenModule;
    case KeyStoreIds.YUBIKEY:
      return YubiKeyModule;
    case KeyStoreIds.ANV:
      return HVANVModule;
    case KeyStoreIds.PWK:
      return HVQREModule;
    default:
      return HWModule;
  }
}
