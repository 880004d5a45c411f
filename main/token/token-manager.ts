/*
 * Runs the work on tokens one piece at a time and turns what it throws into results. Requests such
 * as login or sign go through `run`, which logs them with masked PINs, waits for the lock and then
 * calls a token or a helper in token-operations. The checks and the refresh take the same lock
 * without that wrapping, so their errors reach the caller. Changes to the set of key stores queue
 * on a second lock, `loads`, and work on the maps inherited from the registry. An operation under
 * `lock` may take `loads`, as `initToken` does when it lists the tokens again, so work under
 * `loads` must not ask for `lock`.
 */
import type { Configuration, KeyStoreSetting } from '../../common/configuration';
import { UserType } from '../../common/enums';
import type { Result } from '../../common/result';
import type {
  BackupResult,
  CsrResult,
  DataResult,
  ExportResult,
  ImportResult,
  RegistrationOption,
  ResetPinResult,
  RestoreResult,
} from '../../common/token-results';
import { getConfig } from '../core/config/config-manager';
import type { KeyStore } from '../core/key-store';
import { Lock } from '../core/lock';
import { Logger } from '../core/logger';
import { Misc } from '../core/misc';
import { once } from '../core/once';
import type { Certificate } from '../pki/certificate';
import type { BaseToken } from './base-token';
import * as loading from './key-store-loading';
import { HVLToken } from './kinds/hvl-token';
import { logoutAfterWork } from './ops/login';
import * as polling from './polling';
import { waitForWork } from './replace-token';
import type {
  CryptRequest,
  ExportRequest,
  GenerateRequest,
  ImportRequest,
  RestoreRequest,
  SignRequest,
} from './requests';
import { sendUpdate } from './send-update';
import * as operations from './token-operations';
import { TokenRegistry } from './token-registry';

const log = Logger.getLogger('TokenManager');

/**
 * Templates for the answer when an operation throws. Each has the fields of its result type, so a
 * caller finds an empty `tokenId` or `datab64` rather than none.
 */
const FAILED: Result = { success: false, error: '' };
const FAILED_WITH_ID: RestoreResult = { ...FAILED, tokenId: '' };
const FAILED_WITH_DATA: DataResult = { ...FAILED, datab64: '' };

/**
 * Everything reaches the tokens through here. Each operation runs alone: neither another one nor the search for
 * removable tokens happens meanwhile.
 */
export class TokenManager extends TokenRegistry {
  static readonly getInstance = once(() => new TokenManager());

  readonly LOCK = 'TokenManagerLock';
  /** While a PIN window is open, each request of the local API adds to those that wait. */
  readonly lock = new Lock();
  /** Loads one key store after the other, whoever asks. Taken after `lock`. */
  private readonly loads = new Lock();
  /** Key stores of which the log says already that they have no library. */
  readonly moduleNotFoundWarned: string[] = [];
  /** Key stores of which no token could be made ready, and that had their second try. */
  readonly triedAgain = new Set<string>();

  start(): Promise<void> {
    return this.loadAlone(async () => {
      // A second start must not mix with the first: old tokens are forgotten, and key stores that
      // had used up their second try get it again.
      this.clear();
      await loading.loadKeyStores(this, getConfig());
    });
  }

  /** The libraries stay loaded, and the device token stays in reach. */
  stop(): Promise<void> {
    return this.loadAlone(async () => {
      // Copied before the wait, because the map can change meanwhile. The tokens released below
      // are thus exactly those that were waited for.
      const tokens = [...this.tokens.values()];
      // Comes before the release, which would otherwise take a token away from work still running
      // on it. The device token is waited for as well, but not released.
      await waitForWork(this.deviceToken ? [...tokens, this.deviceToken] : tokens);
      for (const token of tokens) token.release();
      this.clear();
    });
  }

  loadKeyStores(config: Pick<Configuration, 'keystores'>): Promise<void> {
    // Unlike `start`, this doesn't empty the maps first.
    return this.loadAlone(() => loading.loadKeyStores(this, config));
  }

  loadKeyStore(entry: KeyStoreSetting): Promise<void> {
    return this.loadAlone(() => loading.loadKeyStore(this, entry));
  }

  /** Loads the library afresh. */
  reload(keyStore: KeyStore): Promise<void> {
    return this.loadAlone(() => loading.reload(this, keyStore));
  }

