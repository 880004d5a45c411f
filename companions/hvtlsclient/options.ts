/**
 * Turns a list of arguments into the `Options` that the rest of the program works with.
 * `parseOptions` first gathers the values under their names, refusing unknown names, and then
 * picks them out: `find` for what may be missing, `need` for what must be there. Some options
 * require others: `token` needs `cid` and `pin`, a proxy's host needs its port, and `proxyAuthReq`
 * needs name and password.
 */
const DEFAULT_TIMEOUT_SECONDS = '30';

const USAGE = `Usage: hvtlsclient --host NAME --ip ADDRESS [--port NUMBER] --path PATH --method METHOD
  [--header "NAME: VALUE"]... [--file BODY] [--timeout SECONDS] [--chain CA-FILE] [--verbose]
  [--token LABEL --cid KEY-ID --pin PIN]
  [--httpProxyHost HOST --httpProxyPort PORT | --httpsProxyHost HOST --httpsProxyPort PORT]
  [--proxyAuthReq --proxyUserName NAME --proxyPassword PASSWORD]
or, with the same as a JSON list by standard input: hvtlsclient --stdin`;

/** Options that stand alone. */
const FLAGS = ['verbose', 'proxyAuthReq'];
/** Options that a value follows. */
const VALUES = [
  'host',
  'ip',
  'port',
  'path',
  'method',
  'header',
  'file',
  'timeout',
  'chain',
  'token',
  'cid',
  'pin',
  'httpProxyHost',
  'httpProxyPort',
  'httpsProxyHost',
  'httpsProxyPort',
  'proxyUserName',
  'proxyPassword',
];

export interface ProxyAddress {
  isTls: boolean;
  host: string;
  port: number;
  /** "name:password" */
  login?: string;
}

export interface Options {
  host: string;
  ip: string;
  port: number;
  path: string;
  method: string;
  headers: Record<string, string>;
  file?: string;
  /** To wait for the answer, and then for each next part of it. */
  timeoutSec: number;
  /**
   * A PEM file. If it doesn't exist, `openConnection` goes by the usual authorities; otherwise it
   * tries this file alone first.
   */
  chain?: string;
  isVerbose: boolean;
  /** Where the client's key lies. */
  key?: { token: string; cid: string; pin: string };
  proxy?: ProxyAddress;
}

/** Never repeats an argument in its error: it may be a PIN. */
export function parseOptions(args: readonly string[]): Options {
  const given = new Map<string, string[]>();
  for (let at = 0; at < args.length; at++) {
    const name = args[at]!.replace(/^--/, '');
    const isFlag = FLAGS.includes(name);
    // Any text can be a value, also one that looks like an option.
    const value = isFlag ? '' : args[++at];
    // `value` is undefined when a name that needs one comes last, as in `--host a --pin`.
    if (value === undefined || !(isFlag || VALUES.includes(name))) throw new Error(USAGE);
    given.set(name, [...(given.get(name) ?? []), value]);
  }
  // Of an option given twice the first value counts; only `header` uses the whole list.
  const find = (name: string) => given.get(name)?.[0];
  const need = (name: string) => {
    const value = find(name);
    if (value === undefined) throw new Error(`--${name} is missing\n${USAGE}`);
    return value;
  };
  // With both kinds of proxy given, the https one is taken and the other ignored.
  const proxyKind = ['https', 'http'].find((kind) => given.has(`${kind}ProxyHost`));
  return {
    host: need('host'),
    ip: need('ip'),
    port: Number(find('port') ?? (process.env.HVTLSCLIENT_PORT || '443')),
    path: need('path'),
    method: need('method'),
    headers: Object.fromEntries((given.get('header') ?? []).map(splitHeader)),
    file: find('file'),
    timeoutSec: Number(find('timeout') ?? DEFAULT_TIMEOUT_SECONDS),
    chain: find('chain'),
    isVerbose: given.has('verbose'),
    key: given.has('token') ? { token: need('token'), cid: need('cid'), pin: need('pin') } : undefined,
    proxy:
      proxyKind === undefined
        ? undefined
        : {
            isTls: proxyKind === 'https',
            host: need(`${proxyKind}ProxyHost`),
            port: Number(need(`${proxyKind}ProxyPort`)),
            login: given.has('proxyAuthReq')
              ? `${need('proxyUserName')}:${need('proxyPassword')}`
              : undefined,
          },
  };
}

/**
 * Cuts at the first colon only, so `X-A: b: c` gives `X-A` and `b: c`. A position of -1 means that
 * there is no colon, 0 that the name is empty; neither is accepted. Of two headers with the same
 * name the later one stays.
 */
function splitHeader(header: string): [string, string] {
  const colon = header.indexOf(':');
  if (colon < 1) throw new Error(USAGE);
  return [header.slice(0, colon), header.slice(colon + 1).trim()];
}
