import { KeyTypeStr, UserType } from '../../../common/enums';
import { convertSDKKeyTypeToKeyTypeStr } from '../../../common/key-family';
import type { Result } from '../../../common/result';
import type { GenerateOptions, RegistrationOption } from '../../../common/token-results';
import { CertMgmtService } from '../../certops/cert-mgmt-service';
import { TokenManager } from '../../token/token-manager';
import { TokenMgmtService } from '../../token/token-mgmt-service';
import { answer, type Command, invalidRequest, type Parameter, record, text, withRecord } from './command';

const tokens = () => TokenMgmtService.getInstance();
const certificates = () => CertMgmtService.getInstance();

/** One token, or all. */
export const handleToken: Command = async (parameter) => {
  if (parameter === undefined) return { success: true, error: '', tokens: tokens().getTokens() };
  const { tokenId } = record(parameter);
  return { success: true, error: '', tokens: [tokens().getToken(text(tokenId)).toJSON()] };
};

/** The settings may hold a key store's PIN, which is nobody's business outside. */
export const handleKeyStore: Command = async () => {
  const keystores = TokenManager.getInstance().getKeyStores();
  return { success: true, error: '', keystores: keystores.map((keyStore) => ({ ...keyStore, pin: '' })) };
};

export const handleLogin = withRecord({}, ({ tokenId, userType, pin }) =>
  tokens().login(text(tokenId), toUserType(userType), text(pin)),
);

export const handleLogout = withRecord({}, ({ tokenId, userType }) =>
  tokens().logout(text(tokenId), toUserType(userType)),
);

export const handleChangePIN = withRecord({}, ({ tokenId, pin, newPin }) =>
  tokens().changePIN(text(tokenId), text(pin), text(newPin)),
);

export const handleVerifyPIN = withRecord({}, ({ tokenId, pin }) =>
  tokens().verifyPIN(text(tokenId), text(pin)),
);

export const handleResetPIN = withRecord({ managementKey: '' }, ({ tokenId, sopin, pin, label, keyAlgo }) =>
  tokens().resetPIN(text(tokenId), text(sopin), text(pin), text(label), text(keyAlgo) || undefined),
);

/** Takes no parameter: with one it does nothing. */
export const handleRefresh: Command = async (parameter) =>
  parameter === undefined ? tokens().refresh() : { success: false, error: '' };

export const handleInitToken = withRecord({ tokenId: '' }, ({ tokenId, sopin, pin, label }) =>
  tokens().initToken(text(tokenId), text(sopin), text(pin), text(label)),
);

export const handleBackupToken = withRecord({ filename: '', base64: '' }, ({ tokenId, sopin, pin, pswd }) =>
  tokens().backupToken(text(tokenId), text(sopin), text(pin), text(pswd)),
);

export const handleRestoreToken = withRecord(
  { tokenId: '' },
  ({ tokenId, base64, sopin, pin, pswd, archive }) =>
    tokens().restoreToken(text(tokenId), text(base64), text(sopin), text(pin), text(pswd), Boolean(archive)),
);

export const handleRegisterProvider = withRecord({}, ({ option }) =>
  tokens().registerProvider(text(option) as RegistrationOption),
);

export const handleRegisterToken = withRecord({}, ({ option }) =>
  tokens().registerToken(text(option) as RegistrationOption),
);

export const handleGenerate: Command = async (parameter) => {
  const { tokenId, format, keyType, keySize, sigAlgo, extractable, options } = record(parameter);
  const empty = { csr: '' };
  const family = convertSDKKeyTypeToKeyTypeStr(text(keyType));
  if (family === KeyTypeStr.UNKNOWN) {
    return { success: false, error: `Unsupported key type: ${text(keyType)}`, ...empty };
  }
  if (format !== 'PKCS10') return { success: false, error: 'Invalid Format', ...empty };
  const result = await certificates().generate(
    text(tokenId),
    format,
    family,
    typeof keySize === 'number' ? keySize : text(keySize),
    text(sigAlgo),
    extractable === true,
    options as GenerateOptions | undefined,
  );
  return answer(empty, result);
};

export const handleSign: Command = async (parameter) => {
  const { tokenId, certId, sigAlgo, format, datab64, options } = record(parameter);
  const result = await certificates().sign(
    text(tokenId),
    text(certId),
    text(sigAlgo),
    text(format),
    text(datab64),
    options,
  );
  return answer({ datab64: '' }, result);
};

export const handleEncrypt: Command = async (parameter) => crypt('encrypt', record(parameter));

export const handleDecrypt: Command = async (parameter) => crypt('decrypt', record(parameter));

async function crypt(
  operation: 'encrypt' | 'decrypt',
  { tokenId, certId, paddingType, hashAlgo, datab64 }: Parameter,
): Promise<Result> {
  const request = [text(certId), text(paddingType), text(hashAlgo), text(datab64)] as const;
  return answer({ datab64: '' }, await certificates()[operation](text(tokenId), ...request));
}

/** The user when absent. */
function toUserType(member: unknown): UserType {
  const type = member ?? UserType.USER;
  if (type === UserType.SO || type === UserType.USER || type === UserType.CONTEXT_SPECIFIC) return type;
  throw new Error(invalidRequest());
}
