import type { UserType } from '../../../common/enums';
import type { GenerateOptions, SignOptions } from '../../../common/token-results';
import type { SignFormat } from '../records/sign-format';
import { TokenDto } from '../records/token-dto';
import type { CommandRunner } from './command-runner';

/** Tokens and their keys. */
export const tokenCalls = (commands: CommandRunner) => ({
  async getTokens() {
    const { tokens } = await commands.run('getTokens', 'token');
    return tokens.map((record) => new TokenDto(record));
  },

  async getKeyStores() {
    return (await commands.run('getKeyStores', 'keystore')).keystores;
  },

  /** Looks at the removable tokens again and opens every token anew. */
  async refreshTokens() {
    await commands.run('refreshTokens', 'refresh');
    return true;
  },

  /** With an empty PIN the main process asks the user for it. */
  login: (tokenId: string, userType: UserType, pin: string) =>
    commands.run('login', 'login', { tokenId, userType, pin }),

  logout: (tokenId: string, userType: UserType) => commands.run('logout', 'logout', { tokenId, userType }),

  initToken: (tokenId: string, sopin: string, pin: string, label: string) =>
    commands.run('initToken', 'initToken', { tokenId, sopin, pin, label }),

  /**
   * `keyAlgo` names the kind of management key that a YubiKey gets. Gives the reply of a failure too: the device may have
   * the new key by then.
   */
  resetPIN: (tokenId: string, sopin: string, pin: string, label: string, keyAlgo?: string) =>
    commands.exchange('resetPIN', 'resetpin', { tokenId, sopin, pin, label, keyAlgo }),

  backupToken: (tokenId: string, sopin: string, pin: string, pswd: string) =>
    commands.run('backupToken', 'backupToken', { tokenId, sopin, pin, pswd }),

  /** With `archive` the key store that is replaced is saved first. */
  restoreToken: (
    tokenId: string,
    base64: string,
    sopin: string,
    pin: string,
    pswd: string,
    archive: boolean,
  ) => commands.run('restoreToken', 'restoreToken', { tokenId, base64, sopin, pin, pswd, archive }),

  /** A new key pair; gives its certificate request as base64. */
  async generate(
    tokenId: string,
    format: 'PKCS10',
    keyType: string,
    keySize: number | string,
    sigAlgo: string,
    extractable: boolean,
    options?: GenerateOptions,
  ) {
    const parameter = { tokenId, format, keyType, keySize, sigAlgo, extractable, options };
    return (await commands.run('generate', 'generate', parameter)).csr;
  },

  sign: (
    tokenId: string,
    certId: string,
    sigAlgo: string,
    format: SignFormat,
    datab64: string,
    options?: SignOptions,
  ) => commands.run('sign', 'sign', { tokenId, certId, sigAlgo, format, datab64, options }),

  encrypt: (tokenId: string, certId: string, paddingType: string, hashAlgo: string, datab64: string) =>
    commands.run('encrypt', 'encrypt', { tokenId, certId, paddingType, hashAlgo, datab64 }),

  decrypt: (tokenId: string, certId: string, paddingType: string, hashAlgo: string, datab64: string) =>
    commands.run('decrypt', 'decrypt', { tokenId, certId, paddingType, hashAlgo, datab64 }),
});
