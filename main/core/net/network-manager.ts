import type { IncomingMessage } from 'node:http';
import {
  defaultSession,
  isOnline,
  isPage,
  NetError,
  type NetRequest,
  resolveHost,
  toNetError,
  unpacked,
  WaitLimit,
} from '../../../platform/network';
import { t } from '../../locales';
import { NetConnException } from '../errors';
import { Lock } from '../lock';
import { Logger } from '../logger';
import { Manager } from '../manager';
import { Misc } from '../misc';
import { once } from '../once';
import { ERR_KEY_MAP, NET_ERROR_TEXTS, type NetErrorEntry } from './net-errors';
import { answerProxy } from './proxy-login';

const log = Logger.getLogger('NetworkManager');

const LOCKNAME = 'NetworkManager';

/** Far above every list of revoked certificates. */
const MAX_BODY_BYTES = 256 * 1024 * 1024;

export interface FetchRequest {
  url: string;
  method?: string;
  headers?: Record<string, string>;
  /** Text, bytes, or an object that is sent as JSON. */
  body?: unknown;
  /** Seconds to wait for the answer, and then for each next part of it; 0 sets no limit. */
  timeout?: number;
  /** The longest answer that makes sense. */
  maxBytes?: number;
  redirects?: NetRequest['redirects'];
  /** Fails when a page for people comes: hotels and the like put theirs in the place of every answer. */
  isForData?: boolean;
  /** Ends the request before its time. */
  signal?: AbortSignal;
}

export interface FetchResponse {
  status: number;
  statusMessage: string;
  /** Names in lower case. */
  headers: IncomingMessage['headers'];
  data: Uint8Array;
  body: string;
}

/** Makes the program's plain HTTP requests, one at a time. */
export class NetworkManager extends Manager {
  static readonly getInstance = once(() => new NetworkManager());
  private readonly lock = new Lock();

  /** Any status is an answer. A failed connection throws `NetConnException`, both errors with a text for the user. */
  fetch(request: FetchRequest): Promise<FetchResponse> {
    return this.lock.acquire(LOCKNAME, () => this.send(request));
  }

  /** The same beside the others: neither waits for the other's server. */
  fetchAside(request: FetchRequest): Promise<FetchResponse> {
    return this.send(request);
  }

  getNetError(text: string): NetErrorEntry | undefined {
    log.info(`getNetError():error=${text}`);
    return [...ERR_KEY_MAP].find(([key]) => text.includes(key))?.[1];
  }

  /** @param isUpdate the address is that of the update server */
  getNetErrorMsg(text: string, url: string, isUpdate = false): string {
    const address = URL.canParse(url) ? new URL(url) : undefined;
    const hostname = address?.hostname ?? '';
    const protocol = address?.protocol.replace(/:$/, '') ?? '';
    const hostPort = address?.port ? `${hostname}:${address.port}` : hostname;
    log.debug(`getNetErrorMsg():hostname=${hostname}, protocol=${protocol}, hostPort=${hostPort}`);
    const found = this.getNetError(text);
    if (!found) return text;
    const [update, space] = isUpdate ? [t('error.net-error-update'), ' '] : ['', ''];
    return t(NET_ERROR_TEXTS[found.code], { hostname, protocol, hostPort, update, space });
  }

  isOnline(): boolean {
    return isOnline();
  }

  async netDnsLookup(host: string): Promise<string | undefined> {
    const addresses = await resolveHost(host);
    for (const address of addresses) log.info(`netDnsLookup():${host} --> ${address}`);
    return addresses[0];
  }

  async handleResponse(
    response: IncomingMessage,
    maxBytes = MAX_BODY_BYTES,
    onPart = (_bytes: number) => {},
  ): Promise<FetchResponse> {
    const chunks: Buffer[] = [];
    let length = 0;
    for await (const chunk of unpacked(response)) {
      chunks.push(chunk);
      length += chunk.length;
      onPart(chunk.length);
      if (length > maxBytes) {
        response.destroy();
        throw new NetError('ERR_FILE_TOO_BIG');
      }
    }
    const data = Buffer.concat(chunks);
    return {
      status: response.statusCode ?? 0,
      statusMessage: response.statusMessage || 'Unknown',
      headers: response.headers,
      data,
      body: data.toString('utf8'),
    };
  }

  private async send(request: FetchRequest): Promise<FetchResponse> {
    const { url, method = 'GET', headers = {}, body, timeout = 0, maxBytes, redirects, isForData } = request;
    const { signal } = request;
    log.debug(`fetch():url=${url}`);
    if (timeout > 0) log.info(`fetch():Setting timeout to ${timeout} sec`);
    const limit = new WaitLimit(timeout);
    try {
      const response = await defaultSession.request({
        url,
        method,
        signal: signal ? AbortSignal.any([signal, limit.signal]) : limit.signal,
        patienceMs: timeout > 0 ? timeout * 1000 : undefined,
        onLogin: answerProxy,
        redirects,
        ...encodeBody(headers, body),
      });
      limit.renew();
      if (isForData && response.statusCode === 200 && isPage(response)) {
        response.destroy();
        throw new NetError('ERR_INVALID_RESPONSE');
      }
      return await this.handleResponse(response, maxBytes, (bytes) => limit.add(bytes));
    } catch (reason) {
      const error = toNetError(reason, isOnline);
      const isLate = limit.signal.aborted;
      if (isLate) log.error(`fetch():fetch Timeout after ${timeout} sec`);
      throw this.toUserError(isLate ? 'net::ERR_TIMED_OUT' : error.message, url, error);
    } finally {
      limit.end();
    }
  }

  private toUserError(text: string, url: string, cause: Error): Error {
    log.error(`fetch():error event with error = ${text}`);
    if (cause.cause) log.error(`fetch():cause = ${Misc.getErrMsg(cause.cause)}`);
    log.info(`fetch():isonline = ${this.isOnline()}`);
    defaultSession.resolveProxy(url).then(
      (proxy) => log.info(`fetch():Proxy Used while fetch ${proxy}`),
      (error) => log.info(`fetch():Proxy Used while fetch is unknown: ${Misc.getErrMsg(error)}`),
    );
    const message = this.getNetErrorMsg(text, url);
    if (this.getNetError(text)?.isConnErr) return new NetConnException(message, url, { cause });
    log.info(`fetch():error=${message}`);
    return new Error(message, { cause });
  }
}

/** The body's bytes, and its type unless the headers name one. */
function encodeBody(
  headers: Record<string, string>,
  body: unknown,
): { headers: Record<string, string>; body?: Uint8Array } {
  if (body === undefined || body === null) return { headers };
  const [bytes, type] = encodeValue(body);
  const hasType = Object.keys(headers).some((name) => name.toLowerCase() === 'content-type');
  return { headers: hasType ? headers : { ...headers, 'Content-Type': type }, body: bytes };
}

function encodeValue(body: unknown): [bytes: Uint8Array, contentType: string] {
  if (ArrayBuffer.isView(body)) {
    return [new Uint8Array(body.buffer, body.byteOffset, body.byteLength), 'application/octet-stream'];
  }
  if (body instanceof ArrayBuffer) return [new Uint8Array(body), 'application/octet-stream'];
  if (typeof body === 'object') return [Buffer.from(JSON.stringify(body)), 'application/json'];
  return [Buffer.from(String(body)), 'text/plain; charset=utf-8'];
}
