import type { IncomingMessage } from 'node:http';
import { NetError } from './net-error';

export interface Credentials {
  userName: string;
  password: string;
}

export interface LoginRequest {
  isProxy: boolean;
  host: string;
  port: number;
  /** The authentication that is asked for, such as 'Basic realm="office"'. */
  challenge: string;
  /** The request came with credentials already. */
  isRefused: boolean;
}

export interface NetRequest {
  url: string;
  method?: string;
  headers?: Record<string, string>;
  body?: Uint8Array;
  signal?: AbortSignal;
  /** After which time `signal` comes when there is no answer. */
  patienceMs?: number;
  /**
   * What a request may become that the answer sends elsewhere: the same as in a browser unless given. "secured" also
   * sends it on as it is when the host itself wants it encrypted; with "none" the answer stands.
   */
  redirects?: 'secured' | 'none';
  /** Through no proxy, as for the script that names them. */
  isDirect?: boolean;
  /**
   * Asked whenever a proxy or a server wants credentials, again when it refused them. Without an answer the
   * refusal stands; an error fails the request.
   */
  onLogin?: (login: LoginRequest) => Credentials | undefined;
}

/** What changes for the next request, if the answer sends it elsewhere. */
export function redirected(request: NetRequest, response: IncomingMessage): Partial<NetRequest> | undefined {
  const { statusCode = 0, headers } = response;
  if (![301, 302, 303, 307, 308].includes(statusCode) || !headers.location) return undefined;
  if (request.redirects === 'none') return undefined;
  const from = new URL(request.url);
  const to = new URL(headers.location, from);
  if (to.protocol !== 'http:' && to.protocol !== 'https:') throw new NetError('ERR_UNSAFE_REDIRECT');
  const changes: Partial<NetRequest> = { url: to.href };
  const isSecured = from.protocol === 'http:' && to.protocol === 'https:' && to.hostname === from.hostname;
  const staysWhole = request.redirects === 'secured' && isSecured;
  const dropsBody =
    statusCode === 303
      ? request.method !== 'HEAD'
      : !staysWhole && statusCode < 303 && request.method === 'POST';
  if (dropsBody) Object.assign(changes, { method: 'GET', body: undefined });
  if (to.origin !== from.origin || dropsBody) {
    changes.headers = Object.fromEntries(
      Object.entries(request.headers ?? {}).filter(([name]) => {
        if (to.origin !== from.origin && /^(authorization|cookie)$/i.test(name)) return false;
        return !(dropsBody && /^content-/i.test(name));
      }),
    );
  }
  return changes;
}
