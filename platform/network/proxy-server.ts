/** A proxy, spoken to in plain HTTP or over TLS. */
export interface ProxyServer {
  scheme: 'http' | 'https';
  /** An IPv6 address stands without brackets. */
  host: string;
  port: number;
}

/** A way to an address: through a proxy, or straight. */
export type Route = ProxyServer | 'direct';

/** The entry of a PAC answer that names the proxy, such as "PROXY proxy.example:8080". */
export function proxyEntry({ scheme, host, port }: ProxyServer): string {
  return `${scheme === 'https' ? 'HTTPS' : 'PROXY'} ${host.includes(':') ? `[${host}]` : host}:${port}`;
}

/** Reads "host:port", with or without a scheme before it. */
export function parseProxyServer(
  text: string,
  scheme: ProxyServer['scheme'] = 'http',
): ProxyServer | undefined {
  const address = text.includes('://') ? text : `${scheme}://${text}`;
  if (!URL.canParse(address)) return undefined;
  const url = new URL(address);
  if (!url.hostname || (url.protocol !== 'http:' && url.protocol !== 'https:')) return undefined;
  const isHttps = url.protocol === 'https:';
  return {
    scheme: isHttps ? 'https' : 'http',
    host: url.hostname.replace(/^\[|\]$/g, ''),
    port: Number(url.port) || (isHttps ? 443 : 80),
  };
}

/** The routes of a PAC answer in their order. Kinds of proxies that aren't spoken here are passed over. */
export function parseRoutes(answer: string): Route[] {
  const routes = answer.split(';').flatMap((entry): Route[] => {
    const [type = '', address = ''] = entry.trim().split(/\s+/);
    if (type.toUpperCase() === 'DIRECT') return ['direct'];
    if (!/^(PROXY|HTTPS?)$/i.test(type)) return [];
    const proxy = parseProxyServer(address, type.toUpperCase() === 'HTTPS' ? 'https' : 'http');
    return proxy ? [proxy] : [];
  });
  return routes.length > 0 ? routes : ['direct'];
}
