import { randomBytes } from 'node:crypto';
import * as pkijs from 'pkijs';
import type { DeviceSetting } from '../../../common/device-setting';
import { KeyTypeStr } from '../../../common/enums';
import type { Result } from '../../../common/result';
import type { DeviceRegistration } from '../../../common/web-service';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { t } from '../../locales';
import type { Certificate } from '../../pki/certificate';
import { removeHeader } from '../../pki/pem';
import type { DeviceToken } from '../../token/kinds/device-token';
import { removeKeys } from '../../token/ops/keys-in-place';
import { deviceToken } from './settings';

const log = Logger.getLogger('DeviceManager');

type Format = NonNullable<DeviceRegistration['certType']>;

export interface NewKey {
  /** In hex. */
  keyId: string;
  /** The certificate request for it. */
  csr: string;
}

/** Keys that wait for a registration, by the token that holds them. */
const waitingKeys = new WeakMap<DeviceToken, Promise<NewKey>>();

/** Makes the key of the next registration beforehand. That takes seconds, which the user spends in the browser. */
export async function prepareKey(): Promise<void> {
  const token = deviceToken();
  const key = waitingKeys.get(token) ?? makeKey();
  waitingKeys.set(token, key);
  await key.catch((error) => {
    log.warn(`prepareKey():${Misc.getErrMsg(error)}`);
    waitingKeys.delete(token);
  });
}

export async function takeKey(): Promise<NewKey> {
  const token = deviceToken();
  const key = waitingKeys.get(token) ?? makeKey();
  waitingKeys.delete(token);
  return key;
}

async function makeKey(): Promise<NewKey> {
  const keyId = randomBytes(32).toString('hex');
  return { keyId, csr: await generateCsr(keyId) };
}

/** Removes a key that has got no certificate. Never throws: one that stays does no harm. */
export async function discardKey(keyId: string): Promise<void> {
  try {
    const token = deviceToken();
    await token.withLogin(() => removeKeys(token, Buffer.from(keyId, 'hex')));
  } catch (error) {
    log.warn(`discardKey():${Misc.getErrMsg(error)}`);
  }
}

/** Makes the key pair of a new registration. Gives the certificate request for it: base64 of the DER. */
export async function generateCsr(keyId: string): Promise<string> {
  const token = deviceToken();
  return token.withLogin(async (login) => {
    if (!login.success) throw new Error(login.error);
    const { success, error, csr } = await token.generate({
      format: 'PKCS10',
      keyType: KeyTypeStr.RSA,
      keySize: '4096',
      sigAlgo: 'sha256WithRsaEncryption',
      extractable: false,
      options: { keyId },
    });
    if (!success) throw new Error(error);
    return csr;
  });
}

/** Puts the certificate of a registration beside its key. */
export async function importCert(format: Format, pem: string): Promise<Result> {
  const token = deviceToken();
  return token.withLogin(async (login) => {
    if (!login.success) return { success: false, error: t('error.token-logon-failed') };
    const { success, error } = await token.importCert({
      format,
      datab64: removeHeader(pem),
      passwd: await token.userPin(),
      extractable: false,
    });
    if (success) return { success, error: '' };
    log.error(`importCert():${error}`);
    return { success, error: t('error.import-cert-failed') };
  });
}

/** The computer's own certificate in what the web service has sent. */
export async function findDeviceCertificate(format: Format, pem: string): Promise<Certificate> {
  const { eeCerts } = await deviceToken().processCaAndEeCerts(format, removeHeader(pem));
  const [certificate] = eeCerts;
  if (!certificate) throw new Error('No EndEntity Cert found');
  return certificate;
}

export function isIssuedFor(
  csr: string,
  { subjectPublicKeyInfo }: Certificate | DeviceSetting['cert'],
): boolean {
  const request = pkijs.CertificationRequest.fromBER(Misc.base64ToUint8Array(csr));
  const issued = pkijs.PublicKeyInfo.fromBER(Misc.base64ToUint8Array(subjectPublicKeyInfo));
  return Buffer.from(keyBytes(request.subjectPublicKeyInfo)).equals(keyBytes(issued));
}

const keyBytes = ({ subjectPublicKey }: pkijs.PublicKeyInfo) => subjectPublicKey.valueBlock.valueHexView;
