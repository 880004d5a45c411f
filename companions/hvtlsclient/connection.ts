import { existsSync, readFileSync } from 'node:fs';
import { isIPv6, type Socket } from 'node:net';
import { setTimeout as delay } from 'node:timers/promises';
import { type ConnectionOptions, rootCertificates, type TLSSocket } from 'node:tls';
import { offersBasic } from '../../common/http-challenge';
import { assertCertificate } from '../../platform/network/certificate-check';
import { NetError } from '../../platform/network/net-error';
import { openSocket, openTunnel, startTls } from '../../platform/network/socket';
import type { ClientKey } from './device-key';
import type { Options, ProxyAddress } from './options';

/** For the known address of a host before the others are tried beside it. */
const HEAD_START_MS = 500;

/** A connection to the server, which has proved by its certificate that it is the one meant. */
export async function openConnection(options: Options, key: ClientKey | undefined): Promise<TLSSocket> {
  const { chain } = options;
  if (!chain || !existsSync(chain)) return connectTrusting(undefined, options, key);
  const own = readFileSync(chain, 'utf8');
  try {
    return await connectTrusting([own], options, key);
  } catch (error) {
    if (!(error instanceof NetError && error.code === 'ERR_CERT_AUTHORITY_INVALID')) throw error;
    // Only now, as all the usual ones take 40 ms to read.
    return connectTrusting([own, ...rootCertificates], options, key);
  }
}

/** @param ca without a list the usual ones */
async function connectTrusting(
  ca: string[] | undefined,
  { host, ip, port, proxy }: Options,
  key: ClientKey | undefined,
): Promise<TLSSocket> {
  const name = isIPv6(host) ? `[${host}]` : host;
  const socket = proxy ? await passProxy(proxy, `${name}:${port}`, ca) : await openHost(host, ip, port);
  return encrypt(socket, host, { ca, ...key });
}

/** The host's other addresses follow the known one: a VPN or a router may lead nowhere from here. */
async function openHost(host: string, ip: string, port: number): Promise<Socket> {
  const known = openSocket({ host: ip, port });
  const late = delay(HEAD_START_MS, undefined, { ref: false });
  const socket = await Promise.race([known.catch(() => undefined), late]);
  if (socket) return socket;
  return Promise.any([known, openSocket({ host, port })]).catch(({ errors }: AggregateError) => {
    throw errors[0];
  });
}

async function encrypt(plain: Socket, host: string, options: ConnectionOptions): Promise<TLSSocket> {
  const socket = await startTls(plain, host, options);
  try {
    assertCertificate(socket, host);
    return socket;
  } catch (error) {
    socket.destroy();
    throw error;
  }
}

async function passProxy(proxy: ProxyAddress, target: string, ca: string[] | undefined): Promise<Socket> {
  const { host, port, isTls, login } = proxy;
  const ask = async (headers: Record<string, string>) => {
    const plain = await openSocket({ host, port }).catch((cause) => {
      throw new NetError('ERR_PROXY_CONNECTION_FAILED', { cause });
    });
    const socket = isTls ? await encrypt(plain, host, { ca }) : plain;
    return { socket, answer: await openTunnel(socket, target, headers) };
  };
  let { socket, answer } = await ask({});
  // Name and password go to a proxy only when it asks for them in the one form in which they can be sent.
  const isAsked = () => answer.statusCode === 407 && offersBasic(answer.headers['proxy-authenticate'] ?? '');
  if (login && isAsked()) {
    const authorization = `Basic ${Buffer.from(login).toString('base64')}`;
    ({ socket, answer } = await ask({ 'Proxy-Authorization': authorization }));
  }
  if (answer.statusCode === 200) return socket;
  const challenge = answer.headers['proxy-authenticate'];
  const wish = challenge ? `, it asks for a log-in by ${challenge}` : '';
  const missing = login ? 'ERR_INVALID_AUTH_CREDENTIALS' : 'ERR_PROXY_AUTH_REQUESTED';
  throw new NetError(isAsked() ? missing : 'ERR_TUNNEL_CONNECTION_FAILED', {
    cause: `The proxy ${host}:${port} has refused: ${answer.statusCode} ${answer.statusMessage}${wish}`,
  });
}
