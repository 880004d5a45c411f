import { existsSync, readFileSync } from 'node:fs';
import { type IncomingMessage, request } from 'node:http';
import { connect, isIP, type Socket } from 'node:net';
import { type ConnectionOptions, connect as connectTls, rootCertificates, type TLSSocket } from 'node:tls';
import { offersBasic } from '../../common/http-challenge';
import type { ClientKey } from './device-key';
import type { Options, ProxyAddress } from './options';

const UNKNOWN_ISSUER = /ISSUER|SELF_SIGNED|LEAF_SIGNATURE/;

/** A connection to the server, which has proved by its certificate that it is the one meant. */
export async function openConnection(options: Options, key: ClientKey | undefined): Promise<TLSSocket> {
  const { chain } = options;
  if (!chain || !existsSync(chain)) return connectTrusting(undefined, options, key);
  const own = readFileSync(chain, 'utf8');
  try {
    return await connectTrusting([own], options, key);
  } catch (error) {
    if (!UNKNOWN_ISSUER.test((error as NodeJS.ErrnoException).code ?? '')) throw error;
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
  const socket = proxy ? await openTunnel(proxy, `${host}:${port}`, ca) : await open(ip, port);
  return encrypt(socket, host, { ca, ...key });
}

const open = (host: string, port: number) => ready(connect({ host, port }), 'connect');

function encrypt(socket: Socket, host: string, options: ConnectionOptions): Promise<TLSSocket> {
  // An address can't be named in the handshake. The certificate is checked against it all the same.
  const servername = isIP(host) ? '' : host;
  const settings = { ...options, socket, host, servername, rejectUnauthorized: true };
  return ready(connectTls(settings), 'secureConnect');
}

function ready<T extends Socket>(socket: T, event: string): Promise<T> {
  return new Promise((resolve, reject) => {
    socket.once(event, () => resolve(socket));
    socket.on('error', reject);
    socket.once('close', () => reject(new Error('The other side has hung up')));
  });
}

async function openTunnel(proxy: ProxyAddress, target: string, ca: string[] | undefined): Promise<Socket> {
  const { host, port, isTls, login } = proxy;
  const ask = async (headers: Record<string, string>) => {
    const plain = await open(host, port);
    const socket = isTls ? await encrypt(plain, host, { ca }) : plain;
    return { socket, answer: await askForTunnel(socket, target, headers) };
  };
  let { socket, answer } = await ask({});
  const challenge = answer.headers['proxy-authenticate'] ?? '';
  // Name and password go to a proxy only when it asks for them in the one form in which they can be sent.
  if (answer.statusCode === 407 && login && offersBasic(challenge)) {
    const authorization = `Basic ${Buffer.from(login).toString('base64')}`;
    ({ socket, answer } = await ask({ 'Proxy-Authorization': authorization }));
  }
  if (answer.statusCode === 200) return socket;
  const wish = challenge && `, it asks for a log-in by ${challenge}`;
  throw new Error(
    `The proxy ${host}:${port} has refused: ${answer.statusCode} ${answer.statusMessage}${wish}`,
  );
}

function askForTunnel(
  socket: Socket,
  target: string,
  headers: Record<string, string>,
): Promise<IncomingMessage> {
  return new Promise((resolve, reject) => {
    const settings = { method: 'CONNECT', path: target, headers: { Host: target, ...headers } };
    const call = request({ ...settings, createConnection: () => socket });
    call.on('error', reject);
    call.once('connect', resolve);
    call.end();
  });
}
