import type { DeviceSetting } from '../../../common/device-setting';
import { UserType } from '../../../common/enums';
import type { Result } from '../../../common/result';
import type { BackupResult, RestoreResult } from '../../../common/token-results';
import type { Session } from '../../../platform/cryptoki/session';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { t } from '../../locales';
import type { Certificate } from '../../pki/certificate';
import { forgetLogin } from '../ops/login';
import { failed, succeeded } from '../outcome';
import type { RestoreRequest } from '../requests';
import type { CertRecord } from './cert-record';
import { deriveSoPin, deriveUserPin } from './device-pins';
import {
  certRecords,
  deviceSettings,
  type FoundRecord,
  findRecord,
  listRecords,
  type RecordKind,
  removeRecord,
  storeRecord,
} from './device-records';
import { HVLToken } from './hvl-token';
import { findPinStatusFile, removePinStatusFile } from './pin-status';

const log = Logger.getLogger('DeviceToken');

/** Names the lock of those who log in. It is always taken before the token's own. */
const LOGIN_TURN = 'login';

/**
 * The token on which the program keeps what belongs to this computer: its keys and certificates towards the web
 * service, and its registrations. Nobody is logged in between two operations.
 *
 * The `find…` operations need a login; `get…`, `set…` and `delete…` log in and out themselves.
 */
export class DeviceToken extends HVLToken {
  static override readonly LABEL = 'Halvern Device KeyStore';

  override areDuplicatesAllowed(): boolean {
    return false;
  }

  override canInstallCaCertsOnToken(): boolean {
    return false;
  }

  async soPin(): Promise<string> {
    return deriveSoPin(this.tokenInfo.serialNumber);
  }

  async userPin(): Promise<string> {
    return deriveUserPin(this.tokenInfo.serialNumber);
  }

  /**
   * Runs `work` with the user logged in, and tells it whether that worked. Every login on this token takes its
   * turn here: the token knows only one, and whoever ended it would end it for all. So `work` must not wait for
   * an operation that logs in itself.
   */
  async withLogin<T>(work: (login: Result) => Promise<T>): Promise<T> {
    return this.inLoginTurn(() => this.runLoggedIn(work));
  }

  /** Never throws. */
  override async login(userType: UserType, pin: string): Promise<Result> {
    // No key here asks for the PIN once more, so a second login is never more than that.
    const isFree = this.loginUser === UserType.UNKNOWN;
    try {
      return await super.login(isFree ? userType : this.loginUser, pin, false);
    } catch (error) {
      return failed(Misc.getErrMsg(error));
    }
  }

  override async logout(_userType?: UserType): Promise<Result> {
    const isLoggedIn = this.loginUser !== UserType.UNKNOWN;
    // Also when the token fails to log out: the next login starts with another logout.
    forgetLogin(this);
    if (!isLoggedIn) return failed(t('error.no-login-session'));
    try {
      this.crypto?.logout();
      return succeeded();
    } catch (error) {
      log.error(`logout():Caught Exception = ${error}`);
      return failed(Misc.getErrMsg(error));
    }
  }

  /** For the start: `success` only when both PINs had to be set again and were. */
  async verifyLoginAndUpdatePin(): Promise<Result> {
    return this.inLoginTurn(async () => {
      const login = await this.runLoggedIn(async (login) => login);
      if (!login.success) {
        log.error(`verifyLoginAndUpdatePin():error = ${login.error}`);
        return login;
      }
      if (!Misc.isWin() || !findPinStatusFile(this.label)) return failed('');
      const officer = await this.renewPin(UserType.SO, await this.soPin(), 'Failed to login as SO user');
      const user = await this.renewPin(UserType.USER, await this.userPin(), 'Failed to login as USER');
      if (!officer.success || !user.success) return user.success ? officer : user;
      try {
        removePinStatusFile(this.label);
        return succeeded();
      } catch (error) {
        return failed(Misc.getErrMsg(error));
      }
    });
  }

  override async backupToken(_sopin: string, _pin: string, pswd: string): Promise<BackupResult> {
    return super.backupToken(await this.soPin(), await this.userPin(), pswd);
  }

  override async restoreToken(request: RestoreRequest): Promise<RestoreResult> {
    return super.restoreToken({ ...request, sopin: await this.soPin(), pin: await this.userPin() });
  }

  async update(): Promise<void> {
    this.certificates = await this.getDeviceCerts();
  }

  /** By object id; empty when they can't be read. */
  async getDeviceCerts(): Promise<Map<string, Certificate>> {
    return this.readAll(() => this.loadCertificates());
  }