  /** Lists the tokens again through the library that is loaded. */
  load(keyStore: KeyStore): Promise<void> {
    return this.loadAlone(() => loading.load(this, keyStore));
  }

  clearKeyStorebyId(keyStoreId: string): Promise<void> {
    return this.loadAlone(() => loading.clearKeyStore(this, keyStoreId));
  }

  setKeyStoreState(keyStoreId: string, enable: boolean): Promise<void> {
    return this.loadAlone(() => loading.setKeyStoreState(this, keyStoreId, enable));
  }

  /** For whoever is about to replace the token. */
  deleteToken(tokenId: string): void {
    // Released while it can still be reached through the map. An unknown id is no error.
    this.tokens.get(tokenId)?.release();
    this.tokens.delete(tokenId);
    // The device token is never in the map, so the two lines above don't touch it and it needs a
    // check of its own.
    if (this.deviceToken?.id !== tokenId) return;
    this.deviceToken.release();
    this.deviceToken = undefined;
  }

  /** The files of this token were replaced. Gives the tokens that its key store has now. */
  async reloadKeyStoreOf({ id, keyStoreId }: BaseToken): Promise<BaseToken[]> {
    // The old token goes first, so it is gone from the map even if its key store is unknown and
    // the answer is an empty list.
    this.deleteToken(id);
    const keyStore = this.getKeyStore(keyStoreId);
    if (!keyStore) return [];
    await this.reload(keyStore);
    return loading.tokensOf(this, keyStoreId);
  }

  async postActions(): Promise<void> {
    // One after the other: the first token that fails ends the loop, and its error goes to the
    // caller. `restoreToken` gets here from within `run`, so the lock is already held then.
    for (const token of this.tokens.values()) await token.postActions();
  }

  sendUpdate(): void {
    // Inside the method this name means the imported function, not the method itself.
    sendUpdate();
  }

  /** The job "TokenPeriodic". */
  readonly periodic = (): Promise<void> => polling.periodic(this);

  checkRemovableTokens(): Promise<polling.CheckResult> {
    // An error isn't turned into a result here. The caller has to catch it, as the service does in
    // its `refresh`.
    return this.alone(() => polling.checkRemovableTokens(this));
  }

  checkLoginSessions(): Promise<polling.CheckResult> {
    return this.alone(() => polling.checkLoginSessions(this));
  }

  /** The local API is in use, so nobody is logged out for idleness. */
  extendLoginSessions(): Promise<void> {
    // Takes the lock too, so that it can't fall into the middle of a login or of the check for
    // idle sessions.
    return this.alone(async () => polling.extendLoginSessions(this));
  }

  refresh(): Promise<void> {
    return this.alone(() => polling.refresh(this));
  }

  async login(tokenId: string, userType: UserType, pin: string): Promise<Result> {
    const shown = { tokenId, userType: UserType[userType], pin: Misc.toMaskedString(pin) };
    // The token is looked up inside the work, that is after the wait for the lock. So it is the
    // one present by then, and an unknown id ends as a failed result instead of a rejected
    // promise.
    const result = await this.run('login', shown, FAILED, () => this.getToken(tokenId).login(userType, pin));
    // Sent when the lock is free again, and only if the login worked.
    if (result.success) this.sendUpdate();
    return result;
  }

  logout(tokenId: string, userType: UserType): Promise<Result> {
    const shown = { tokenId, userType: UserType[userType] };
    return this.run('logout', shown, FAILED, () => logoutAfterWork(this.getToken(tokenId), userType));
  }

  changePIN(tokenId: string, pin: string, newpin: string, userType: UserType): Promise<Result> {
    const shown = { tokenId, userType: UserType[userType], ...masked({ pin, newpin }) };
    return this.run('changePIN', shown, FAILED, () =>
      this.getToken(tokenId).changePIN(pin, newpin, userType),
    );
  }

  /** Leaves nobody logged in. */
  verifyPIN(tokenId: string, pin: string): Promise<Result> {
    const shown = { tokenId, ...masked({ pin }) };
    return this.run('verifyPIN', shown, FAILED, () => operations.verifyPIN(this, tokenId, pin));
  }

