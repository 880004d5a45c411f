import { setTimeout as delay } from 'node:timers/promises';
import { NetError } from './net-error';
import { type Download, loadPacScript, type PacScript } from './pac-script';
import { type ProxyServer, parseProxyServer, parseRoutes, proxyEntry, type Route } from './proxy-server';
import { chooseSystemProxy, readSystemProxy, type SystemProxy } from './system-proxy';

export type ProxyConfig =
  | { mode: 'direct' }
  | {
      mode: 'system';
      /** There are a name and password, which are meant for the proxy of the system's settings. */
      hasLogin?: boolean;
    }
  /** Every address through one proxy, such as "http://proxy.example:8080". */
  | { mode: 'fixed_servers'; proxyRules: string }
  | { mode: 'pac_script'; pacScript: string };

type ProxyAddress = Pick<ProxyServer, 'host' | 'port'>;

interface Resolver {
  /** The routes in the form of a PAC answer. */
  resolve(url: URL): Promise<string>;
  /** Whether no setting names the proxy, only the network itself: it can be anybody's. */
  isAnnounced(proxy: ProxyAddress): boolean;
}

const chosenByUser = (resolve: Resolver['resolve']): Resolver => ({ resolve, isAnnounced: () => false });

/** For so long a proxy that could not be reached is tried after the others. */
const DEAD_PROXY_MS = 300_000;
/** The settings of the system are read again after this time: nobody tells when a laptop has moved. */
const SYSTEM_SETTINGS_MS = 60_000;

/** The ways to an address, by the proxy settings and by which proxies could be reached. */
export class ProxyRoutes {
  private config: ProxyConfig = { mode: 'system' };
  private resolver: Promise<Resolver> | undefined;
  private resolverSince = 0;
  /** The one that has answered last. */
  private latest: Resolver | undefined;
  /** Until when a proxy counts as dead. */
  private readonly deadProxies = new Map<string, number>();

  constructor(private readonly download: Download) {}

  configure(config: ProxyConfig): void {
    this.config = config;
    this.reload();
  }

  /** Has the next question read the script or the system's settings anew. */
  reload(): void {
    this.resolver = undefined;
  }

  /** Of a proxy that the latest answer has named. */
  isAnnounced(proxy: ProxyAddress): boolean {
    return this.latest?.isAnnounced(proxy) ?? false;
  }

  /** The routes in the form of a PAC answer. */
  async resolve(url: string): Promise<string> {
    const isOld = this.config.mode === 'system' && Date.now() - this.resolverSince > SYSTEM_SETTINGS_MS;
    if (!this.resolver || isOld) {
      this.resolver = createResolver(this.config, this.download);
      this.resolverSince = Date.now();
    }
    const loading = this.resolver;
    try {
      this.latest = await loading;
      return await this.latest.resolve(new URL(url));
    } catch (error) {
      // A script that could not be loaded or has failed is loaded again next time.
      if (this.resolver === loading) this.resolver = undefined;
      throw new NetError('ERR_MANDATORY_PROXY_CONFIGURATION_FAILED', { cause: error });
    }
  }

  /** The routes in the order in which to try them. */
  async list(url: string): Promise<Route[]> {
    const isDead = (route: Route) =>
      route !== 'direct' && (this.deadProxies.get(proxyEntry(route)) ?? 0) > Date.now();
    const routes = parseRoutes(await this.resolve(url));
    return [...routes.filter((route) => !isDead(route)), ...routes.filter(isDead)];
  }

  markReached(proxy: ProxyServer): void {
    this.deadProxies.delete(proxyEntry(proxy));
  }

  markUnreachable(proxy: ProxyServer): void {
    this.deadProxies.set(proxyEntry(proxy), Date.now() + DEAD_PROXY_MS);
  }
}

async function createResolver(config: ProxyConfig, download: Download): Promise<Resolver> {
  switch (config.mode) {
    case 'direct':
      return chosenByUser(async () => 'DIRECT');
    case 'fixed_servers': {
      const proxy = parseProxyServer(config.proxyRules);
      if (!proxy) throw new Error('The proxy rules name no server');
      return chosenByUser(async () => proxyEntry(proxy));
    }
    case 'pac_script':
      return chosenByUser(await loadPacScript(config.pacScript, download));
    case 'system':
      return createSystemResolver(config.hasLogin === true, download);
  }
}

