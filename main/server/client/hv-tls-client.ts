import { randomBytes } from 'node:crypto';
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { removeHeldFile } from '../../../platform/host/rename-held';
import { forgetAuthorities } from '../../../platform/network';
import { currentCaller } from '../../core/caller';
import { maskSecrets, secretArguments } from '../../core/command-mask';
import { ContextUtils } from '../../core/context-utils';
import { libraryFolder } from '../../core/library-paths';
import { jsonToLogText } from '../../core/log-text';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { IpCache } from '../../core/net/ip-cache';
import type { ResolvedProxy } from '../../core/net/proxy-manager';
import { ShellExec } from '../../core/shell-exec';
import { processResult } from './tls-client-result';

const log = Logger.getLogger('HvTlsClient');

const FILE_NAME_WIN = 'hvtlsclient.exe';
const FILE_NAME_MAC = 'hvtlsclient';
const OPENSSL_CNF = 'openssl.cnf';
/** Nobody whom this computer trusts vouches for the host. */
const CERTIFICATE_ERROR = /\(net::ERR_CERT_\w+\)$/;

export type Headers = ReadonlyMap<string, string>;

export interface TlsClientOptions {
  host: string;
  /** Label of the token that holds the client's key, the key's CKA_ID in hex, and the user's PIN: all or none. */
  token?: string;
  cid?: string;
  pin?: string;
  /** A file of certificates to trust besides the usual ones. */
  chain?: string;
  verbose?: boolean;
  proxy?: ResolvedProxy;
  port?: number;
  /** Seconds. */
  timeout?: number;
}

/** Each of them is worth nothing without the others. */
const TOGETHER = ['token', 'cid', 'pin'] as const;

/** One request with the key of a token, which a program of its own makes: the key never comes here. */
export class HvTlsClient {
  /** The folder of that program and of what it loads. */
  readonly cwd: string;

  constructor(private readonly options: TlsClientOptions) {
    if (Misc.isLin()) throw new Error('Linux not supported');
    this.cwd = libraryFolder();
    const given = TOGETHER.find((name) => options[name]);
    const needed = TOGETHER.find((name) => !options[name]);
    if (given && needed) throw new Error(`${needed} is required when ${given} is specified`);
  }

  get(path: string, headers: Headers): Promise<unknown> {
    return this.req(path, 'GET', undefined, headers);
  }

  post(path: string, data: string, headers: Headers): Promise<unknown> {
    return this.req(path, 'POST', data, headers);
  }

  put(path: string, data: string | undefined, headers: Headers): Promise<unknown> {
    return this.req(path, 'PUT', data, headers);
  }

  delete(path: string, headers: Headers): Promise<unknown> {
    return this.req(path, 'DELETE', undefined, headers);
  }

  private async req(
    path: string,
    method: string,
    data: string | undefined,
    headers: Headers,
  ): Promise<unknown> {
    log.debug(`req():ENTER ${method} ${path}, data=${data && jsonToLogText(data)}`);
    const { host, verbose = false, proxy } = this.options;
    const request = [...headers].flatMap(([name, value]) => ['--header', `${name}: ${value}`]);
    const args = [...(await this.getCmd()), '--path', path, '--method', method, ...request];
    const result = await withBodyFile(data, (file) => this.run([...args, ...file]));
    if (!result.success) {
      // The host may have moved, or this computer into another network.
      IpCache.remove(host);
      // The authority of its new certificate may have come to this computer since they were read.
      if (CERTIFICATE_ERROR.test(result.error)) forgetAuthorities();
    }
    // An answer of thousands of records has just been read.
    await nextTurn();
    const body = processResult({ host, path, isVerbose: verbose, proxy }, result);
    log.debug(`req():LEAVE ${method} ${path}`);
    return body;
  }

  private run(args: string[]) {
    const program = join(this.cwd, Misc.isWin() ? FILE_NAME_WIN : FILE_NAME_MAC);
    log.debug(`req():command = ${maskSecrets([program, ...args].join(' '), secretArguments(args))}`);
    const env = {
      OPENSSL_CONF: join(this.cwd, OPENSSL_CNF),
      OPENSSL_MODULES: this.cwd,
      // The command line names the file already. A runtime that reads it at its start takes 30 ms longer.
      NODE_EXTRA_CA_CERTS: undefined,
    };
    return ShellExec.getInstance().runCmd([program, ...args], {
      // An installer that waits for the user must not hold it up.
      lockName: 'hvtlsclient',
      isCompanion: true,
      hidesOutput: true,
      options: { cwd: this.cwd, env, abort: currentCaller().stop },
    });
  }

  /** The part of the command line that says where to connect, and as whom. */
  private async getCmd(): Promise<string[]> {
    const { token, cid, pin, port, chain, verbose, timeout, proxy } = this.options;
    // Only in an address an IPv6 address stands in brackets.
    const host = this.options.host.replace(/^\[|\]$/g, '');
    return [
      ...option('host', host),
      ...option('ip', await findAddress(host, proxy)),
      ...option('token', token),
      ...option('cid', cid),
      ...option('pin', pin),
      ...option('port', port),
      ...option('chain', chain),
      ...(verbose ? ['--verbose'] : []),
      ...option('timeout', timeout),
      ...describeProxy(proxy),
    ];
  }
}

/** A proxy gets the name, which often it alone knows: the company's name servers may say nothing for a long time. */
async function findAddress(host: string, proxy: ResolvedProxy | undefined): Promise<string> {
  return proxy && proxy.type !== 'DIRECT' ? host : IpCache.get(host);
}

function option(name: string, value: string | number | undefined): string[] {
  return value ? [`--${name}`, String(value)] : [];
}

function describeProxy(proxy: ResolvedProxy | undefined): string[] {
  if (!proxy || proxy.type === 'DIRECT') return [];
  const { type, server, port, authInfo } = proxy;
  const kind = type === 'HTTPS' ? 'httpsProxy' : 'httpProxy';
  const address = [`--${kind}Host`, server, `--${kind}Port`, port];
  if (authInfo?.type !== 'basic') return address;
  const { userName, password } = authInfo;
  return [...address, '--proxyAuthReq', '--proxyUserName', userName, '--proxyPassword', password];
}

/** Hands a body over in a file that is gone when `work` ends. */
async function withBodyFile<T>(data: string | undefined, work: (file: string[]) => Promise<T>): Promise<T> {
  if (data === undefined) return work([]);
  const folder = ContextUtils.getTempDir();
  const random = randomBytes(8).readBigUInt64BE().toString(36);
  const path = join(folder, `hvtlsclient-${Date.now()}-${random}.json`);
  try {
    await mkdir(folder, { recursive: true, mode: 0o700 });
    await writeFile(path, data, { flag: 'wx', mode: 0o600 });
    log.debug(`req():temp file created at ${path}`);
    return await work(['--file', path]);
  } finally {
    await removeHeldFile(path).then(
      () => log.debug(`req():temp file deleted: ${path}`),
      (error) => log.error(`req():failed to delete temp file ${path}: ${error}`),
    );
  }
}
