import type { ProfileInstruction } from '../../../common/cert-profile';
import type { CertificateRecord, ParseResult } from '../../../common/certificate';
import type { UserType } from '../../../common/enums';
import { IPCMessage } from '../../../common/ipc-message';
import type { KeyStoreRecord } from '../../../common/key-store';
import type { TokenRecord } from '../../../common/token';
import type {
  BackupResult,
  DataResult,
  ExportResult,
  ImportOptions,
  ImportResult,
} from '../../../common/token-results';
import { UserInfo } from '../../../common/user-info';
import type { IPCInvoke } from '../ipc-context';
import { Misc } from '../misc';
import { CertDto, parseNames } from '../records/cert-dto';
import { type CertProfile, reviveProfile } from '../records/cert-profile';
import type { SignFormat } from '../records/sign-format';
import { TokenDto } from '../records/token-dto';
import { IPCException } from './ipc-exception';
import type {
  CertOperation,
  CertOperationResult,
  CommandReply,
  DiagnosisInfo,
  ParsedFile,
  ServiceRecord,
  UsableDeviceSetting,
} from './replies';

type Reviver = (key: string, value: unknown) => unknown;

/** Runs the program's commands in the main process. A failed command throws an `IPCException`. */
export class IPCClient {
  private constructor(private readonly invoke: IPCInvoke) {}

  static create(invoker: IPCInvoke | undefined): IPCClient {
    if (!invoker) throw new IPCException('create', 'The given invoker is undefined');
    return new IPCClient(invoker);
  }

  // Tokens

  async getTokens(): Promise<TokenDto[]> {
    const { tokens } = await this.run<{ tokens: TokenRecord[] }>('getTokens', 'token');
    return tokens.map((record) => new TokenDto(record));
  }

  async getKeyStores(): Promise<KeyStoreRecord[]> {
    return (await this.run<{ keystores: KeyStoreRecord[] }>('getKeyStores', 'keystore')).keystores;
  }

  /** Looks at the removable tokens again and opens every token anew. */
  async refreshTokens(): Promise<true> {
    await this.run('refreshTokens', 'refresh');
    return true;
  }

  /** With an empty PIN the main process asks the user for it. */
  login(tokenId: string, userType: UserType, pin: string): Promise<CommandReply> {
    return this.run('login', 'login', { tokenId, userType, pin });
  }

  logout(tokenId: string, userType: UserType): Promise<CommandReply> {
    return this.run('logout', 'logout', { tokenId, userType });
  }

  initToken(
    tokenId: string,
    sopin: string,
    pin: string,
    label: string,
  ): Promise<CommandReply & { tokenId: string }> {
    return this.run('initToken', 'initToken', { tokenId, sopin, pin, label });
  }

  /** `keyAlgo` names the kind of management key that a YubiKey gets. */
  resetPIN(
    tokenId: string,
    sopin: string,
    pin: string,
    label: string,
    keyAlgo?: string,
  ): Promise<CommandReply & { managementKey: string }> {
    return this.run('resetPIN', 'resetpin', { tokenId, sopin, pin, label, keyAlgo });
  }

  backupToken(
    tokenId: string,
    sopin: string,
    pin: string,
    pswd: string,
  ): Promise<CommandReply & BackupResult> {
    return this.run('backupToken', 'backupToken', { tokenId, sopin, pin, pswd });
  }

  /** With `archive` the key store that is replaced is saved first. */
  restoreToken(
    tokenId: string,
    base64: string,
    sopin: string,
    pin: string,
    pswd: string,
    archive: boolean,
  ): Promise<CommandReply & { tokenId: string }> {
    return this.run('restoreToken', 'restoreToken', { tokenId, base64, sopin, pin, pswd, archive });
  }

  // Keys

  /** A new key pair; gives its certificate request as base64. */
  async generate(
    tokenId: string,
    format: 'PKCS10',
    keyType: string,
    keySize: number | string,
    sigAlgo: string,
    extractable: boolean,
    options?: { slot?: string },
  ): Promise<string> {
    const parameter = { tokenId, format, keyType, keySize, sigAlgo, extractable, options };
    return (await this.run<{ csr: string }>('generate', 'generate', parameter)).csr;
  }

  sign(
    tokenId: string,
    certId: string,
    sigAlgo: string,
    format: SignFormat,
    datab64: string,
    options?: { contextb64?: string },
  ): Promise<CommandReply & DataResult> {
    return this.run('sign', 'sign', { tokenId, certId, sigAlgo, format, datab64, options });
  }

  encrypt(
    tokenId: string,
    certId: string,
    paddingType: string,
    hashAlgo: string,
    datab64: string,
  ): Promise<CommandReply & DataResult> {
    return this.run('encrypt', 'encrypt', { tokenId, certId, paddingType, hashAlgo, datab64 });
  }

