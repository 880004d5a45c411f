import { request as httpRequest, type IncomingMessage } from 'node:http';
import type { Socket } from 'node:net';
import type { Duplex } from 'node:stream';
import { offersBasic } from '../../common/http-challenge';
import { assertCertificate, type CertificateHook } from './certificate-check';
import { encrypt } from './connection';
import { isOnline } from './host-network';
import { NetError, toNetError } from './net-error';
import { type NetRequest, redirected } from './net-request';
import { type ProxyConfig, ProxyRoutes } from './proxy-routes';
import { type ProxyServer, proxyEntry, type Route } from './proxy-server';
import { openSocket, openTunnel } from './socket';

type HeaderHook = (headers: Record<string, string>) => Record<string, string>;

/** To connect to a proxy. */
const PROXY_TIMEOUT_MS = 10_000;
/** To connect while there is something else to try, or to say, which needs its time too. */
const ROUTE_TIMEOUT_MS = 5_000;
const MAX_REDIRECTS = 20;

/** HTTP with shared proxy settings, credentials and certificate checks. */
export class NetworkSession {
  private readonly routes = new ProxyRoutes((url, signal) => this.request({ url, signal, isDirect: true }));
  private headerHook: HeaderHook = (headers) => headers;
  private certificateHook: CertificateHook | undefined;
  /** Authorization headers by the proxy or server that took them. */
  private readonly credentials = new Map<string, string>();
  private readonly sockets = new Set<Socket>();

  clearAuthCache(): void {
    this.credentials.clear();
  }

  /** Fails the requests that are running. */
  closeAllConnections(): void {
    for (const socket of this.sockets) socket.destroy(new NetError('ERR_ABORTED'));
  }

  /** Holds from the next request on. */
  setProxy(config: ProxyConfig): void {
    this.routes.configure(config);
  }

  /** Has the next request read the script or the system's settings anew. */
  forceReloadProxyConfig(): void {
    this.routes.reload();
  }

  /** The routes to an address in the form of a PAC answer. */
  resolveProxy(url: string): Promise<string> {
    return this.routes.resolve(url);
  }

  /** Whether the network alone has named this proxy: a café's as well as a company's. */
  isAnnounced(proxy: Pick<ProxyServer, 'host' | 'port'>): boolean {
    return this.routes.isAnnounced(proxy);
  }

  /** Whether it is an announced proxy that wants a log-in, which it doesn't get, before it leads to the address. */
  async isClosed(proxy: ProxyServer, url: string): Promise<boolean> {
    if (!this.isAnnounced(proxy)) return false;
    const target = new URL(url);
    const signal = AbortSignal.timeout(ROUTE_TIMEOUT_MS);
    try {
      const socket = await this.open(proxy, { url, signal }, target);
      const answer = await openTunnel(socket, `${target.hostname}:${addressOf(target).port}`, {});
      socket.destroy();
      return answer.statusCode === 407;
    } catch {
      return false;
    }
  }

  /** Sees and replaces the headers of every request. */
  onBeforeSendHeaders(hook: HeaderHook): void {
    this.headerHook = hook;
  }

  setCertificateVerifyProc(hook: CertificateHook | undefined): void {
    this.certificateHook = hook;
  }

  /** Gives the answer once its head has arrived. Any status is an answer; everything else is a `NetError`. */
  async request(request: NetRequest): Promise<IncomingMessage> {
    const { signal } = request;
    if (signal?.aborted) throw new NetError('ERR_ABORTED');
    let abort = () => {};
    const aborted = new Promise<never>((_, reject) => {
      abort = () => reject(new NetError('ERR_ABORTED'));
    });
    signal?.addEventListener('abort', abort);
    try {
      return await Promise.race([this.follow(request), aborted]);
    } catch (error) {
      throw toNetError(error, isOnline);
    } finally {
      signal?.removeEventListener('abort', abort);
    }
  }

  private async follow(request: NetRequest): Promise<IncomingMessage> {
    let current = { method: 'GET', ...request };
    for (let count = 0; count <= MAX_REDIRECTS; count++) {
      const response = await this.exchange(current, new URL(current.url));
      const next = redirected(current, response);
      if (!next) return response;
      response.destroy();
      current = { ...current, ...next };
    }
    throw new NetError('ERR_TOO_MANY_REDIRECTS');
  }

  /** Sends the request on the first route that leads there. */
  private async exchange(request: NetRequest, url: URL): Promise<IncomingMessage> {
    if (url.protocol !== 'http:' && url.protocol !== 'https:') throw new NetError('ERR_UNKNOWN_URL_SCHEME');
    const routes: Route[] = request.isDirect ? ['direct'] : await this.routes.list(url.href);
    let failure: unknown;
    let wantsLogin = false;
    for (const [index, route] of routes.entries()) {
      const proxy = route === 'direct' ? undefined : route;
      const isLast = index === routes.length - 1 && !wantsLogin;
      const timeoutMs = isLast ? undefined : Math.min(ROUTE_TIMEOUT_MS, (request.patienceMs ?? Infinity) / 2);
      let socket: Duplex;
      try {
        socket = await this.open(proxy, request, url, timeoutMs);
        if (proxy) this.routes.markReached(proxy);
      } catch (error) {
        if (request.signal?.aborted) throw error;
        failure ??= error;
        if (proxy) this.routes.markUnreachable(proxy);
        continue;
      }
      try {
        return await this.sendThrough(request, url, proxy, socket);
      } catch (error) {
        if (!(error instanceof NetError && error.code === 'ERR_PROXY_AUTH_REQUESTED')) throw error;
        // Another route may want no log-in. Where none leads on, the user can do something about this one.
        failure = error;
        wantsLogin = true;
      }
    }
    throw failure;
  }

