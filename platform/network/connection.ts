import type { Duplex } from 'node:stream';
import tls, { type SecureContext, type TLSSocket } from 'node:tls';
import { forgetAuthorities, ownAuthorities } from './authorities';
import { startTls } from './socket';

/** Any certificate passes: the caller checks it before anything is sent. */
export async function encrypt(socket: Duplex, host: string): Promise<TLSSocket> {
  const encrypted = await startTls(socket, host, { secureContext: trustIn(await ownAuthorities()) });
  if (!encrypted.authorized) forgetAuthorities();
  return encrypted;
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
