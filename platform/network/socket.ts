import { type IncomingMessage, request } from 'node:http';
import { connect, isIP, type Socket } from 'node:net';
import type { Duplex } from 'node:stream';
import tls, { type ConnectionOptions, type TLSSocket } from 'node:tls';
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
export function startTls(socket: Duplex, host: string, options: ConnectionOptions): Promise<TLSSocket> {
  return new Promise((resolve, reject) => {
    if (socket.destroyed) throw new NetError('ERR_CONNECTION_RESET');
    // An address can't be named in the handshake. The certificate is checked against it all the same.
    const servername = isIP(host) ? '' : host;
    const encrypted = tls.connect({ ...options, socket, host, servername, rejectUnauthorized: false });
    // The plain socket no longer sees what moves.
    if ('setTimeout' in socket) (socket as Socket).setTimeout(0);
    limitIdle(encrypted);
    encrypted.on('error', reject);
    // A peer that hangs up in the middle of the handshake causes no error by itself.
    encrypted.once('close', () => reject(new NetError('ERR_CONNECTION_RESET')));
    encrypted.once('secureConnect', () => resolve(encrypted));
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

function limitIdle(socket: Socket, timeoutMs = IDLE_LIMIT_MS): void {
  socket.removeAllListeners('timeout');
  socket.setTimeout(timeoutMs, () => socket.destroy(new NetError('ERR_TIMED_OUT')));
}