  /** Sends the request until nobody asks for credentials any more, or nobody gives any. */
  private async sendThrough(
    request: NetRequest,
    url: URL,
    proxy: ProxyServer | undefined,
    first: Duplex,
  ): Promise<IncomingMessage> {
    let socket = first;
    for (;;) {
      const sent = new Set(this.credentials.keys());
      try {
        const response = await this.send(request, url, proxy, socket);
        if (!this.logIn(request, url, proxy, response, sent)) return response;
      } catch (error) {
        socket.destroy();
        throw error;
      }
      socket.destroy();
      socket = await this.open(proxy, request, url);
    }
  }

  /** True when the answer asks for credentials and there are some, so that the request can be sent again. */
  private logIn(
    request: NetRequest,
    url: URL,
    proxy: ProxyServer | undefined,
    response: IncomingMessage,
    /** Whose credentials the request has brought along. */
    sent: ReadonlySet<string>,
  ): boolean {
    const isProxy = response.statusCode === 407 && proxy !== undefined;
    if (!isProxy && response.statusCode !== 401) return false;
    const { host, port } = isProxy ? proxy : addressOf(url);
    const key = isProxy ? proxyEntry(proxy) : url.origin;
    const challenge = String(response.headers[isProxy ? 'proxy-authenticate' : 'www-authenticate'] ?? '');
    this.credentials.delete(key);
    if (isProxy && this.isAnnounced(proxy)) {
      throw new NetError('ERR_PROXY_AUTH_REQUESTED', { cause: new Error(`It asks for: ${challenge}`) });
    }
    if (!offersBasic(challenge)) {
      if (!isProxy) return false;
      throw new NetError('ERR_TUNNEL_CONNECTION_FAILED', {
        cause: new Error(`The proxy accepts no Basic authentication. It asks for: ${challenge}`),
      });
    }
    const answer = request.onLogin?.({ isProxy, host, port, challenge, isRefused: sent.has(key) });
    if (answer) {
      const pair = Buffer.from(`${answer.userName}:${answer.password}`).toString('base64');
      this.credentials.set(key, `Basic ${pair}`);
      return true;
    }
    // What a proxy says instead of opening the tunnel isn't the server's word.
    if (isProxy && url.protocol === 'https:') throw new NetError('ERR_TUNNEL_CONNECTION_FAILED');
    return false;
  }

  private async send(
    request: NetRequest,
    url: URL,
    proxy: ProxyServer | undefined,
    socket: Duplex,
  ): Promise<IncomingMessage> {
    const { host, port } = addressOf(url);
    const forProxy = proxy && this.credentials.get(proxyEntry(proxy));
    const proxyHeaders: Record<string, string> = forProxy ? { 'proxy-authorization': forProxy } : {};
    const isHttps = url.protocol === 'https:';
    let connection = socket;
    if (isHttps) {
      if (proxy) {
        const answer = await openTunnel(socket, `${url.hostname}:${port}`, proxyHeaders);
        if (answer.statusCode === 407) return answer;
        if (answer.statusCode !== 200) throw new NetError('ERR_TUNNEL_CONNECTION_FAILED');
      }
      const encrypted = await encrypt(socket, host);
      assertCertificate(encrypted, host, this.certificateHook);
      connection = encrypted;
    }
    const own = this.credentials.get(url.origin);
    const headers = this.headerHook({
      ...request.headers,
      ...(own && { authorization: own }),
      ...(!isHttps && proxyHeaders),
    });
    return new Promise((resolve, reject) => {
      const call = httpRequest({
        createConnection: () => connection,
        host,
        port,
        defaultPort: isHttps ? 443 : 80,
        method: request.method,
        path: proxy && !isHttps ? `${url.origin}${url.pathname}${url.search}` : url.pathname + url.search,
        headers,
      });
      call.on('error', reject);
      call.once('response', (response) => {
        // Whoever reads the body sees its errors; one that nobody reads must not end the program.
        response.on('error', () => {});
        resolve(response);
      });
      call.end(request.body);
    });
  }

  private async open(
    proxy: ProxyServer | undefined,
    { signal }: NetRequest,
    url: URL,
    timeoutMs = proxy && PROXY_TIMEOUT_MS,
  ): Promise<Duplex> {
    if (!proxy) return this.openSocket({ ...addressOf(url), signal, timeoutMs });
    const fail = (cause: unknown) => {
      throw new NetError('ERR_PROXY_CONNECTION_FAILED', { cause });
    };
    const socket = await this.openSocket({ ...proxy, signal, timeoutMs }).catch(fail);
    if (proxy.scheme === 'http') return socket;
    const encrypted = await encrypt(socket, proxy.host).catch(fail);
    try {
      assertCertificate(encrypted, proxy.host, this.certificateHook);
      return encrypted;
    } catch (cause) {
      encrypted.destroy();
      throw new NetError('ERR_PROXY_CERTIFICATE_INVALID', { cause });
    }
  }

  private async openSocket(options: Parameters<typeof openSocket>[0]): Promise<Socket> {
    const socket = await openSocket(options);
    this.sockets.add(socket);
    socket.once('close', () => this.sockets.delete(socket));
    return socket;
  }
}

function addressOf(url: URL): { host: string; port: number } {
  const port = Number(url.port) || (url.protocol === 'https:' ? 443 : 80);
  return { host: url.hostname.replace(/^\[|\]$/g, ''), port };
}
