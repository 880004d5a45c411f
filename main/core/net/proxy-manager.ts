import { connect } from 'node:net';
import type { ProxyAuthInfo, ProxySettings } from '../../../common/configuration';
import {
  defaultSession,
  type NetworkSession,
  type ProxyConfig,
  type ProxyServer,
  parseRoutes,
} from '../../../platform/network';
import { ConfigManager, getProxySettings } from '../config/config-manager';
import { Lock } from '../lock';
import { Logger } from '../logger';
import { Manager } from '../manager';
import { Misc } from '../misc';
import { once } from '../once';
import { configuredLogin, forgetRefusals, getProxyLogin } from './proxy-login';

const log = Logger.getLogger('ProxyManager');

const LOCKNAME = 'ProxyManager';
const PROBE_TIMEOUT_MS = 5000;
/** A proxy that says nothing is waited for less for a while: elsewhere than in its network, every call meets it. */
const SILENT_PROBE_TIMEOUT_MS = 1000;
const SILENT_PROXY_MS = 300_000;
/** A proxy that leads to a host isn't asked again before each call: that takes as long as the host is far away. */
const OPEN_PROXY_MS = 60_000;

export interface ResolvedProxy {
  type: 'DIRECT' | 'HTTP' | 'HTTPS';
  server: string;
  port: string;
  /** The password is in plain text. */
  authInfo?: ProxyAuthInfo;
}

/** Applies the user's proxy settings to network sessions, and tells which proxy leads to an address. */
export class ProxyManager extends Manager {
  static readonly getInstance = once(() => new ProxyManager());
  private readonly lock = new Lock();
  private readonly silentUntil = new Map<string, number>();
  private readonly openUntil = new Map<string, number>();

  private constructor() {
    super();
    ConfigManager.getInstance().onChange((newConfig, oldConfig) => {
      const next = newConfig.setting.proxySettings;
      const previous = oldConfig.setting.proxySettings;
      // Changes from the dashboard are applied by whoever stores them. A record that leaves the overlay
      // counts too, or its proxy would stay in use.
      const isOverlay = next?.source === 'extra-conf' || previous?.source === 'extra-conf';
      if (!isOverlay || JSON.stringify(next) === JSON.stringify(previous)) return undefined;
      log.debug('detected conf change: setting changed, set proxy to session');
      return this.setProxyToSession(defaultSession);
    });
  }

  setProxyToSession(targetSession: NetworkSession): Promise<void> {
    return this.lock.acquire(LOCKNAME, () => {
      forgetRefusals();
      targetSession.clearAuthCache();
      targetSession.closeAllConnections();
      const settings = getProxySettings(true);
      if (settings) {
        log.debug(`setProxyToSession(): ${Misc.maskJson(settings, 'password', 'passKey')}`);
        const config = toProxyConfig(settings);
        if (config) targetSession.setProxy(config);
      }
      targetSession.forceReloadProxyConfig();
    });
  }

  reloadProxy(targetSession: NetworkSession): Promise<void> {
    return this.lock.acquire(LOCKNAME, () => {
      const started = performance.now();
      targetSession.forceReloadProxyConfig();
      log.info(`reloadProxy(): ms ${(performance.now() - started).toFixed(2)}(ms)`);
    });
  }

  /** For the TLS client program, which makes its own connections. */
  async resolveSessionProxy(url: string): Promise<ResolvedProxy> {
    const found = await this.lock.acquire(LOCKNAME, () => this.findProxy(url));
    const proxy: ResolvedProxy = found
      ? { type: found.scheme === 'https' ? 'HTTPS' : 'HTTP', server: found.host, port: String(found.port) }
      : { type: 'DIRECT', server: '', port: '' };
    const authInfo = found && getProxyLogin(found);
    if (authInfo) proxy.authInfo = authInfo;
    const shown = Misc.maskJson(proxy, 'password', 'passKey');
    log.info(`resolveSessionProxy(): Proxy resolved for URL ${url} --> ${shown}`);
    return proxy;
  }

  private async findProxy(url: string): Promise<ProxyServer | undefined> {
    const answer = await defaultSession.resolveProxy(url);
    log.debug(`resolveSessionProxy(): ${answer}`);
    const routes = parseRoutes(answer);
    const proxies = routes.filter((route) => route !== 'direct');
    if (!answer.includes(';')) return proxies[0];
    let closed: ProxyServer | undefined;
    for (const proxy of proxies) {
      if (!(await this.isProxyReachable(proxy.host, String(proxy.port)))) continue;
      if (!(await this.isClosed(proxy, url))) return proxy;
      closed ??= proxy;
    }
    // With no other way left, its refusal tells the user what to do.
    return routes.includes('direct') ? undefined : closed;
  }

  private async isClosed(proxy: ProxyServer, url: string): Promise<boolean> {
    const key = `${proxy.host}:${proxy.port} ${new URL(url).host}`;
    if (Date.now() < (this.openUntil.get(key) ?? 0)) return false;
    const isClosed = await defaultSession.isClosed(proxy, url);
    if (!isClosed) this.openUntil.set(key, Date.now() + OPEN_PROXY_MS);
    return isClosed;
  }

  isProxyReachable(server: string, port: string): Promise<boolean> {
    const key = `${server}:${port}`;
    const isSilent = Date.now() < (this.silentUntil.get(key) ?? 0);
    return new Promise((resolve) => {
      const socket = connect({ host: server, port: Number.parseInt(port, 10) });
      const settle = (reachable: boolean) => {
        socket.destroy();
        resolve(reachable);
      };
      socket.setTimeout(isSilent ? SILENT_PROBE_TIMEOUT_MS : PROBE_TIMEOUT_MS, () => {
        if (!isSilent) this.silentUntil.set(key, Date.now() + SILENT_PROXY_MS);
        log.warn(`isProxyReachable(): Proxy ${server}:${port} connection timed out`);
        settle(false);
      });
      socket.once('connect', () => {
        this.silentUntil.delete(key);
        log.info(`isProxyReachable(): Proxy ${server}:${port} is reachable`);
        settle(true);
      });
      socket.on('error', (error) => {
        log.warn(`isProxyReachable(): Proxy ${server}:${port} is not reachable - ${Misc.getErrMsg(error)}`);
        settle(false);
      });
    });
  }

  /** The first word of an entry such as "PROXY host:port". */
  getType(proxy: string): string {
    return proxy.split(' ', 1)[0]!;
  }
}

/** Nothing for a kind of settings that is not known. */
function toProxyConfig({ type, customProxy }: ProxySettings): ProxyConfig | undefined {
  if (type === 'system') return { mode: 'system', hasLogin: configuredLogin() !== undefined };
  if (type !== 'custom') return undefined;
  switch (customProxy.type) {
    case 'http':
    case 'https': {
      const server = customProxy.server.includes(':') ? `[${customProxy.server}]` : customProxy.server;
      return { mode: 'fixed_servers', proxyRules: `${customProxy.type}://${server}:${customProxy.port}` };
    }
    case 'pac':
      return { mode: 'pac_script', pacScript: customProxy.pacFileURL };
    default:
      return undefined;
  }
}