  /** Takes the CKA_ID in hex. */
  async getDeviceCertByKeyId(keyId: string): Promise<Certificate | undefined> {
    return [...(await this.getDeviceCerts()).values()].findLast(({ ckaId }) => ckaId === keyId);
  }

  async findDeviceSetting(id: string): Promise<FoundRecord<DeviceSetting>> {
    return findRecord(this.crypto, deviceSettings, id);
  }

  async findDeviceSettings(): Promise<Result & { settings: Map<string, DeviceSetting> }> {
    const { records: settings, ...result } = listRecords(this.crypto, deviceSettings);
    return { ...result, settings };
  }

  async getDeviceSetting(id: string): Promise<DeviceSetting | undefined> {
    return this.runAlone(async (login) =>
      login.success ? (await this.findDeviceSetting(id)).value : undefined,
    );
  }

  /** By id; empty when they can't be read. */
  async getDeviceSettings(): Promise<Map<string, DeviceSetting>> {
    return this.readAll(async (login) => {
      if (!login.success) return new Map();
      const { success, settings } = await this.findDeviceSettings();
      return success ? settings : new Map();
    });
  }

  async setDeviceSetting(setting: DeviceSetting): Promise<Result> {
    return this.store(deviceSettings, setting);
  }

  /** Only the log tells why a record can't be read. */
  async findCertRecord(id: string): Promise<FoundRecord<CertRecord>> {
    return { ...findRecord(this.crypto, certRecords, id), error: '' };
  }

  /** Succeeds only when there are some. */
  async findCertRecords(): Promise<Result & { records: Map<string, CertRecord> }> {
    const { success, records } = listRecords(this.crypto, certRecords);
    return { success: success && records.size > 0, error: '', records };
  }

  async getCertRecord(id: string): Promise<Result & { record?: CertRecord }> {
    try {
      return await this.runAlone(async (login) => {
        if (!login.success) return login;
        const { success, error, value: record } = await this.findCertRecord(id);
        return { success, error, record };
      });
    } catch (error) {
      return failed(Misc.getErrMsg(error));
    }
  }

  /** By id; empty when they can't be read. */
  async getCertRecords(): Promise<Map<string, CertRecord>> {
    return this.readAll(async (login) => {
      if (!login.success) return new Map();
      const { success, records } = await this.findCertRecords();
      return success ? records : new Map();
    });
  }

  async setCertRecord(record: CertRecord): Promise<Result> {
    return this.store(certRecords, record);
  }

  /** Succeeds also when there is none. */
  async deleteCertRecord(id: string): Promise<Result> {
    return this.write((session) => removeRecord(session, certRecords, id));
  }

  private async readAll<T>(read: (login: Result) => Promise<Map<string, T>>): Promise<Map<string, T>> {
    try {
      return await this.runAlone(read);
    } catch (error) {
      log.error(`readAll():Caught Exception = ${error}`);
      return new Map();
    }
  }

  private async store<T extends { id: string }>(kind: RecordKind<T>, record: T): Promise<Result> {
    if (!this.crypto) return failed('Crypto session not found');
    void this.crypto.session; // Throws for a container that was never opened.
    return this.write((session) => storeRecord(session, kind, record));
  }

  private async write(work: (session: Session) => void): Promise<Result> {
    try {
      return await this.runAlone(async (login) => {
        if (login.success) work(this.crypto!.session);
        return login;
      });
    } catch (error) {
      log.error(`write():Caught Exception = ${error}`);
      return failed(Misc.getErrMsg(error));
    }
  }

  /** Like `withLogin`, and alone among everything that holds the token's lock. */
  private runAlone<T>(work: (login: Result) => Promise<T>): Promise<T> {
    return this.inLoginTurn(() => this.withLock(() => this.runLoggedIn(work)));
  }

  private inLoginTurn<T>(work: () => Promise<T>): Promise<T> {
    return this.lock.acquire(LOGIN_TURN, work);
  }

  /** Leaves a login alone that isn't its own. */
  private async runLoggedIn<T>(work: (login: Result) => Promise<T>): Promise<T> {
    const login = await this.login(UserType.USER, await this.userPin());
    try {
      return await work(login);
    } finally {
      if (login.success) await this.logout();
    }
  }

  /** Sets the PIN to what it is. The key store counts that as a change. */
  private async renewPin(userType: UserType, pin: string, refusal: string): Promise<Result> {
    const login = await this.login(userType, pin);
    if (!login.success) return failed(refusal);
    try {
      return await this.changePIN(pin, pin, userType);
    } finally {
      await this.logout();
    }
  }
}