  /**
   * `success` and `tokenId` don't depend on each other. The operation can succeed while the token
   * isn't found in the new list: then `success` is true, `tokenId` is empty and no update is sent.
   */
  async initToken(tokenId: string, sopin: string, pin: string, label: string): Promise<RestoreResult> {
    const shown = { tokenId, label, ...masked({ sopin, pin }) };
    const result = await this.run('initToken', shown, FAILED_WITH_ID, () =>
      operations.initToken(this, tokenId, sopin, pin, label),
    );
    // In another window a request for a certificate may wait for this token.
    if (result.success && result.tokenId) this.sendUpdate();
    return result;
  }

  async resetPIN(
    tokenId: string,
    sopin: string,
    pin: string,
    label: string,
    keyAlgo?: string,
  ): Promise<ResetPinResult & RestoreResult> {
    // If the operation throws before it has looked for the changed token, for instance because the
    // id is unknown, the template's empty `tokenId` comes back and no update follows.
    const shown = { tokenId, label, keyAlgo, ...masked({ sopin, pin }) };
    const result = await this.run('resetPIN', shown, FAILED_WITH_ID, () =>
      operations.resetPIN(this, tokenId, sopin, pin, label, keyAlgo),
    );
    // Also after a failure: its certificates may be gone, and it may bear another label.
    if (result.tokenId) this.sendUpdate();
    return result;
  }

  importCert(tokenId: string, request: ImportRequest): Promise<ImportResult> {
    // Only the fields taken out here are logged, the password masked. The token gets the whole
    // request.
    const { format, passwd, importCA, extractable, options } = request;
    const shown = { tokenId, format, importCA, extractable, options, ...masked({ passwd }) };
    // Has `warning` as well, so that a failed import has the same shape as a successful one.
    const failure = { ...FAILED, warning: '' };
    return this.run('importCert', shown, failure, () => this.getToken(tokenId).importCert(request));
  }

  exportCert(tokenId: string, request: ExportRequest): Promise<ExportResult> {
    const { format, passwd, encAlgo } = request;
    const shown = { tokenId, format, encAlgo, ...masked({ passwd }) };
    const failure = { ...FAILED, exported: '' };
    return this.run('exportCert', shown, failure, () => this.getToken(tokenId).exportCert(request));
  }

  generate(tokenId: string, request: GenerateRequest): Promise<CsrResult> {
    const { format, keyType, keySize, sigAlgo, extractable, options } = request;
    const shown = { tokenId, format, keyType, keySize, sigAlgo, extractable, options };
    const failure = { ...FAILED, csr: '' };
    return this.run('generate', shown, failure, () => this.getToken(tokenId).generate(request));
  }

  encrypt(tokenId: string, request: CryptRequest): Promise<DataResult> {
    // A field added to the request stays out of the log until it is named here.
    const { certId, paddingType, hashAlgo } = request;
    const shown = { tokenId, certId, paddingType, hashAlgo };
    return this.run('encrypt', shown, FAILED_WITH_DATA, () => this.getToken(tokenId).encrypt(request));
  }

  decrypt(tokenId: string, request: CryptRequest): Promise<DataResult> {
    const { certId, paddingType, hashAlgo } = request;
    const shown = { tokenId, certId, paddingType, hashAlgo };
    return this.run('decrypt', shown, FAILED_WITH_DATA, () => this.getToken(tokenId).decrypt(request));
  }

  /** With the token on which the certificate lies, whatever `tokenId` says. */
  sign(tokenId: string, cert: Certificate | undefined, request: SignRequest): Promise<DataResult> {
    const { sigAlgo, format, options } = request;
    const shown = { tokenId, certId: cert?.id, sigAlgo, format, options };
    return this.run('sign', shown, FAILED_WITH_DATA, async () => {
      // Checked inside the work, so that a missing certificate becomes a failed result with this
      // text, like any other error.
      if (!cert) throw new Error(':Failed to find certificate');
      // With `tokenId` "CARDS-0" and a certificate whose own `tokenId` is "CARDS-1", the second
      // token signs, while the log shows the first id.
      return this.getToken(cert.tokenId).sign(request);
    });
  }

  /**
   * The token id comes from the certificate, so the two can't be mismatched by the caller.
   */
  delete({ id, tokenId }: Certificate): Promise<Result> {
    return this.run('delete', { id, tokenId }, FAILED, () => this.getToken(tokenId).deleteCert(id));
  }

