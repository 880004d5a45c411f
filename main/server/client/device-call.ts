import { runFor } from '../../core/caller';
import { Lock } from '../../core/lock';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { ProxyManager } from '../../core/net/proxy-manager';
import type { ApiRequest } from './api-request';
import { isCertificateDoubted } from './certificate-refusal';
import { HvTlsClient } from './hv-tls-client';
import { registrations } from './registrations';
import { UnauthorizedError } from './unauthorized-error';

const log = Logger.getLogger('ApiCommon');

/** Where the key lies with which this computer proves itself. */
export interface DeviceKey {
  tokenLabel: string;
  /** CKA_ID in hex. */
  cid: string;
  pin: string;
  /** A file of certificates to trust besides the usual ones, or an empty text. */
  caFilePath: string;
}

/** One call after the other, so that no proxy gets a password that it has refused to the call before. */
const lock = new Lock();

/** The answer's JSON value, which is never empty. */
export async function callWithDeviceKey(
  request: ApiRequest,
  key: DeviceKey | undefined,
  verbose?: boolean,
): Promise<unknown> {
  log.debug('callApi():Auth required, using Device Cert with hvTlsClient');
  if (!key) throw new Error('requireAuth is true but certInfo is not set');
  try {
    return await lock.acquire('device-call', () => send(request, key, verbose));
  } catch (error) {
    log.error(`callApi():Caught Exception during hvTlsClient call: ${error}`);
    if (error instanceof UnauthorizedError) await checkRegistration(key.cid, isEnded);
    else if (isCertificateDoubted(error)) {
      // A gateway has spoken. Unless the registration has ended, its own words say more than a failure to ask.
      const isInForce = await checkRegistration(key.cid, isPlainYes).catch(() => true);
      if (!isInForce) throw new UnauthorizedError();
    }
    throw error;
  }
}

async function send(request: ApiRequest, key: DeviceKey, verbose?: boolean): Promise<unknown> {
  const { method, address, headers, input, timeoutSec: timeout } = request;
  const { hostname: host, pathname, search } = new URL(address);
  const path = pathname + search;
  const client = new HvTlsClient({
    host,
    token: key.tokenLabel,
    cid: key.cid,
    pin: key.pin,
    chain: key.caFilePath,
    verbose,
    proxy: await ProxyManager.getInstance().resolveSessionProxy(address),
    timeout,
  });
  switch (method) {
    case 'GET':
      return client.get(path, headers);
    case 'POST':
      if (!input) throw new Error('POST method requires input');
      return client.post(path, input, headers);
    case 'PUT':
      return client.put(path, input, headers);
    case 'DELETE':
      return client.delete(path, headers);
    default:
      throw new Error(`Unsupported method: ${method satisfies never}`);
  }
}

/** A key that was refused may belong to a registration that the web service has ended, which ends here then. False if so. */
async function checkRegistration(keyId: string, saysEnded: (answer: unknown) => boolean): Promise<boolean> {
  const refused = await registrations.getDeviceSettingByKeyId(keyId);
  const setting = refused && (await registrations.getDeviceSetting(refused.id));
  // Another call may have found out first.
  if (!setting) return false;
  if (!saysEnded(await registrations.isValid(setting.id))) return true;
  log.info('callApi():UnauthorizedError, invalidating DeviceSetting');
  // Not awaited: the refused call may be part of another change of the registrations, which comes first.
  runFor({ kind: 'schedule' }, () => registrations.invalidateDeviceSetting(setting.id)).catch((error) => {
    log.error(`callApi():Failed to end the registration: ${Misc.getErrMsg(error)}`);
  });
  return false;
}

/** Despite the name of the question, a true answer means that the registration is to be dropped. */
const isEnded = Boolean;

/** A gateway that has refused the certificate may also put words of its own in the place of this answer. */
const isPlainYes = (answer: unknown) => answer === true || answer === 'true';
