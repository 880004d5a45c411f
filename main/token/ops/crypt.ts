import type { DataResult } from '../../../common/token-results';
import { MechanismEnum, RsaMgf } from '../../../platform/cryptoki/constants';
import type { MechanismType } from '../../../platform/cryptoki/mechanism-record';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { t } from '../../locales';
import type { Crypto } from '../../pkcs11/crypto';
import { RsaOaepParams } from '../../pkcs11/params';
import type { Certificate } from '../../pki/certificate';
import type { BaseToken } from '../base-token';
import type { CryptRequest } from '../requests';
import { confirmPin } from './confirm-pin';
import { findKeyObject, requireLogin, runLocked } from './locked-work';

const log = Logger.getLogger('BaseToken');

const OAEP = 'RSAES-OAEP';

const OAEP_PARAMS = new Map([
  ['SHA1', new RsaOaepParams(MechanismEnum.SHA1, RsaMgf.MGF1_SHA1)],
  ['SHA256', new RsaOaepParams(MechanismEnum.SHA256, RsaMgf.MGF1_SHA256)],
  ['SHA384', new RsaOaepParams(MechanismEnum.SHA384, RsaMgf.MGF1_SHA384)],
  ['SHA512', new RsaOaepParams(MechanismEnum.SHA512, RsaMgf.MGF1_SHA512)],
]);

export function encrypt(token: BaseToken, request: CryptRequest): Promise<DataResult> {
  const { paddingType, hashAlgo } = request;
  return crypt(token, 'encrypt', request, async (data, crypto, certificate) => {
    const key = await findKeyObject(token, crypto, 'public', certificate);
    const mechanism = chooseMechanism(paddingType, hashAlgo, 'encipher');
    return crypto.session.createCipher(mechanism, key).once(data);
  });
}

export function decrypt(token: BaseToken, request: CryptRequest): Promise<DataResult> {
  const { paddingType, hashAlgo } = request;
  return crypt(token, 'decrypt', request, async (data, crypto, certificate) => {
    await requireLogin(token, 'decrypt');
    const key = await findKeyObject(token, crypto, 'private', certificate);
    const mechanism = chooseMechanism(paddingType, hashAlgo, 'decipher');
    const decipher = crypto.session.createDecipher(mechanism, key);
    if (token.keyStoreType === 'HWToken') await confirmPin(crypto, key, decipher);
    return decipher.once(data);
  });
}

/** Throws only for OAEP without a hash. */
async function crypt(
  token: BaseToken,
  method: string,
  { certId, paddingType, hashAlgo, datab64 }: CryptRequest,
  work: (data: Buffer, crypto: Crypto, certificate: Certificate) => Promise<Buffer>,
): Promise<DataResult> {
  log.info(`${method}():certId = ${certId}, paddingType = ${paddingType}, hashAlgo = ${hashAlgo}`);
  if (paddingType === OAEP && !hashAlgo) throw new Error(`Hash algorithm is required for ${OAEP}`);
  const failed = (error: string) => ({ success: false, error, datab64: '' });
  const certificate = token.certificates.get(certId);
  if (!certificate) return failed(t('error.cert-not-exist'));
  const { crypto } = token;
  if (!crypto) return failed('Failed to find crypto');

  const { value, error } = await runLocked(token, method, async () =>
    // Decoded before any operation starts: an error in between would leave it open.
    work(Buffer.from(Misc.base64ToUint8Array(datab64)), crypto, certificate),
  );
  return value ? { success: true, error: '', datab64: value.toString('base64') } : failed(error);
}

function chooseMechanism(paddingType: string, hashAlgo: string, operation: string): MechanismType {
  if (paddingType !== OAEP) return MechanismEnum.RSA_PKCS;
  const params = OAEP_PARAMS.get(hashAlgo.toUpperCase());
  if (!params) throw new Error(`:Failed to create ${operation} object`);
  return { name: MechanismEnum.RSA_PKCS_OAEP, params };
}
