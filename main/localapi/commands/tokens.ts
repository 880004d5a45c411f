import type { TokenCommands } from '../../../common/commands/tokens';
import { KeyTypeStr, UserType } from '../../../common/enums';
import { isRecord } from '../../../common/is-record';
import { convertSDKKeyTypeToKeyTypeStr } from '../../../common/key-family';
import { type DataResult, type GenerateOptions, isRegistrationOption } from '../../../common/token-results';
import type { Unchecked } from '../../../common/unchecked';
import { CertMgmtService } from '../../certops/cert-mgmt-service';
import { currentCaller } from '../../core/caller';
import { TokenManager } from '../../token/token-manager';
import { TokenMgmtService } from '../../token/token-mgmt-service';
import {
  type Handlers,
  invalidRequest,
  optional,
  type Parameter,
  record,
  requireRecord,
  text,
  withRecord,
} from './command';

const tokens = () => TokenMgmtService.getInstance();
const certificates = () => CertMgmtService.getInstance();

const NO_REGISTRATION = { success: false, error: 'invalid operation' } as const;

export const tokenCommands: Handlers<keyof TokenCommands> = {
  async token(parameter) {
    if (parameter === undefined) return { success: true, error: '', tokens: tokens().getTokens() };
    const { tokenId }: Parameter<'token'> = record(parameter);
    return { success: true, error: '', tokens: [tokens().getToken(text(tokenId)).toJSON()] };
  },

  /** The settings may hold a key store's PIN, which is nobody's business outside. */
  async keystore() {
    const keystores = TokenManager.getInstance().getKeyStores();
    return { success: true, error: '', keystores: keystores.map((keyStore) => ({ ...keyStore, pin: '' })) };
  },

  /** Takes no parameter: with one it does nothing. */
  refresh: async (parameter) =>
    parameter === undefined ? tokens().refresh() : { success: false, error: '' },

  login: withRecord({}, ({ tokenId, userType, pin }) =>
    tokens().login(text(tokenId), toUserType(userType), text(pin)),
  ),

  logout: withRecord({}, ({ tokenId, userType }) => tokens().logout(text(tokenId), toUserType(userType))),

  changepin: withRecord({}, ({ tokenId, pin, newPin }) =>
    tokens().changePIN(text(tokenId), text(pin), text(newPin)),
  ),

  verifypin: withRecord({}, ({ tokenId, pin }) => tokens().verifyPIN(text(tokenId), text(pin))),

  async resetpin(parameter) {
    if (!isRecord(parameter)) return { success: false, error: invalidRequest(), managementKey: '' };
    const { tokenId, sopin, pin, label, keyAlgo }: Parameter<'resetpin'> = parameter;
    const algorithm = text(keyAlgo) || undefined;
    const result = await tokens().resetPIN(text(tokenId), text(sopin), text(pin), text(label), algorithm);
    const { success, error, managementKey = '' } = result;
    // Also after a failure: the device may have the new key by then, and nobody could tell it later.
    return { success, error, managementKey };
  },

  initToken: withRecord({ tokenId: '' }, ({ tokenId, sopin, pin, label }) =>
    tokens().initToken(text(tokenId), text(sopin), text(pin), text(label)),
  ),

  backupToken: withRecord({ filename: '', base64: '' }, ({ tokenId, sopin, pin, pswd }) =>
    tokens().backupToken(text(tokenId), text(sopin), text(pin), text(pswd)),
  ),

  restoreToken: withRecord({ tokenId: '' }, ({ tokenId, base64, sopin, pin, pswd, archive }) =>
    tokens().restoreToken(text(tokenId), {
      base64: text(base64),
      sopin: text(sopin),
      pin: text(pin),
      pswd: text(pswd),
      // A page gets none of the user's keys deleted for good, even if he has allowed it.
      archive: Boolean(archive) || currentCaller().kind === 'client',
    }),
  ),

  registerProvider: withRecord({}, async ({ option }) =>
    isRegistrationOption(option) ? tokens().registerProvider(option) : NO_REGISTRATION,
  ),

  registerToken: withRecord({}, async ({ option }) =>
    isRegistrationOption(option) ? tokens().registerToken(option) : NO_REGISTRATION,
  ),

  generate: requireRecord(
    { csr: '' },
    async ({ tokenId, format, keyType, keySize, sigAlgo, extractable, options }) => {
      const family = convertSDKKeyTypeToKeyTypeStr(text(keyType));
      if (family === KeyTypeStr.UNKNOWN) {
        return { success: false, error: `Unsupported key type: ${text(keyType)}` };
      }
      if (format !== 'PKCS10') return { success: false, error: 'Invalid Format' };
      return certificates().generate(text(tokenId), {
        format,
        keyType: family,
        keySize: typeof keySize === 'number' ? keySize : text(keySize),
        sigAlgo: text(sigAlgo),
        extractable: extractable === true,
        options: optional(options, toGenerateOptions),
      });
    },
  ),

  sign: requireRecord(
    { datab64: '' },
    withData(({ tokenId, certId, sigAlgo, format, datab64, options }) =>
      certificates().sign(text(tokenId), {
        certId: text(certId),
        sigAlgo: text(sigAlgo),
        format: text(format),
        datab64: text(datab64),
        options,
      }),
    ),
  ),

  encrypt: requireRecord(
    { datab64: '' },
    withData((parameter) => certificates().encrypt(text(parameter.tokenId), toCryptRequest(parameter))),
  ),

  decrypt: requireRecord(
    { datab64: '' },
    withData((parameter) => certificates().decrypt(text(parameter.tokenId), toCryptRequest(parameter))),
  ),
};

/** The data may be empty, but not missing. */
function withData<P extends { datab64?: unknown }>(work: (parameter: P) => Promise<DataResult>) {
  return async (parameter: P): Promise<DataResult> =>
    typeof parameter.datab64 === 'string'
      ? work(parameter)
      : { success: false, error: invalidRequest(), datab64: '' };
}

const toCryptRequest = ({ certId, paddingType, hashAlgo, datab64 }: Parameter<'encrypt' | 'decrypt'>) => ({
  certId: text(certId),
  paddingType: text(paddingType),
  hashAlgo: text(hashAlgo),
  datab64: text(datab64),
});

function toGenerateOptions(member: unknown): GenerateOptions {
  const options: Unchecked<GenerateOptions> = record(member);
  return {
    keyId: optional(options.keyId, text),
    strongKeyProtection: optional(options.strongKeyProtection, Boolean),
    slot: optional(options.slot, text),
    certRequestInfo: optional(options.certRequestInfo, record),
  };
}

/** The user when absent. */
function toUserType(member: unknown): UserType {
  const type = member ?? UserType.USER;
  if (type === UserType.SO || type === UserType.USER || type === UserType.CONTEXT_SPECIFIC) return type;
  throw new Error(invalidRequest());
}
