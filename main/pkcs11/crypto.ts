import { v4 as uuidv4 } from 'uuid';
import * as core from 'webcrypto-core';
import { UserType } from '../../common/enums';
import { CKF, CKR } from '../../platform/cryptoki/constants';
import { Pkcs11Error } from '../../platform/cryptoki/error';
import type { KeyStore } from '../core/key-store';
import { Logger } from '../core/logger';
import { Assert } from './assert';
import { CertificateStorage } from './certificate-storage';
import { KeyStorage } from './key-storage';
import type { Module } from './module';
import { getProviderInfo, type ProviderInfo } from './provider-info';
import type { Slot } from './slot';
import type { SlotSession } from './slot-session';
import type { SlotToken } from './slot-token';
import { SubtleCrypto } from './subtle-crypto';
import { TemplateBuilder } from './template-builder';
import { TokenFlag } from './token-info';

const log = Logger.getLogger('Crypto');

/** The limit that WebCrypto sets. */
const MAX_RANDOM_BYTES = 65536;

/**
 * All work on one token goes through its container: it holds the token's only session, knows the login, and
 * gives access to keys and certificates.
 *
 * In this order: `setModule`, `setSlot`, `open`, `setToken`.
 */
export class Crypto extends core.Crypto {
  /** Tells containers apart in log lines. */
  readonly uuid = uuidv4();
  /** Absent until the first `open`. */
  info?: ProviderInfo;
  readonly templateBuilder = new TemplateBuilder();
  module!: Module;
  slot!: Slot;
  token!: SlotToken;
  /** The entry that the token was loaded from. */
  keyStore?: KeyStore;
  /** The library is initialised for this container, and `close` will finalise it. */
  initialized = false;
  isReadWrite = false;
  /** Some libraries take what they need through a login, though they ask for none. */
  alwaysLogsIn = false;
  isLoggedIn = false;
  subtle!: SubtleCrypto;
  keyStorage!: KeyStorage;
  certStorage!: CertificateStorage;
  private openSession?: SlotSession;

  /** Throws while there is none. */
  get session(): SlotSession {
    Assert.isSession(this.openSession);
    return this.openSession;
  }

  /** As the token says by now: once it gets a PIN, it asks for it. */
  get isLoginRequired(): boolean {
    return this.alwaysLogsIn || ((this.token?.tokenInfo.flags ?? 0) & TokenFlag.LOGIN_REQUIRED) !== 0;
  }

  setModule(module: Module): void {
    this.module = module;
  }

  setSlot(slot: Slot): void {
    this.slot = slot;
  }

  /** A session that is already open stays open on the token; `reset` replaces it. */
  open(rw: boolean): void {
    const flags = CKF.SERIAL_SESSION | (rw ? CKF.RW_SESSION : 0);
    this.isReadWrite = rw;
    this.openSession = this.slot.open(flags);
    this.info = getProviderInfo(this.slot);
    log.silly(`open():flags = ${flags}`);
    log.silly(`open():session = ${this.openSession.handle.toString('hex')}`);
    log.silly(`open():info = ${JSON.stringify(this.info)}`);
  }

  /** Comes after `open`, or the token gets no provider information. */
  setToken(token: SlotToken): void {
    this.token = token;
    this.subtle = new SubtleCrypto(this);
    this.keyStorage = new KeyStorage(this);
    this.certStorage = new CertificateStorage(this);
    token.info = this.info;
  }

  /** Succeeds when the user is logged in already; the library doesn't check the PIN then. */
  async login(pin: string, userType: UserType = UserType.USER): Promise<void> {
    if (!this.isLoginRequired) return;
    try {
      await this.session.loginAsync(pin, userType);
      this.isLoggedIn = true;
      log.debug(`login():Success, userType = ${UserType[userType]}`);
    } catch (error) {
      if (!isAnswer(error, CKR.USER_ALREADY_LOGGED_IN)) {
        log.error(`login():Caught Exception = ${error}`);
        throw error;
      }
      log.silly('login():User is already logged in');
    }
  }

  /** For keys that ask for the PIN before each use. */
  async contexSpecificLogin(pin: string): Promise<void> {
    if (!this.isLoginRequired) return;
    try {
      await this.session.loginAsync(pin, UserType.CONTEXT_SPECIFIC);
    } catch (error) {
      log.error(`contexSpecificLogin():Caught Exception = ${error}`);
      throw error;
    }
  }

  logout(): void {
    if (!this.isLoginRequired) return;
    this.endLogin(this.session);
  }

  /** Logs out and opens a fresh session of the same kind. */
  reset(): void {
    log.debug('reset():ENTER');
    if (this.isLoginRequired && this.isLoggedIn) this.logout();
    if (this.openSession) {
      log.debug('reset():Closing the session');
      this.openSession.close();
      this.openSession = undefined;
    }
    this.open(this.isReadWrite);
    log.debug('reset():LEAVE');
  }

  /** For a session that has ended, and the login with it: its handle may belong to another session by now. */
  forgetSession(): void {
    this.openSession = undefined;
    this.isLoggedIn = false;
  }

  getRandomValues<T extends ArrayBufferView | null>(view: T): T {
    const failed = "Failed to execute 'getRandomValues' on 'Crypto':";
    if (!ArrayBuffer.isView(view)) {
      throw new TypeError(`${failed} parameter 1 is not of type 'ArrayBufferView'`);
    }
    const { buffer, byteOffset, byteLength } = view;
    if (byteLength > MAX_RANDOM_BYTES) {
      throw new core.CryptoError(
        `${failed} The ArrayBufferView's byte length (${byteLength}) exceeds the number of bytes of entropy available via this API (${MAX_RANDOM_BYTES}).`,
      );
    }
    new Uint8Array(buffer, byteOffset, byteLength).set(this.session.generateRandom(byteLength));
    return view;
  }

  load(): void {
    if (this.initialized) return;
    try {
      this.module.initialize();
      this.initialized = true;
    } catch (error) {
      if (!isAnswer(error, CKR.CRYPTOKI_ALREADY_INITIALIZED)) throw error;
    }
  }

  /** Ends the use of the whole library, for the other tokens of the module too. */
  close(): void {
    if (!this.initialized) return;
    if (this.openSession) {
      this.endLogin(this.openSession);
      this.openSession.close();
      this.openSession = undefined;
    }
    this.slot.module.finalize();
    this.slot.module.close();
    this.initialized = false;
  }

  private endLogin(session: SlotSession): void {
    try {
      session.logout();
    } catch (error) {
      if (!isAnswer(error, CKR.USER_NOT_LOGGED_IN)) throw error;
    }
    this.isLoggedIn = false;
  }
}

function isAnswer(error: unknown, code: number): boolean {
  return error instanceof Pkcs11Error && error.code === code;
}
