import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { ProxyManager } from '../../core/net/proxy-manager';
import type { ApiRequest } from './api-request';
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

interface DeviceCallOptions {
  verbose?: boolean;
  holdsRegistrations: boolean;
}

/** The answer's JSON value, which is never empty. */
export async function callWithDeviceKey(
  request: ApiRequest,
  key: DeviceKey | undefined,
  { verbose, holdsRegistrations }: DeviceCallOptions,
): Promise<unknown> {
  const { address, timeoutSec: timeout } = request;
  log.debug('callApi():Auth required, using Device Cert with hvTlsClient');
  if (!key) throw new Error('requireAuth is true but certInfo is not set');
  const client = new HvTlsClient({
    host: new URL(address).hostname,
    token: key.tokenLabel,
    cid: key.cid,
    pin: key.pin,
    chain: key.caFilePath,
    verbose,
    proxy: await ProxyManager.getInstance().resolveSessionProxy(address),
    timeout,
  });
  try {
    return await send(client, request);
  } catch (error) {
    log.error(`callApi():Caught Exception during hvTlsClient call: ${error}`);
    if (error instanceof UnauthorizedError) {
      const check = checkRegistration(key.cid);
      // Who holds the lock would wait for itself: then the check goes on alone, once the lock is free.
      if (holdsRegistrations) check.catch(reportFailedCheck);
      else await check;
    }
    throw error;
  }
}

function send(client: HvTlsClient, { method, address, headers, input }: ApiRequest): Promise<unknown> {
  const { pathname, search } = new URL(address);
  const path = pathname + search;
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

/** A key that was refused may belong to a registration that the web service has ended. */
async function checkRegistration(keyId: string): Promise<void> {
  const refused = await registrations.getDeviceSettingByKeyId(keyId);
  const setting = refused && (await registrations.getDeviceSetting(refused.id));
  if (!setting || !isEnded(await registrations.isValid(setting.id))) return;
  log.info('callApi():UnauthorizedError, invalidating DeviceSetting');
  registrations.invalidateDeviceSetting(setting.id).catch(reportFailedCheck);
}

/** Despite the name of the question, a true answer means that the registration is to be dropped. */
function isEnded(answer: unknown): boolean {
  return Boolean(answer);
}

function reportFailedCheck(error: unknown): void {
  log.error(`callApi():Failed to check the registration: ${Misc.getErrMsg(error)}`);
}
