import { randomBytes } from 'node:crypto';
import AsyncLock from 'async-lock';
import { TokenRegStatus, UserType } from '../../common/enums';
import type { Result } from '../../common/result';
import type { PinPolicyRecord, PinQualityRecord, TokenRecord, TokenStatus } from '../../common/token';
import type {
  BackupResult,
  CsrResult,
  DataResult,
  ExportResult,
  GenerateOptions,
  ImportOptions,
  ImportResult,
  OsStoreEntry,
  RegistrationOption,
  ResetPinResult,
  RestoreResult,
  TokenPinStatus,
} from '../../common/token-results';
import { HandleObject } from '../../platform/cryptoki/library-object';
import type { Session } from '../../platform/cryptoki/session';
import type { AttributeName } from '../../platform/cryptoki/template';
import type { Cryptoki, Handle } from '../../platform/cryptoki/types';
import type { KeyStore } from '../core/key-store';
import { Logger } from '../core/logger';
import { Misc } from '../core/misc';
import { Crypto } from '../pkcs11/crypto';
import type { Key } from '../pkcs11/keys/key';
import { type Mechanism, MechanismCollection } from '../pkcs11/mechanism';
import type { Module } from '../pkcs11/module';
import type { ProviderInfo } from '../pkcs11/provider-info';
import { SlotInfo } from '../pkcs11/slot-info';
import { TokenInfo } from '../pkcs11/token-info';
import type { Certificate } from '../pki/certificate';
import type { BaseExtension } from '../pki/extensions';
import { KeyStorePolicy } from '../pki/policies';
import * as files from './ops/certificate-file';
import { importPrivateKeyDirect } from './ops/create-private-key';
import * as crypt from './ops/crypt';
import * as deletion from './ops/delete-cert';
import { exportCert } from './ops/export-cert';
import * as generation from './ops/generate';
import * as importing from './ops/import-cert';
import * as objects from './ops/import-objects';
import { importX509Cert } from './ops/import-x509';
import { removeCertWithPubkey } from './ops/install-with-key';
import * as loading from './ops/load-certificates';
import { loadKey } from './ops/load-key';
import * as sessions from './ops/login';
import * as keys from './ops/match-keys';
import * as osStore from './ops/os-store';
import * as pins from './ops/pins';
import * as signing from './ops/sign';
import { importPrivateKey } from './ops/unwrap-private-key';
import { succeeded } from './outcome';
import { X509Cache } from './x509-cache';

const log = Logger.getLogger('BaseToken');

const OBJECT_ID_BYTES = 32;
const NOT_IMPLEMENTED: Result = { success: false, error: 'Method not implemented.' };

/**
 * One token of one key store: what it is, who is logged in, its certificates, and everything that can be done
 * with it. The kinds of token derive from it. The larger operations stand in `ops/`; they call back through
 * the token, so that a kind's own version of an operation serves the others too.
 */
export abstract class BaseToken extends HandleObject {
  /** Its key is `hash`. It doesn't let its holder in again. */
  readonly lock = new AsyncLock();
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
  keyStoreName = '';
  keyStoreFriendlyName = '';
  keyStoreType = '';
  keyStorePath = '';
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

  /** Whether a certificate that the token holds already may be imported once more. */
  abstract areDuplicatesAllowed(): boolean;

  abstract canInstallCaCertsOnToken(): boolean;

  set(keyStore: KeyStore): void {
    this.id = keyStore.id;
    this.name = keyStore.name;
    this.icon = keyStore.icon;
    this.type = keyStore.type;
    this.friendlyName = keyStore.friendlyName;
    this.path = keyStore.path;
    this.enable = keyStore.enable;
    this.available = keyStore.available;
    this.removable = keyStore.removable;
    this.readWrite = keyStore.readWrite;
    this.library = keyStore.library;
    this.loginSessionValidity = keyStore.loginSessionValidity;
    this.pinQuality = undefined;
    this.pinPolicy = undefined;
    this.keyStorePolicy = new KeyStorePolicy();
    this.status = 'INACTIVE';
    this.keyStoreId = keyStore.id;
    this.keyStoreFriendlyName = keyStore.friendlyName;
    this.keyStoreType = keyStore.type;
    this.keyStorePath = keyStore.path;
  }

