import { type IncomingMessage, request } from 'node:http';
import { connect, isIP, type Socket } from 'node:net';
import type { Duplex } from 'node:stream';
import tls, { type SecureContext, type TLSSocket } from 'node:tls';
import { forgetAuthorities, ownAuthorities } from './authorities';
import { NetError } from './net-error';

/** A connection on which nothing moves for so long is given up, whatever the caller allows. */
const IDLE_LIMIT_MS = 300_000;

interface ConnectOptions {
  host: string;
  port: number;
  signal?: AbortSignal;
  timeoutMs?: number;
}

export function openSocket({
  host,
  port,
  signal,
  timeoutMs = IDLE_LIMIT_MS,
}: ConnectOptions): Promise<Socket> {
  return new Promise((resolve, reject) => {
    const socket = connect({ host, port, signal });
    socket.on('error', reject);
    limitIdle(socket, timeoutMs);
    socket.once('connect', () => {
      limitIdle(socket);
      resolve(socket);
    });
  });
}

/** Any certificate passes: the caller checks it before anything is sent. */
export async function encrypt(socket: Duplex, host: string): Promise<TLSSocket> {
  const secureContext = trustIn(await ownAuthorities());
  if (socket.destroyed) throw new NetError('ERR_CONNECTION_RESET');
  return new Promise((resolve, reject) => {
    const servername = isIP(host) ? '' : host;
    const encrypted = tls.connect({ socket, host, servername, rejectUnauthorized: false, secureContext });
    // The plain socket no longer sees what moves.
    if ('setTimeout' in socket) (socket as Socket).setTimeout(0);
    limitIdle(encrypted);
    encrypted.on('error', reject);
    // A peer that hangs up in the middle of the handshake causes no error by itself.
    encrypted.once('close', () => reject(new NetError('ERR_CONNECTION_RESET')));
    encrypted.once('secureConnect', () => {
      if (!encrypted.authorized) forgetAuthorities();
      resolve(encrypted);
    });
  });
}

/** Asks a proxy for a way through. Any status but 200 means that there is none. */
export function openTunnel(
  socket: Duplex,
  target: string,
  headers: Record<string, string>,
): Promise<IncomingMessage> {
  return new Promise((resolve, reject) => {
    const call = request({
      method: 'CONNECT',
      path: target,
      headers: { host: target, ...headers },
      createConnection: () => socket,
    });
    call.on('error', reject);
    call.once('connect', resolve);
    call.end();
  });
}

let trust: { own: string[]; context: SecureContext } | undefined;

/** Making it takes 70 ms, so it is kept. Nothing where only the usual authorities are trusted. */
function trustIn(own: string[]): SecureContext | undefined {
  if (own.length === 0) return undefined;
  if (trust?.own !== own) {
    trust = { own, context: tls.createSecureContext({ ca: [...tls.rootCertificates, ...own] }) };
  }
  return trust.context;
}

function limitIdle(socket: Socket, timeoutMs = IDLE_LIMIT_MS): void {
  socket.removeAllListeners('timeout');
  socket.setTimeout(timeoutMs, () => socket.destroy(new NetError('ERR_TIMED_OUT')));
}
