import { isRecord } from '../../../common/is-record';
import type { TextKey } from '../../../common/text-key';
import { currentCaller } from '../../core/caller';
import { Logger } from '../../core/logger';
import { type FetchResponse, NetworkManager } from '../../core/net/network-manager';
import { t } from '../../locales';
import type { ApiRequest } from './api-request';

const log = Logger.getLogger('ApiCommon');

/** As much as the TLS client program takes. */
const MAX_ANSWER_BYTES = 20 * 1024 * 1024;

const STATUS_TEXTS: Record<number, TextKey> = {
  401: 'error.hkw-web.unauthorized',
  404: 'error.hkw-web.not-found',
  503: 'error.hkw-web.service-unavailable',
  407: 'error.hkw-web.proxy-auth',
};

/** The answer's JSON value, or its text when it is no JSON. Only the status 200 is success. */
export async function callPlain(request: ApiRequest): Promise<unknown> {
  log.debug('callApi():Auth not required, using fetch');
  const { status, result } = await fetchResult(request);
  log.debug(`callApi():response.status = ${status}`);
  if (status === 200) return result;
  const message = isRecord(result) && result.message ? String(result.message) : undefined;
  log.error(`Connection error=${message}`);
  throw new Error(message ?? describeStatus(status));
}

/** For an answer that doesn't say itself what is wrong. */
export function describeStatus(status: number): string {
  return t(STATUS_TEXTS[status] ?? 'error.hkw-web.default-response-error', { status });
}

async function fetchResult(request: ApiRequest): Promise<{ status: number; result: unknown }> {
  const { address: url, method, headers, input: body, timeoutSec: timeout } = request;
  try {
    const response = await NetworkManager.getInstance().fetch({
      url,
      method,
      headers: Object.fromEntries(headers),
      body,
      timeout,
      maxBytes: MAX_ANSWER_BYTES,
      redirects: 'secured',
      isForData: true,
      signal: currentCaller().stop,
    });
    return { status: response.status, result: parseBody(response) };
  } catch (error) {
    log.error(`callApi():Caught Exception during fetch: ${error}`);
    throw error;
  }
}

function parseBody({ headers, body }: FetchResponse): unknown {
  const isJson = headers['content-type']?.includes('application/json');
  if (!isJson || body === '') return body;
  try {
    return JSON.parse(body);
  } catch (error) {
    throw new Error(t('error.hkw-web.resp-not-json'), { cause: error });
  }
}