  /** The new container has neither slot nor session yet: whoever loads the key store completes it. */
  async load(keyStore: KeyStore, slotIndex: number): Promise<Crypto> {
    const crypto = new Crypto();
    this.set(keyStore);
    this.id = `${keyStore.id}-${slotIndex}`;
    this.enable = true;
    this.slot = slotIndex;
    this.keyStoreName = keyStore.name;
    crypto.keyStore = keyStore;
    if (this.tokenInfo.label) this.tokenInfo.label = this.tokenInfo.label.trim() || 'Unknown';
    return crypto;
  }

  /** CKA_ID for a new object. Kinds whose tokens have fixed places choose it by the name of the slot. */
  generateObjectId(_slot?: string): Buffer {
    return randomBytes(OBJECT_ID_BYTES);
  }

  async loginByPinPad(method: string): Promise<Result> {
    return sessions.loginByPinPad(this, method);
  }

  async importPrivateKeyDirect(
    session: Session,
    objectId: Uint8Array,
    datab64: string,
    _extractable: boolean,
    isHW: boolean,
  ): Promise<boolean> {
    return importPrivateKeyDirect(this, session, objectId, datab64, isHW);
  }

  async importPrivateKey(
    session: Session,
    objectId: Uint8Array,
    datab64: string,
    extractable: boolean,
    isHW: boolean,
    strongKeyProtection: boolean,
  ): Promise<boolean> {
    return importPrivateKey(this, session, objectId, datab64, extractable, isHW, strongKeyProtection);
  }

  async importX509Cert(session: Session, objectId: Uint8Array, datab64: string): Promise<boolean> {
    return importX509Cert(this, session, objectId, datab64);
  }

  /** The CKA_ID in a key or certificate object id, in hex. */
  extractKeyId(id: string | undefined): string {
    return id?.split('-')[2] ?? '';
  }

  async findKeyByCert(type: 'private' | 'public', cert: Certificate): Promise<Key | undefined> {
    return keys.findKeyByCert(this, type, cert);
  }

  async getAttributeFromItem(
    item: keys.KeyItem,
    name: AttributeName,
    memo: keys.AttributeMemo,
  ): Promise<Uint8Array | undefined> {
    return keys.getAttributeFromItem(item, name, memo);
  }

  async findKeyByCertEx(
    type: 'private' | 'public',
    cert: Certificate,
    keymap: keys.KeyMap,
    memo: keys.AttributeMemo,
  ): Promise<Key | undefined> {
    return keys.findKeyByCertEx(this, type, cert, keymap, memo);
  }

  async findCertBySerial(serial: string): Promise<Certificate | undefined> {
    return loading.findCertBySerial(this, serial);
  }

  async findCertByThumbprint(thumbprintSha256: string): Promise<Certificate | undefined> {
    return loading.findCertByThumbprint(this, thumbprintSha256);
  }

  findExtension(cert: Certificate, oid: string): BaseExtension | undefined {
    return cert.extensions.find((extension) => extension.oid === oid);
  }

  async loadKey(
    cert: Certificate,
    logon: boolean,
    keymap: keys.KeyMap,
    memo: keys.AttributeMemo,
  ): Promise<void> {
    return loadKey(this, cert, logon, keymap, memo);
  }

  async loadCertificates(): Promise<Map<string, Certificate>> {
    return loading.loadCertificates(this);
  }

  async open(rw: boolean): Promise<Result> {
    return sessions.open(this, rw);
  }

  async close(): Promise<Result> {
    return sessions.close(this);
  }

  /**
   * For whoever drops this object while the library stays in use: the login must not outlive it. An object
   * that another one stands in for keeps the login with `keepLogin`. Work under way on the token fails.
   */
  release(keepLogin = false): void {
    sessions.release(this, keepLogin);
  }

