import { execFile } from 'node:child_process';
import { BlockList, isIP } from 'node:net';
import { promisify } from 'node:util';
import { type Platform, platform, type Registry, registry } from '../host';
import { type ProxyServer, parseProxyServer, type Route } from './proxy-server';

/** The proxy settings of the operating system; on Linux those of the environment. */
export interface SystemProxy {
  /** The network may announce a script, which comes before all else. */
  isAnnounced?: boolean;
  pacUrl?: string;
  http?: ProxyServer;
  https?: ProxyServer;
  /** Hosts reached directly: names with "*", address ranges, or "<local>" for names without a dot. */
  bypass: string[];
}

const COMMAND_TIMEOUT_MS = 10_000;

export async function readSystemProxy(): Promise<SystemProxy> {
  const readers: Record<Platform, () => Promise<SystemProxy>> = {
    win: async () => readWindowsSettings(registry.read),
    mac: async () => parseMacSettings(await run('scutil', '--proxy')),
    lin: async () => parseEnvironment(process.env),
  };
  return readers[platform()]();
}

async function run(file: string, ...args: string[]): Promise<string> {
  const options = { timeout: COMMAND_TIMEOUT_MS, windowsHide: true };
  return (await promisify(execFile)(file, args, options)).stdout;
}

const INTERNET_SETTINGS = 'Microsoft\\Windows\\CurrentVersion\\Internet Settings';
/** In the ninth byte of the connection's settings. */
const DETECTS_AUTOMATICALLY = 8;

export function readWindowsSettings(read: Registry['read']): SystemProxy {
  // A policy can have one proxy for the whole computer. The users' own settings then mean nothing.
  const isForAll = read(`HKLM\\Software\\Policies\\${INTERNET_SETTINGS}`, 'ProxySettingsPerUser') === '0';
  const key = `${isForAll ? 'HKLM' : 'HKCU'}\\Software\\${INTERNET_SETTINGS}`;
  const connection = read(`${key}\\Connections`, 'DefaultConnectionSettings') ?? '';
  const flags = Buffer.from(connection, 'hex')[8] ?? 0;
  const scripts = {
    isAnnounced: (flags & DETECTS_AUTOMATICALLY) !== 0,
    pacUrl: read(key, 'AutoConfigURL') || undefined,
  };
  if (!Number(read(key, 'ProxyEnable') ?? 0)) return { ...scripts, bypass: [] };
  // Either one server for everything, or one for each protocol: "http=one:80;https=two:80".
  const servers = (read(key, 'ProxyServer') ?? '').split(';').map((entry) => entry.trim());
  const find = (protocol: string) => {
    const own = servers.find((entry) => entry.startsWith(`${protocol}=`))?.slice(protocol.length + 1);
    return parseProxyServer(own ?? servers.find((entry) => !entry.includes('=')) ?? '');
  };
  return {
    ...scripts,
    http: find('http'),
    https: find('https'),
    bypass: splitList(read(key, 'ProxyOverride')),
  };
}

/** The output of `scutil --proxy`: "name : value" on each line, the exceptions numbered. */
export function parseMacSettings(output: string): SystemProxy {
  const entries = [...output.matchAll(/^ *(\S+) : (.*)$/gm)].map(([, name = '', value = '']) => ({
    name,
    value,
  }));
  const get = (name: string) => entries.find((entry) => entry.name === name)?.value;
  const server = (protocol: string) =>
    get(`${protocol}Enable`) === '1'
      ? parseProxyServer(`${get(`${protocol}Proxy`)}:${get(`${protocol}Port`) ?? 80}`)
      : undefined;
  const bypass = entries.filter((entry) => /^\d+$/.test(entry.name)).map((entry) => entry.value);
  if (get('ExcludeSimpleHostnames') === '1') bypass.push('<local>');
  return {
    isAnnounced: get('ProxyAutoDiscoveryEnable') === '1',
    pacUrl: get('ProxyAutoConfigEnable') === '1' ? get('ProxyAutoConfigURLString') : undefined,
    http: server('HTTP'),
    https: server('HTTPS'),
    bypass,
  };
}

export function parseEnvironment(env: NodeJS.ProcessEnv): SystemProxy {
  const get = (name: string) => env[name] || env[name.toUpperCase()];
  const server = (name: string) => parseProxyServer(get(name) || get('all_proxy') || '');
  // There a name also stands for everything below it.
  const bypass = splitList(get('no_proxy')).flatMap((entry) => {
    const name = entry.replace(/^\*?\./, '');
    return entry === '*' || isIP(name) || entry.includes('/') ? entry : [name, `*.${name}`];
  });
  return { http: server('http_proxy'), https: server('https_proxy'), bypass };
}

/** The way to an address, if the settings name one. This computer itself is never reached through a proxy. */
export function chooseSystemProxy(settings: SystemProxy, url: URL): Route | undefined {
  const host = url.hostname.replace(/^\[|\]$/g, '');
  if (
    [...settings.bypass, 'localhost', '*.localhost', '127.0.0.0/8', '::1'].some((rule) => matches(host, rule))
  ) {
    return 'direct';
  }
  return url.protocol === 'https:' ? settings.https : settings.http;
}

function matches(host: string, rule: string): boolean {
  if (rule === '<local>') return !host.includes('.') && !host.includes(':');
  if (rule.includes('/')) return isInRange(host, rule);
  const pattern = rule.split('*').map((part) => part.replace(/[\\^$.|?+()[\]{}]/g, '\\$&'));
  return new RegExp(`^${pattern.join('.*')}$`, 'i').test(host);
}

/** The last bytes of the range's address may be left out, as in "169.254/16". */
function isInRange(host: string, range: string): boolean {
  const [address = '', bits = ''] = range.split('/');
  const version = isIP(host);
  const full = address.includes(':') ? address : [...address.split('.'), '0', '0', '0'].slice(0, 4).join('.');
  if (
    version === 0 ||
    version !== isIP(full) ||
    !/^\d+$/.test(bits) ||
    Number(bits) > (version === 4 ? 32 : 128)
  ) {
    return false;
  }
  const type = version === 4 ? 'ipv4' : 'ipv6';
  const list = new BlockList();
  list.addSubnet(full, Number(bits), type);
  return list.check(host, type);
}

function splitList(text = ''): string[] {
  return text.split(/[;,\s]+/).filter((entry) => entry !== '');
}