  backupToken(tokenId: string, sopin: string, pin: string, pswd: string): Promise<BackupResult> {
    const shown = { tokenId, ...masked({ sopin, pin, pswd }) };
    const failure = { ...FAILED, filename: '', base64: '' };
    return this.run('backupToken', shown, failure, async () => {
      const token = this.getToken(tokenId);
      // Other kinds of token have no backup. For them the prepared failure is the answer, with an
      // empty error text.
      return token instanceof HVLToken ? token.backupToken(sopin, pin, pswd) : failure;
    });
  }

  async restoreToken(tokenId: string, request: RestoreRequest): Promise<RestoreResult> {
    const { sopin, pin, pswd, archive } = request;
    const shown = { tokenId, archive, ...masked({ sopin, pin, pswd }) };
    const result = await this.run('restoreToken', shown, FAILED_WITH_ID, () =>
      operations.restoreToken(this, tokenId, request),
    );
    // By now the operation has finished the post actions and the reload of the certificates, so
    // the windows hear of it last.
    if (result.success) this.sendUpdate();
    return result;
  }

  registerProvider(option: RegistrationOption): Promise<Result> {
    return this.register('registerProvider', option);
  }

  registerToken(option: RegistrationOption): Promise<Result> {
    return this.register('registerToken', option);
  }

  /** Waits only for others of its kind: an installer may wait for the user, and changes nothing on the token. */
  private register(what: 'registerProvider' | 'registerToken', option: RegistrationOption): Promise<Result> {
    const work = () => operations.register(this, what, option);
    // For `registerToken` the lock's name is "TokenManagerLockregisterToken". It differs from
    // `LOCK`, so a login can go on while an installer is open.
    return this.run(what, { option }, FAILED, work, `${this.LOCK}${what}`);
  }

  /** `shown` goes into the log. What `work` throws becomes the error of `failure`. */
  private async run<T extends Result>(
    method: string,
    shown: object,
    failure: T,
    work: () => Promise<T>,
    lockName = this.LOCK,
  ): Promise<T> {
    // Written before the wait, so it tells when the request came, not when its work began. Fields
    // that are undefined, such as an omitted `keyAlgo`, drop out of the JSON.
    log.info(`${method}():${JSON.stringify(shown)}`);
    try {
      // A result with `success` false isn't an exception: it passes through unchanged, with its
      // own error text. Only a throw leads to the catch below.
      const result = await this.lock.acquire(lockName, work);
      log.debug(`${method}():success = ${result.success}, error = ${result.error}`);
      return result;
    } catch (error) {
      log.error(`${method}():Caught Exception = ${Misc.getErrMsg(error)}`);
      // A copy, because the templates are shared between calls. `error` stands last so that it
      // replaces the empty one.
      return { ...failure, error: Misc.getErrMsg(error) };
    }
  }

  /**
   * For work that has no failure result to fill in. It excludes the operations in `run`, because
   * both use the same lock and name.
   */
  private alone<T>(work: () => Promise<T>): Promise<T> {
    return this.lock.acquire(this.LOCK, work);
  }

  private loadAlone(work: () => Promise<void>): Promise<void> {
    // Operations that still hold `LOCK` come here through `load`, hence the separate lock object.
    // One name serves for all key stores, so two different ones don't load at once either.
    return this.loads.acquire('load', work);
  }

  /**
   * Only forgets and releases nothing, so `stop` releases the tokens beforehand. `deviceToken`
   * stays, and so does `moduleNotFoundWarned`, which keeps the log from repeating its warning
   * after a new start.
   */
  private clear(): void {
    this.keystores.clear();
    this.modules.clear();
    this.tokens.clear();
    this.triedAgain.clear();
  }
}

/**
 * Keeps the names and masks the values, ready to be spread into `shown`: `{ pin, newpin }` gives
 * an object with the same two keys. Every PIN or password has to pass through here or
 * `toMaskedString` before it reaches `run`.
 */
function masked(secrets: Record<string, string | undefined>): Record<string, string> {
  return Object.fromEntries(
    Object.entries(secrets).map(([name, secret]) => [name, Misc.toMaskedString(secret)]),
  );
}