  async initToken(sopin: string, pin: string, label: string): Promise<Result> {
    return pins.initToken(this, sopin, pin, label);
  }

  /** Throws what the token answers to a refused PIN; other failures are in the result. */
  async login(userType: UserType, pin: string, load = true): Promise<Result> {
    return sessions.login(this, userType, pin, load);
  }

  async logout(userType?: UserType): Promise<Result> {
    return sessions.logout(this, userType);
  }

  /** Leaves the user logged in when the PIN is right. */
  async verifyPIN(pin: string): Promise<boolean> {
    return pins.verifyPIN(this, pin);
  }

  async changePIN(pin: string, newpin: string, userType: UserType): Promise<Result> {
    return pins.changePIN(this, pin, newpin, userType);
  }

  async resetPIN(sopin: string, pin: string, label: string, keyAlgo?: string): Promise<ResetPinResult> {
    log.info(`resetPIN():keyAlgo=${keyAlgo}`);
    return this.initToken(sopin, pin, label);
  }

  async generate(
    format: string,
    keyType: string,
    keySize: string | number,
    sigAlgo: string,
    extractable: boolean,
    options?: GenerateOptions,
  ): Promise<CsrResult> {
    return generation.generate(this, format, keyType, keySize, sigAlgo, extractable, options);
  }

  async sign(
    certId: string,
    sigAlgo: string,
    format: string,
    datab64: string,
    options?: unknown,
  ): Promise<DataResult> {
    return signing.sign(this, certId, sigAlgo, format, datab64, options);
  }

  async verify(
    certId: string,
    sigAlgo: string,
    format: string,
    datab64: string,
    sigb64: string,
    options?: unknown,
  ): Promise<Result> {
    return signing.verify(this, certId, sigAlgo, format, datab64, sigb64, options);
  }

  async encrypt(certId: string, paddingType: string, hashAlgo: string, datab64: string): Promise<DataResult> {
    return crypt.encrypt(this, certId, paddingType, hashAlgo, datab64);
  }

  async decrypt(certId: string, paddingType: string, hashAlgo: string, datab64: string): Promise<DataResult> {
    return crypt.decrypt(this, certId, paddingType, hashAlgo, datab64);
  }

  async processCaAndEeCerts(format: string, datab64: string, pwd?: string): Promise<files.FileContents> {
    return files.processCaAndEeCerts(format, datab64, pwd);
  }

  async _verifyKeyTypeAndSize(cert: Certificate): Promise<void> {
    return objects.verifyKeyTypeAndSize(this, cert);
  }

  async _installCert(
    session: Session,
    cert: Certificate,
    options: ImportOptions,
    objId?: Uint8Array,
  ): Promise<void> {
    return objects.installCert(this, session, cert, options, objId);
  }

  async _installPrivateKey(
    session: Session,
    pkcs8: string,
    extractable: boolean,
    options: ImportOptions,
    objId?: Uint8Array,
  ): Promise<void> {
    return objects.installPrivateKey(this, session, pkcs8, extractable, options, objId);
  }

  async _removeCertWithPubkey(cert: Certificate): Promise<boolean> {
    return removeCertWithPubkey(this, cert);
  }

  /** `importCA` holds the serial numbers of the CA certificates that are wanted. */
  async importCert(
    format: string,
    datab64: string,
    passwd: string | undefined,
    importCA: string[] | undefined,
    extractable: boolean,
    options?: ImportOptions,
  ): Promise<ImportResult> {
    return importing.importCert(this, format, datab64, passwd, importCA, extractable, options);
  }

  async exportCert(
    format: string,
    datab64: string,
    passwd: string,
    importCA?: string[],
    encAlgo?: string,
  ): Promise<ExportResult> {
    return exportCert(this, format, datab64, passwd, importCA, encAlgo);
  }

