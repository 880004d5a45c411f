import { UserType } from '../../common/enums';
import type { PinPolicyRecord, PinQualityRecord, TokenRecord, TokenStatus } from '../../common/token';
import { HandleObject } from '../../platform/cryptoki/handle-object';
import type { Cryptoki, Handle } from '../../platform/cryptoki/types';
import type { KeyStore } from '../core/key-store';
import { Lock } from '../core/lock';
import { Misc } from '../core/misc';
import { Crypto } from '../pkcs11/crypto';
import { type Mechanism, MechanismCollection } from '../pkcs11/mechanism';
import type { Module } from '../pkcs11/module';
import type { ProviderInfo } from '../pkcs11/provider-info';
import { SlotInfo } from '../pkcs11/slot-info';
import { TokenInfo } from '../pkcs11/token-info';
import type { Certificate } from '../pki/certificate';
import { KeyStorePolicy } from '../pki/policies';
import { X509Cache } from './x509-cache';

/** What is known of one token of one key store: what it is, who is logged in, and its certificates. */
export abstract class TokenState extends HandleObject {
  /** Its key is `hash`. It doesn't let its holder in again. */
  readonly lock = new Lock();
  /** Key store id, "-", slot number. */
  id = '';
  slot = 0;
  readonly slotId: string;
  label = '';
  name = '';
  icon = '';
  type = '';
  enable = false;
  available = false;
  status: TokenStatus = '';
  friendlyName = '';
  path = '';
  library = '';
  removable = false;
  readWrite = false;
  keyStoreId = '';
  info?: ProviderInfo;
  module?: Module;
  slotInfo = new SlotInfo();
  mechanism: Mechanism[] = [];
  /** Of the physical token: it links the objects made for one token at different times. */
  hash = '';
  /** Records of the last listing, by certificate object id. */
  certificates = new Map<string, Certificate>();
  /** Absent until the token is loaded. */
  crypto?: Crypto;
  /** `UNKNOWN` while nobody is logged in. */
  loginUser = UserType.UNKNOWN;
  /** Seconds. */
  loginSessionValidity = 300;
  /** Milliseconds since 1970; 0 for no timed session. */
  loginSessionExpiration = 0;
  /** Whoever is logged in sees all that lay on a YubiKey when he logged in, also keys of other programs. */
  loginSeesAll = false;
  /** How many operations are under way that need the login until they end. */
  loginHolders = 0;
  /** Whether certificates may come from `x509Cache`. */
  cache = true;
  x509Cache = X509Cache.getInstance();
  tokenInfo: TokenInfo;
  pinQuality?: PinQualityRecord | null;
  pinPolicy?: PinPolicyRecord;
  keyStorePolicy = new KeyStorePolicy();

  constructor(handle: Handle, lib: Cryptoki) {
    super(handle, lib);
    this.slotId = handle.toString('hex');
    this.tokenInfo = new TokenInfo(handle, lib);
  }

  get keyStoreType(): string {
    return this.type;
  }

  set(keyStore: KeyStore): void {
    const { id, name, icon, type, friendlyName, path, enable } = keyStore;
    Object.assign(this, { id, name, icon, type, friendlyName, path, enable, keyStoreId: id });
    const { available, removable, readWrite, library, loginSessionValidity } = keyStore;
    Object.assign(this, { available, removable, readWrite, library, loginSessionValidity });
    this.pinQuality = undefined;
    this.pinPolicy = undefined;
    this.keyStorePolicy = new KeyStorePolicy();
    this.status = 'INACTIVE';
  }

  /** The new container has neither slot nor session yet: whoever loads the key store completes it. */
  async load(keyStore: KeyStore, slotIndex: number): Promise<Crypto> {
    const crypto = new Crypto();
    this.set(keyStore);
    this.id = `${keyStore.id}-${slotIndex}`;
    this.enable = true;
    this.slot = slotIndex;
    crypto.keyStore = keyStore;
    return crypto;
  }

  /** Runs `work` alone among everything that holds this token's lock. */
  withLock<T>(work: () => Promise<T>): Promise<T> {
    return this.lock.acquire(this.hash, work);
  }

  /** Returns when all work that asked for the lock before has finished. */
  async waitForLockRelease(): Promise<void> {
    await this.withLock(async () => {});
  }

  calcHash({ model, manufacturerID: maker, serialNumber }: TokenInfo = this.tokenInfo): string {
    const { slotDescription, manufacturerID } = this.slotInfo;
    return Misc.calcHash('sha256', [slotDescription, manufacturerID, model, maker, serialNumber].join(','));
  }

  toJSON(): TokenRecord {
    const { handle, lib, ...tokenInfo } = this.tokenInfo;
    const record: Record<keyof TokenRecord, unknown> = {
      id: this.id,
      name: this.name,
      icon: this.icon,
      type: this.type,
      friendlyName: this.friendlyName,
      path: this.path,
      enable: this.enable,
      available: this.available,
      status: this.status,
      info: this.info,
      slot: this.slot,
      module: this.module,
      slotInfo: this.slotInfo,
      tokenInfo,
      mechanism: MechanismCollection.toJSON(this.mechanism),
      removable: this.removable,
      readWrite: this.readWrite,
      keyStoreId: this.keyStoreId,
      // The windows compare it with key store ids.
      keyStoreName: this.keyStoreId,
      keyStoreFriendlyName: this.friendlyName,
      keyStoreType: this.type,
      keyStorePath: this.path,
      loginUser: this.loginUser,
      library: this.library,
      pinQuality: this.pinQuality,
      pinPolicy: this.pinPolicy,
      keyStorePolicy: this.keyStorePolicy,
      loginSessionValidity: this.loginSessionValidity,
    };
    // The module brings its key store along, and that may have a PIN from the settings.
    return JSON.parse(JSON.stringify(record, (name, value) => (name === 'pin' ? undefined : value)));
  }
}