/** Nobody chose these settings for this program, so it also goes without them: a laptop is often elsewhere. */
async function createSystemResolver(hasLogin: boolean, download: Download): Promise<Resolver> {
  const settings = await readSystemProxy().catch((): SystemProxy => ({ bypass: [] }));
  const { pacUrl, http, https } = settings;
  const script = pacUrl ? await findSystemScript(pacUrl, download) : undefined;
  const announced = settings.isAnnounced && !script ? await findAnnouncedScript(download) : undefined;
  return {
    async resolve(url) {
      const answer = await script?.(url).catch(() => undefined);
      if (answer !== undefined) return answer;
      const own = chooseSystemProxy(settings, url);
      if (own === 'direct') return 'DIRECT';
      const other = await announced?.(url).catch(() => undefined);
      // Where the settings except nothing, the script alone knows which hosts lie inside.
      if (!own || /^\s*DIRECT/i.test(other ?? '')) return other ?? 'DIRECT';
      return other ? joinRoutes(proxyEntry(own), other, hasLogin) : proxyEntry(own);
    },
    isAnnounced: ({ host, port }) =>
      announced !== undefined && ![http, https].some((own) => own?.host === host && own.port === port),
  };
}

/**
 * Browsers take the announced proxies first, so nobody notices when the settings still name one of another network.
 * But only the settings' own proxy gets name and password.
 */
function joinRoutes(own: string, announced: string, hasLogin: boolean): string {
  const entries = announced.split(';').map((entry) => entry.trim());
  const direct = entries.filter((entry) => /^DIRECT$/i.test(entry));
  const proxies = entries.filter((entry) => entry !== '' && !direct.includes(entry));
  const ordered = hasLogin ? [own, ...proxies] : [...proxies, own];
  // Both may name the same.
  return [...new Set([...ordered, ...direct])].join('; ');
}

/** How long a request waits for the system's script once its server has said nothing, and how often. */
const LOST_SCRIPT_MS = 2_000;
const LOST_SCRIPT_REST_MS = 10_000;

let lost: { address: string; looksAgainAt: number } | undefined;

/** Nothing while it isn't there. Elsewhere than in the company each request would wait for it in vain. */
async function findSystemScript(address: string, download: Download): Promise<PacScript | undefined> {
  const startedAt = Date.now();
  const known = lost?.address === address ? lost : undefined;
  if (known && startedAt < known.looksAgainAt) return undefined;
  const loading = loadPacScript(address, download).then(
    (script) => {
      lost = undefined;
      return script;
    },
    () => {
      const now = Date.now();
      // A quick no costs nothing, and the network may be there in a moment.
      const isSilent = now - startedAt >= LOST_SCRIPT_MS;
      lost = isSilent ? { address, looksAgainAt: now + LOST_SCRIPT_REST_MS } : undefined;
      return undefined;
    },
  );
  if (!known) return loading;
  // On a slow line it arrives later, and the next request waits for it again.
  known.looksAgainAt = startedAt + LOST_SCRIPT_REST_MS;
  return Promise.race([loading, delay(LOST_SCRIPT_MS, undefined, { ref: false })]);
}

/** Where a network has its proxy script when no setting names it. Its name servers know the host. */
const ANNOUNCED_SCRIPT = 'http://wpad/wpad.dat';
const ANNOUNCED_TIMEOUT_MS = 1000;

let searchesAgainAt = 0;

/** Most networks have none, and many of them take the whole time to say so. */
async function findAnnouncedScript(download: Download): Promise<PacScript | undefined> {
  if (Date.now() < searchesAgainAt) return undefined;
  try {
    return await loadPacScript(ANNOUNCED_SCRIPT, download, ANNOUNCED_TIMEOUT_MS);
  } catch {
    searchesAgainAt = Date.now() + SYSTEM_SETTINGS_MS;
    return undefined;
  }
}