  decrypt(
    tokenId: string,
    certId: string,
    paddingType: string,
    hashAlgo: string,
    datab64: string,
  ): Promise<CommandReply & DataResult> {
    return this.run('decrypt', 'decrypt', { tokenId, certId, paddingType, hashAlgo, datab64 });
  }

  // Certificates

  getCertificates(): Promise<CertDto[]> {
    return this.certificates('getCertificates');
  }

  async getCertificateById(id: string): Promise<CertDto | null> {
    return (await this.certificates('getCertificateById', { id }))[0] ?? null;
  }

  async getCertificateBySpkiHash(spkiHash: string): Promise<CertDto | null> {
    return (await this.certificates('getCertificateBySpkiHash', { spkiHash }))[0] ?? null;
  }

  /** Reads a certificate or key file. A file that can't be read is an answer, not an exception. */
  async parseFile(datab64: string, password = ''): Promise<ParsedFile> {
    type Reply = CommandReply & ParseResult;
    const reply = await this.exchange<Reply>('parseFile', 'parseFile', { datab64, password });
    return { ...reply, certs: (reply.certs ?? []).map(parseNames) };
  }

  /** `importCA` holds the serials of the CA certificates to take along. */
  importCert(
    tokenId: string,
    format: string,
    datab64: string,
    passwd: string,
    importCA: string[],
    extractable: boolean,
    options?: ImportOptions,
  ): Promise<CommandReply & ImportResult> {
    const parameter = { tokenId, format, datab64, passwd, importCA, extractable, options };
    return this.run('importCert', 'importCert', parameter);
  }

  async exportCert(
    tokenId: string,
    certId: string,
    format: 'PKCS12' | 'GLCK',
    passwd: string,
    importCA: string[],
    encAlgo?: string,
  ): Promise<CommandReply & ExportResult> {
    if (encAlgo && encAlgo !== 'AES-256-CBC' && encAlgo !== 'DES-EDE3-CBC') {
      throw new IPCException('exportCert', `Unsupported encAlgo: ${encAlgo}`);
    }
    return this.run('exportCert', 'exportCert', { tokenId, format, certId, passwd, importCA, encAlgo });
  }

  /** Deletes the keys with it. */
  async deleteCert(tokenId: string, certId: string): Promise<true> {
    await this.run('deleteCert', 'deleteCert', { tokenId, certId });
    return true;
  }

  /** No command imports a key alone. */
  async importKey(_tokenId: string, _format: string, _datab64: string, _passwd: string): Promise<false> {
    return false;
  }

  // Certificate profiles

  async certProfile(profileId: string, forceRefresh = false): Promise<CertProfile> {
    const parameter = { profileId, forceRefresh };
    type Reply = { certProfile: CertProfile };
    return (await this.run<Reply>('certProfile', 'certProfile', parameter, reviveProfile)).certProfile;
  }

  async certProfiles(forceRefresh = false): Promise<{ profiles: CertProfile[]; lastRefresh?: Date }> {
    type Reply = { certProfiles: CertProfile[]; lastRefresh?: string };
    const reply = await this.run<Reply>('certProfiles', 'certProfile', { forceRefresh }, reviveProfile);
    const lastRefresh = reply.lastRefresh ? new Date(reply.lastRefresh) : undefined;
    return { profiles: reply.certProfiles, lastRefresh };
  }

  async profileInstructions(profileId: string, deviceId?: string): Promise<ProfileInstruction[]> {
    type Reply = { instructions: ProfileInstruction[] };
    const parameter = { profileId, deviceId };
    return (await this.run<Reply>('profileInstructions', 'profileInstructions', parameter)).instructions;
  }

  /** `nvp` holds what the user typed, by field id. Only the operation "enroll" has a result. */
  async enroll(
    operation: CertOperation,
    profileId: string,
    tokenId = '',
    csr = '',
    nvp?: ReadonlyMap<string, string>,
    tncAccepted = false,
  ): Promise<CertOperationResult | undefined> {
    const parameter = { operation, profileId, tokenId, csr, nvp: toPairs(nvp), tncAccepted };
    return this.operate('enroll', parameter);
  }

  async renew(
    operation: CertOperation,
    profileId: string,
    tokenId: string,
    hksCertId: string,
    csr = '',
    nvp?: ReadonlyMap<string, string>,
    tncAccepted = false,
  ): Promise<CertOperationResult | undefined> {
    const parameter = { operation, profileId, tokenId, hksCertId, csr, tncAccepted };
    return this.operate('renew', nvp ? { ...parameter, nvp: toPairs(nvp) } : parameter);
  }

  recover(
    operation: CertOperation,
    profileId: string,
    tokenId: string,
    hksCertId: string,
  ): Promise<CertOperationResult | undefined> {
    return this.operate('recover', { operation, profileId, tokenId, hksCertId });
  }

  resume(
    operation: CertOperation,
    profileId: string,
    tokenId: string,
    hksCertId: string,
  ): Promise<CertOperationResult | undefined> {
    return this.operate('resume', { operation, profileId, tokenId, hksCertId });
  }

