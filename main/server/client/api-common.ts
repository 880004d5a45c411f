import { randomUUID } from 'node:crypto';
import type { Setting } from '../../../common/configuration';
import { appVersion } from '../../../platform/host';
import { defaultSession } from '../../../platform/network';
import { ConfigManager } from '../../core/config/config-manager';
import { jsonToLogText, toLogText } from '../../core/log-text';
import { Logger } from '../../core/logger';
import { ProxyManager } from '../../core/net/proxy-manager';
import type { Method } from './api-request';
import { callWithDeviceKey, type DeviceKey } from './device-call';
import type { Headers } from './hv-tls-client';
import { callPlain } from './plain-call';

const log = Logger.getLogger('ApiCommon');

const TIMEOUT_SEC = 10;
const MAX_TIMEOUT_SEC = 30;
const HKW_REQ_ID = 'x-hkw-request-id';

export interface CallOptions {
  /** JSON text. */
  input?: string;
  /** True unless said otherwise: with the device certificate. */
  requireAuth?: boolean;
  /** In place of the common ones of the same name. */
  headers?: Headers;
}

/** Without the device certificate. */
export const PLAIN: CallOptions = { requireAuth: false };

/** Calls the web service, with the device certificate or without. Whatever fails throws the text for the user. */
export class ApiCommon {
  constructor(
    private readonly hostUrl: string,
    /** Takes the calls with the device certificate, if the service has an address of its own for them. */
    private readonly clientAuthHostUrl?: string,
    private readonly certInfo?: DeviceKey,
    private readonly clientSettings: Partial<Setting['hvTlsClient']> = {},
  ) {
    log.debug(`constructor():${toLogText({ hostUrl, clientAuthHostUrl, certInfo, clientSettings })}`);
    for (const address of [hostUrl, clientAuthHostUrl]) if (address !== undefined) new URL(address);
  }

  /** @param url path and query, from "/api/v1/" on */
  async callApi(method: Method, url: string, options: CallOptions = {}): Promise<unknown> {
    const { input, requireAuth = true } = options;
    const started = performance.now();
    log.debug(
      `callApi():ENTER ${method}, input=${input && jsonToLogText(input)}, requireAuth=${requireAuth}`,
    );
    await ProxyManager.getInstance().reloadProxy(defaultSession);
    const request = {
      method,
      address: join((requireAuth && this.clientAuthHostUrl) || this.hostUrl, url),
      headers: new Map([...commonHeaders(), ...(options.headers ?? [])]),
      input,
      timeoutSec: boundTimeout(this.clientSettings.timeoutSec),
    };
    const { verbose } = this.clientSettings;
    const result = requireAuth
      ? await callWithDeviceKey(request, this.certInfo, verbose)
      : await callPlain(request);
    log.info(`callApi():elapsed =${(performance.now() - started).toFixed(2)}(ms)`);
    if (log.isSillyEnabled()) log.silly(`callApi():result = ${toLogText(result)}`);
    else log.debug('callApi():result = (turn on silly for full result)');
    return result;
  }
}

/** The base address may end in a slash, as people type it, or name a page's part, as the browser shows it. */
function join(base: string, url: string): string {
  return base.replace(/\/*([?#].*)?$/, '') + url;
}

function commonHeaders(): [name: string, value: string][] {
  const requestId = randomUUID().slice(0, 8);
  log.info(`callApi():HKW request ID=${requestId}`);
  return [
    ['Accept', 'application/json'],
    ['Accept-Charset', 'utf-8'],
    ['Cache-Control', 'no-cache'],
    ['Content-Type', 'application/json'],
    [HKW_REQ_ID, requestId],
    ['User-Agent', `HKW v${appVersion()}`],
    ['Accept-Language', ConfigManager.getInstance().getConfig().setting.locale || 'en-US'],
  ];
}

/** Whole seconds, never 0: that would set no limit at all. */
export function boundTimeout(configured = 0): number {
  // An administrator may have written "30s".
  if (!Number(configured)) {
    log.info(`callApi():timeoutSec = ${TIMEOUT_SEC}s`);
    return TIMEOUT_SEC;
  }
  if (configured > MAX_TIMEOUT_SEC) {
    log.info(`callApi():Configured timeoutSec is too large, will use ${MAX_TIMEOUT_SEC}s instead`);
    return MAX_TIMEOUT_SEC;
  }
  if (configured < 0) {
    log.info('callApi():Configured timeoutSec is 0 or negative, will use 1s instead');
    return 1;
  }
  const seconds = Math.max(1, Math.round(configured));
  log.info(`callApi():timeoutSec = ${seconds}s`);
  return seconds;
}
