import { execFile } from 'node:child_process';
import { BlockList, isIP } from 'node:net';
import { promisify } from 'node:util';
import { type Platform, platform } from '../host';
import { type ProxyServer, parseProxyServer } from './proxy-server';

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
    win: () => readWindowsSettings(readRegistry),
    mac: async () => parseMacSettings(await run('scutil', '--proxy')),
    lin: async () => parseEnvironment(process.env),
  };
  return readers[platform()]();
}

async function run(file: string, ...args: string[]): Promise<string> {
  const options = { timeout: COMMAND_TIMEOUT_MS, windowsHide: true };
  return (await promisify(execFile)(file, args, options)).stdout;
}

/**
 * The values of a key of the registry, by name: numbers in any form that `Number` reads, bytes in hex. What isn't
 * there is left out, be it a value or the whole key.
 */
type RegistryReader = (key: string, ...names: string[]) => Promise<Partial<Record<string, string>>>;

const readRegistry: RegistryReader = async (key, ...names) => {
  // A name, a type and a value on each line.
  const output = await run('reg', 'query', key).catch(() => '');
  const values = [...output.matchAll(/^ +(\S+) +REG_\w+ +(.*?)\r?$/gm)].map(([, name, value]) => [
    name,
    value,
  ]);
  return Object.fromEntries(values.filter(([name]) => names.includes(name!)));
};

const INTERNET_SETTINGS = 'Microsoft\\Windows\\CurrentVersion\\Internet Settings';
/** In the ninth byte of the connection's settings. */
const DETECTS_AUTOMATICALLY = 8;

export async function readWindowsSettings(read: RegistryReader): Promise<SystemProxy> {
  // A policy can have one proxy for the whole computer. The users' own settings then mean nothing.
  const policy = await read(`HKLM\\Software\\Policies\\${INTERNET_SETTINGS}`, 'ProxySettingsPerUser');
  const isForAll = policy.ProxySettingsPerUser !== undefined && Number(policy.ProxySettingsPerUser) === 0;
  const key = `${isForAll ? 'HKLM' : 'HKCU'}\\Software\\${INTERNET_SETTINGS}`;
  const [values, connections] = await Promise.all([
    read(key, 'AutoConfigURL', 'ProxyEnable', 'ProxyServer', 'ProxyOverride'),
    read(`${key}\\Connections`, 'DefaultConnectionSettings'),
  ]);
  const flags = Buffer.from(connections.DefaultConnectionSettings ?? '', 'hex')[8] ?? 0;
  const scripts = {
    isAnnounced: (flags & DETECTS_AUTOMATICALLY) !== 0,
    pacUrl: values.AutoConfigURL || undefined,
  };
  if (!Number(values.ProxyEnable ?? 0)) return { ...scripts, bypass: [] };
  // Either one server for everything, or one for each protocol: "http=one:80;https=two:80".
  const servers = (values.ProxyServer ?? '').split(';').map((entry) => entry.trim());
  const find = (protocol: string) => {
    const own = servers.find((entry) => entry.startsWith(`${protocol}=`))?.slice(protocol.length + 1);
    return parseProxyServer(own ?? servers.find((entry) => !entry.includes('=')) ?? '');
  };
  return { ...scripts, http: find('http'), https: find('https'), bypass: splitList(values.ProxyOverride) };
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

/** The proxy for an address. This computer itself is never reached through one. */
export function chooseSystemProxy(settings: SystemProxy, url: URL): ProxyServer | undefined {
  const host = url.hostname.replace(/^\[|\]$/g, '');
  if (
    [...settings.bypass, 'localhost', '*.localhost', '127.0.0.0/8', '::1'].some((rule) => matches(host, rule))
  ) {
    return undefined;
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
