import { randomBytes } from 'node:crypto';
import { TokenRegStatus, type UserType } from '../../common/enums';
import type { Result } from '../../common/result';
import type {
  BackupResult,
  CsrResult,
  DataResult,
  ExportResult,
  ImportOptions,
  ImportResult,
  OsStoreEntry,
  RegistrationOption,
  ResetPinResult,
  RestoreResult,
  TokenPinStatus,
} from '../../common/token-results';
import type { Session } from '../../platform/cryptoki/session';
import type { AttributeName } from '../../platform/cryptoki/template';
import { Logger } from '../core/logger';
import type { Key } from '../pkcs11/keys/key';
import type { Mechanism } from '../pkcs11/mechanism';
import type { Certificate } from '../pki/certificate';
import type { BaseExtension } from '../pki/extensions';
import * as files from './ops/certificate-file';
import { provePin } from './ops/check-pin';
import { importPrivateKeyDirect } from './ops/create-private-key';
import * as crypt from './ops/crypt';
import * as deletion from './ops/delete-cert';
import { exportCert } from './ops/export-cert';
import * as generation from './ops/generate';
import { importCert } from './ops/import-cert';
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
import type {
  CryptRequest,
  ExportRequest,
  GenerateRequest,
  ImportKeyRequest,
  ImportRequest,
  InstallKeyRequest,
  RestoreRequest,
  SignRequest,
  VerifyRequest,
} from './requests';
import { TokenState } from './token-state';

const log = Logger.getLogger('BaseToken');

const OBJECT_ID_BYTES = 32;
const NOT_IMPLEMENTED: Result = { success: false, error: 'Method not implemented.' };

/**
 * Everything that can be done with one token of one key store. The kinds of token derive from it. The larger
 * operations stand in `ops/`; they call back through the token, so that a kind's own version of an operation
 * serves the others too.
 */
export abstract class BaseToken extends TokenState {
  /** Whether a certificate that the token holds already may be imported once more. */
  abstract areDuplicatesAllowed(): boolean;

  abstract canInstallCaCertsOnToken(): boolean;

  /** CKA_ID for a new object. Kinds whose tokens have fixed places choose it by the name of the slot. */
  generateObjectId(_slot?: string): Buffer {
    return randomBytes(OBJECT_ID_BYTES);
  }

  async loginByPinPad(method: string): Promise<Result> {
    return sessions.loginByPinPad(this, method);
  }

  async importPrivateKeyDirect(request: ImportKeyRequest): Promise<boolean> {
    return importPrivateKeyDirect(this, request);
  }

  async importPrivateKey(request: ImportKeyRequest): Promise<boolean> {
    return importPrivateKey(this, request);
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
    return loading.findLoaded(this, 'serial', serial);
  }

  async findCertByThumbprint(thumbprintSha256: string): Promise<Certificate | undefined> {
    return loading.findLoaded(this, 'thumbprintSha256', thumbprintSha256);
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

  /** Throws for a wrong PIN, and leaves nobody logged in. False when somebody is already. */
  async provePin(userType: UserType, pin: string): Promise<boolean> {
    return provePin(this, userType, pin);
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

  async generate(request: GenerateRequest): Promise<CsrResult> {
    return generation.generate(this, request);
  }

  async sign(request: SignRequest): Promise<DataResult> {
    return signing.sign(this, request);
  }

  async verify(request: VerifyRequest): Promise<Result> {
    return signing.verify(this, request);
  }

  async encrypt(request: CryptRequest): Promise<DataResult> {
    return crypt.encrypt(this, request);
  }

  async decrypt(request: CryptRequest): Promise<DataResult> {
    return crypt.decrypt(this, request);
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

  async _installPrivateKey(request: InstallKeyRequest): Promise<void> {
    return objects.installPrivateKey(this, request);
  }

  async _removeCertWithPubkey(cert: Certificate): Promise<boolean> {
    return removeCertWithPubkey(this, cert);
  }

  async importCert(request: ImportRequest): Promise<ImportResult> {
    return importCert(this, request);
  }

  async exportCert(request: ExportRequest): Promise<ExportResult> {
    return exportCert(this, request);
  }

  async deleteCert(certId: string): Promise<Result> {
    return deletion.deleteCert(this, certId);
  }

  async backupToken(_sopin: string, _pin: string, _pswd: string): Promise<BackupResult> {
    return { ...NOT_IMPLEMENTED, filename: '', base64: '' };
  }

  async restoreToken(_request: RestoreRequest): Promise<RestoreResult> {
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

  isKeyAlgoSupported(keyType: string): boolean {
    return generation.isKeyAlgoSupported(this, keyType);
  }

  isSignAlgoSupported(signAlgo: string): boolean {
    return generation.isSignAlgoSupported(this, signAlgo);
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