  postscript(tokenId: string, certId: string, scriptConfig: object, options?: object): Promise<CommandReply> {
    return this.run('postscript', 'postscript', { tokenId, certId, scriptConfig, options });
  }

  // Accounts

  /** The answer has a `url` when the browser couldn't be opened. */
  signin(
    type: 'sso',
    hostUrl: string,
    systemType: string | undefined,
    accountId: string,
    domain?: string,
  ): Promise<CommandReply & { url?: string }> {
    return this.run('signin', 'signin', { type, hostUrl, systemType, accountId, domain });
  }

  syncUser(userId: string): Promise<CommandReply & { url?: string }> {
    return this.run('syncUser', 'syncUser', { userId });
  }

  signOut(userId: string): Promise<CommandReply> {
    return this.run('signOut', 'signOut', { userId });
  }

  async getUserInfos(): Promise<UserInfo[]> {
    const { userInfos } = await this.run<{ userInfos: object[] }>('getUserInfos', 'userInfo');
    return userInfos.map((record) => UserInfo.cast(record));
  }

  /** The registrations of this computer that can be used now. */
  async deviceSetting(): Promise<UsableDeviceSetting[]> {
    type Setting = Omit<UsableDeviceSetting, 'cert'> & { cert: CertificateRecord };
    type Reply = { deviceSettings: Setting[]; tokenId: string };
    const { deviceSettings, tokenId } = await this.run<Reply>('deviceSetting', 'deviceSetting');
    return deviceSettings.map((setting) => ({ ...setting, cert: new CertDto({ ...setting.cert, tokenId }) }));
  }

  /** The main process doesn't know this command, so it always fails. */
  clientPolicies(): Promise<CommandReply> {
    return this.run('clientPolicies', 'clientPolicy');
  }

  // The program

  async getClientVersion(): Promise<string> {
    return (await this.run<{ version?: string }>('getClientVersion', 'hello')).version || 'unknown';
  }

  async getServices(): Promise<ServiceRecord[]> {
    return (await this.run<{ services: ServiceRecord[] }>('getServices', 'service')).services;
  }

  /** Loads the dashboard's page anew. */
  async reload(): Promise<true> {
    await this.run('reload', 'reload');
    return true;
  }

  /** Runs the action that a notice offers. */
  action(id: string): Promise<CommandReply> {
    return this.run('action', 'action', { id });
  }

  async localInfo(localInfoType: 'SID' | 'DomainName'): Promise<string> {
    return (await this.run<{ info: string }>('localInfo', 'localInfo', { localInfoType })).info;
  }

  async getDiagnosticsData(): Promise<DiagnosisInfo> {
    type Reply = { diagnosisInfo: DiagnosisInfo };
    return (await this.run<Reply>('getDiagnosticsData', 'diagnostics/data')).diagnosisInfo;
  }

  async createDiagnosticsArchive(parameter: { zippwd: string; issueDateTime: string }): Promise<true> {
    await this.run('createDiagnosticsArchive', 'diagnostics/archive', parameter);
    return true;
  }

  private async certificates(where: string, parameter?: object): Promise<CertDto[]> {
    type Reply = { certificates: CertificateRecord[] };
    const { certificates } = await this.run<Reply>(where, 'certificate', parameter);
    return certificates.map((record) => new CertDto(record));
  }

  private async operate(command: string, parameter: object): Promise<CertOperationResult | undefined> {
    return (await this.run<{ result?: CertOperationResult }>(command, command, parameter)).result;
  }

  private async run<T>(
    where: string,
    command: string,
    parameter?: object,
    revive?: Reviver,
  ): Promise<CommandReply & T> {
    const reply = await this.exchange<CommandReply & T>(where, command, parameter, revive);
    if (reply.success) return reply;
    const { errorCode } = reply as { errorCode?: string };
    throw new IPCException(where, reply.error ?? '', errorCode || undefined);
  }

  /** Sends one command. Parameters and replies can hold secrets: neither is ever logged. */
  private async exchange<T>(
    where: string,
    command: string,
    parameter?: object,
    revive?: Reviver,
  ): Promise<T> {
    console.debug(`IPCClient.${where}():ENTER`);
    try {
      // Several commands mean something else as soon as there is a parameter, so an absent one stays out.
      const text = JSON.stringify({ command: `/api/v1/${command}`, parameter });
      const message = IPCMessage.create('Dashboard', { type: 'Command', command: text }, 'command');
      const reply = await this.invoke<{ result: string }>(message);
      if (!reply.success || !reply.data) throw new IPCException(where, reply.error ?? '');
      return JSON.parse(reply.data.result, revive);
    } catch (error) {
      if (error instanceof IPCException) throw error;
      throw new IPCException(where, Misc.getErrMsg(error), undefined, { cause: error });
    } finally {
      console.debug(`IPCClient.${where}():LEAVE`);
    }
  }
}

const toPairs = (map: ReadonlyMap<string, string> = new Map()) => JSON.stringify([...map]);