  async deleteCert(certId: string): Promise<Result> {
    return deletion.deleteCert(this, certId);
  }

  async backupToken(_sopin: string, _pin: string, _pswd: string): Promise<BackupResult> {
    return { ...NOT_IMPLEMENTED, filename: '', base64: '' };
  }

  async restoreToken(
    _base64: string,
    _sopin: string,
    _pin: string,
    _pswd: string,
    _archive?: boolean,
  ): Promise<RestoreResult> {
    return { ...NOT_IMPLEMENTED, tokenId: '' };
  }

  async registerProvider(_option: RegistrationOption): Promise<Result> {
    return { ...NOT_IMPLEMENTED };
  }

  async registerToken(_option: RegistrationOption): Promise<Result> {
    return { ...NOT_IMPLEMENTED };
  }

  async getRegistrationStatus(): Promise<TokenRegStatus> {
    return TokenRegStatus.UNKNOWN;
  }

  async getTokenPinStatus(): Promise<TokenPinStatus> {
    return { isChangePinRequired: false, isTokenPinBlock: false, remainingDays: -1 };
  }

  async postActions(): Promise<Result> {
    return { ...NOT_IMPLEMENTED };
  }

  /** 0 when the token can't make such keys. Throws for an unknown type. */
  getMinKeySize(type: string): number {
    return this.keyGenMechanism(type)?.minKeySize ?? 0;
  }

  getMaxKeySize(type: string): number {
    return this.keyGenMechanism(type)?.maxKeySize ?? 0;
  }

  getTargetKeyGenMechanism(type: string): number {
    return generation.getTargetKeyGenMechanism(type);
  }

  calcHash(): string {
    const { slotDescription, manufacturerID } = this.slotInfo;
    const { model, manufacturerID: maker, serialNumber } = this.tokenInfo;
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
      keyStoreFriendlyName: this.keyStoreFriendlyName,
      keyStoreType: this.keyStoreType,
      keyStorePath: this.keyStorePath,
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

  isKeyAlgoSupported(keyType: string): boolean {
    return generation.isKeyAlgoSupported(this, keyType);
  }

  isSignAlgoSupported(signAlgo: string): boolean {
    return generation.isSignAlgoSupported(this, signAlgo);
  }

  /** Runs `work` alone among everything that holds this token's lock. */
  withLock<T>(work: () => Promise<T>): Promise<T> {
    return this.lock.acquire(this.hash, work);
  }

  /** Returns when all work that asked for the lock before has finished. */
  async waitForLockRelease(): Promise<void> {
    await this.withLock(async () => {});
  }

  /** Whether the certificate is in the operating system's store too, where the kind keeps one in step. */
  async getSyncedStatus(_tokenCert: Certificate): Promise<boolean> {
    return true;
  }

  async getOsStoreCert(cert: Certificate | undefined): Promise<OsStoreEntry> {
    return osStore.getOsStoreCert(cert);
  }

  async installCertWindowsStore(certPem: string, storeType: string): Promise<Result> {
    return osStore.installCertWindowsStore(certPem, storeType);
  }

  async installCaCertsIntoCaStore(caCerts: string[]): Promise<boolean> {
    return osStore.installCaCertsIntoCaStore(caCerts);
  }

  async parseCertificate(stdout: string): Promise<OsStoreEntry> {
    return osStore.parseCertificate(stdout);
  }

  async syncCertToWindowStore(_cert: Certificate, _objectId: string, _isReSync = false): Promise<Result> {
    return succeeded();
  }

  /** Vendor-defined attributes that `getCertAttributes` reads. */
  getCustomAttributeTypes(): number[] {
    return [];
  }

  async getCertAttributes(cert: Certificate): Promise<Record<string, string> | undefined> {
    return loading.getCertAttributes(this, cert);
  }

  private keyGenMechanism(type: string): Mechanism | undefined {
    const wanted = this.getTargetKeyGenMechanism(type);
    return this.mechanism.find((mechanism) => mechanism.type === wanted);
  }
}
