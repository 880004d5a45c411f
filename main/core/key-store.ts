import { join } from 'node:path';
import type { KeyStoreSetting } from '../../common/configuration';
import { KeyStoreIds } from '../../common/enums';
import type { KeyStoreRecord } from '../../common/key-store';
import { appPaths, type Platform, platform } from '../../platform/host';
import { developmentLibraryFolder } from './library-paths';
import { Logger } from './logger';

const DRIVER_KEY = { win: 'win', mac: 'osx', lin: 'lin' } as const;

/** The libraries that a source checkout brings along. */
const DEVELOPMENT_LIBRARIES: Record<string, Partial<Record<Platform, string>>> = {
  [KeyStoreIds.MACOS]: { mac: 'libpvpkcs11.dylib' },
  [KeyStoreIds.WINOS]: { win: 'pvpkcs11.dll' },
  [KeyStoreIds.TPM]: { win: 'pvpkcs11.dll' },
  [KeyStoreIds.HVSWKS]: { mac: 'hvswkeystore.dylib', win: 'hvswkeystore.dll' },
  [KeyStoreIds.ANV]: { mac: 'anvpkcs11.dylib', win: 'anvpkcs11.dll' },
  [KeyStoreIds.PWK]: { mac: 'qre-pkcs11/lib/qre-pkcs11.dylib', win: 'qre-pkcs11/lib/qre-pkcs11.dll' },
};

/** How the settings name a library of the installed program, on macOS and on Windows. */
const OWN_LIBRARY = /^(?:\.\.\/Resources\/|\.\\resources\\)(libs.*)$/;

export class KeyStore implements KeyStoreRecord {
  id = '';
  name = '';
  icon = '';
  type = '';
  enable = false;
  available = false;
  status: KeyStoreRecord['status'] = 'INACTIVE';
  friendlyName = '';
  path = '';
  library = '';
  slot = 0;
  slotCount = 0;
  availableSlots = 0;
  removable = false;
  readWrite = false;
  keyStoreId = '';
  keyStoreFriendlyName = '';
  keyStoreType = '';
  keyStorePath = '';
  pin = '';
  info = '';
  loginSessionValidity = 0;
  source: KeyStoreRecord['source'] = '';

  static create(entry: KeyStoreSetting): KeyStore {
    const keyStore = new KeyStore();
    keyStore.set(entry);
    return keyStore;
  }

  /** Throws for an entry without `driver`. */
  set(entry: KeyStoreSetting): void {
    const { id, name, icon, type, friendlyName, path, enable, removable, readWrite } = entry;
    Object.assign(this, { id, name, icon, type, friendlyName, path, enable, removable, readWrite });
    this.available = entry.available ?? false;
    this.slot = entry.slot ?? 0;
    this.pin = entry.pin ?? '';
    this.loginSessionValidity = entry.loginSessionValidity ?? 0;
    this.source = entry.source ?? '';
    this.status = 'INACTIVE';
    this.keyStoreId = id;
    this.keyStoreFriendlyName = friendlyName;
    this.keyStoreType = type;
    this.keyStorePath = path;
    this.library = libraryOf(entry);
    Logger.getLogger('KeyStore').debug(`set(): KeyStore: ${this.name} library: ${this.library}`);
  }

  getId(): string {
    return this.id;
  }

  setId(id: string): void {
    this.id = id;
  }

  getName(): string {
    return this.name;
  }

  setName(name: string): void {
    this.name = name;
  }

  getKeyStoreId(): string {
    return this.keyStoreId;
  }

  setKeyStoreId(id: string): void {
    this.keyStoreId = id;
  }
}

function libraryOf(entry: KeyStoreSetting): string {
  const configured = entry.driver[DRIVER_KEY[platform()]] ?? '';
  const development = appPaths.isPackaged ? undefined : DEVELOPMENT_LIBRARIES[entry.id]?.[platform()];
  if (development) return join(developmentLibraryFolder(), development);
  // Left to the system, it would mean a folder beside the one that the program was started in, whoever owns that.
  return configured.replace(OWN_LIBRARY, (_, path: string) => join(appPaths.resources, path));
}
