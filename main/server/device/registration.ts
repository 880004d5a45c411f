import type { AuthSetting, DeviceSetting } from '../../../common/device-setting';
import type { Result } from '../../../common/result';
import type { DeviceRegistration, SignInProof } from '../../../common/web-service';
import { toLogText } from '../../core/log-text';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { t } from '../../locales';
import type { Certificate } from '../../pki/certificate';
import { HkwWebClient } from '../client/hkw-web-client';
import {
  discardKey,
  findDeviceCertificate,
  importCert,
  isIssuedFor,
  type NewKey,
  takeKey,
} from './device-key';
import type { DeviceManager } from './device-manager';
import { checkExpired } from './expiry';
import { deviceToken, finishReplacements, readSettings, saveDeviceSetting } from './settings';

const log = Logger.getLogger('DeviceManager');

export interface RegisterParameters extends SignInProof {
  hostUrl: string;
  authSetting: AuthSetting;
  /** The registration for which the user has signed in again. */
  previousDeviceId?: string;
}

export interface RegistrationResult extends Result {
  /** As it was stored. */
  deviceSetting?: DeviceSetting;
}

/** Sends the request for a certificate to the web service. `keyId` is that of the device key just made. */
export type IssueCert = (csr: string, keyId: string) => Promise<DeviceRegistration | undefined>;

type CompleteAnswer = DeviceRegistration & Required<Pick<DeviceRegistration, 'deviceCert' | 'certType'>>;

interface Issued {
  answer: CompleteAnswer;
  certificate: Certificate;
  /** A registration that comes back. It goes on with the key and the certificate that it has. */
  existing?: DeviceSetting;
}

/** Registers this computer for the user who has just signed in. */
export async function register(
  manager: DeviceManager,
  { hostUrl, authSetting, previousDeviceId, accessToken, oauth2HybridRequest }: RegisterParameters,
): Promise<RegistrationResult> {
  const proof = { accessToken: Misc.toMaskedString(accessToken ?? ''), state: oauth2HybridRequest?.state };
  log.debug(`register():${toLogText({ hostUrl, authSetting, previousDeviceId, ...proof })}`);
  return manager.lock.acquire(manager.LOCKNAME, async () => {
    await finishReplacements();
    const settings = [...(await readSettings()).values()];
    const existingDeviceIds = settings
      .filter((setting) => !checkExpired(setting) && !setting.valid)
      .map(({ id }) => id);
    const expired = settings.filter((setting) => checkExpired(setting) && setting.valid);

    const result = await registerCommon(
      hostUrl,
      authSetting,
      (csr, deviceKeyId) => {
        const request = { csr, deviceKeyId, existingDeviceIds, accessToken, oauth2HybridRequest };
        return new HkwWebClient(hostUrl).device.create(request);
      },
      (userId) => {
        const ids = expired.filter((setting) => setting.userId === userId).map(({ id }) => id);
        return ids.length > 0 || !previousDeviceId ? ids : [previousDeviceId];
      },
    );
    if (result.success) void manager.triggerCacheRefresh();
    else log.error(`register():Failed to issue device cert ${toLogText(result)}`);
    return result;
  });
}

/**
 * Makes a device key, has the web service certify it and stores the registration. Until that last step nothing
 * has changed; with it the registrations that `findReplaced` names for the user have ended.
 */
export async function registerCommon(
  hostUrl: string,
  authSetting: AuthSetting,
  issueCert: IssueCert,
  findReplaced: (userId: string | undefined) => string[] = () => [],
): Promise<RegistrationResult> {
  let key: NewKey;
  try {
    key = await takeKey();
  } catch (error) {
    log.error(`registerCommon():Failed to generate the request: ${Misc.getErrMsg(error)}`);
    return failed(t('error.csr-gen.csr-generation-failed'));
  }
  const { keyId } = key;

  let issued: Issued;
  try {
    issued = await certify(key, issueCert);
  } catch (error) {
    // Each try makes a key of its own, and some are repeated for weeks.
    await discardKey(keyId);
    return failed(Misc.getErrMsg(error));
  }
  const { answer, certificate, existing } = issued;
  if (existing) await discardKey(keyId);

  const setting = existing ?? toDeviceSetting(answer, certificate, { keyId, hostURL: hostUrl, authSetting });
  const replaces = findReplaced(setting.userId).filter((id) => id !== setting.id);
  const deviceSetting: DeviceSetting = { ...setting, valid: true, ...(replaces.length > 0 && { replaces }) };
  const { success, error } = await saveDeviceSetting(deviceSetting);
  if (!success) return failed(error);
  // What fails here counts already, and is done with the next registration.
  await finishReplacements().catch((error) => log.warn(`registerCommon():${Misc.getErrMsg(error)}`));
  delete deviceSetting.replaces;
  return { success: true, error: '', deviceSetting };
}

/** Brings the key's certificate onto the token. Throws the text for the user. */
async function certify({ keyId, csr }: NewKey, issueCert: IssueCert): Promise<Issued> {
  const answer = check(await issueCert(csr, keyId));
  const certificate = await findDeviceCertificate(answer.certType, answer.deviceCert);
  const existing = await deviceToken().getDeviceSetting(answer.id);
  if (!isIssuedFor(csr, certificate) && !(existing && existing.certb64 === certificate.pem)) {
    throw new Error('The device certificate was issued for another key');
  }
  if (!existing) {
    // Alone: whatever else the answer holds wasn't looked at.
    const imported = await importCert('X509', certificate.pem);
    if (!imported.success) throw new Error(imported.error);
  }
  return { answer, certificate, existing };
}

const failed = (error: string): RegistrationResult => ({ success: false, error });

function check(answer: DeviceRegistration | undefined): CompleteAnswer {
  log.info(`registerCommon():${toLogText(answer)}`);
  if (!answer?.id) throw new Error('No response from HKW-Web create device API');
  const { deviceCert, certType } = answer;
  if (!deviceCert) throw new Error('There is no cert in the response');
  if (!certType) throw new Error('There is no certType in the response');
  if (!['PKCS7', 'X509'].includes(certType)) throw new Error('PKCS7 or X509 is supported for certType');
  return { ...answer, deviceCert, certType };
}

function toDeviceSetting(
  { id, userId, createdAt }: DeviceRegistration,
  cert: Certificate,
  made: Pick<DeviceSetting, 'keyId' | 'hostURL' | 'authSetting'>,
): DeviceSetting {
  return {
    id,
    ...made,
    certb64: cert.pem,
    cert,
    userId: userId ?? '',
    clientAuthHost: made.authSetting.clientAuthHost,
    valid: true,
    createdAt: createdAt ?? null,
    updatedAt: '',
  };
}
