/*
 * Makes what a TLS client needs to be tried out: certificates by the `openssl` command, tokens
 * that hold them, and servers that ask for them. The files from `makeCertificate` feed the rest:
 * they can sign further certificates, go onto a token with `storeOnToken`, or identify a server.
 * Both kinds of server choose a free port and are handed over only when they listen, and the
 * caller must close them.
 */
import { execFileSync, spawn } from 'node:child_process';
import { createPrivateKey, randomBytes } from 'node:crypto';
import { mkdtempSync, readFileSync } from 'node:fs';
import type { RequestListener } from 'node:http';
import { createServer, type Server, type ServerOptions } from 'node:https';
import type { AddressInfo } from 'node:net';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { CKA, CKC, ObjectClass } from '../../platform/cryptoki/constants';
import { bool, ulong } from '../hvswkeystore/attributes';
import { SO_PIN } from '../hvswkeystore/fixture';
import { makeObject } from '../hvswkeystore/objects';
import { parsePrivateKeyInfo } from '../hvswkeystore/private-key-info';
import { softwareKeyStore } from '../hvswkeystore/settings';
import { TokenFolder } from '../hvswkeystore/token-folder';

/** Files with a certificate and its key. */
export interface KeyFiles {
  cert: string;
  key: string;
}

const KEY_ARGUMENTS = {
  RSA: ['-newkey', 'rsa:2048'],
  EC: ['-newkey', 'ec', '-pkeyopt', 'ec_paramgen_curve:P-256'],
};

/** Signs itself without an issuer. It is good for this computer as a server, and for clients. */
export function makeCertificate(
  name: string,
  type: keyof typeof KEY_ARGUMENTS = 'EC',
  issuer?: KeyFiles,
): KeyFiles {
  const folder = mkdtempSync(join(homedir(), 'certificate-'));
  const files = { cert: join(folder, 'cert.pem'), key: join(folder, 'key.pem') };
  // `-x509` alone gives a certificate signed with its own key; with `-CA` the issuer signs it, and
  // it may sign no others. `name` goes only into the subject. The names that a client accepts for
  // a server are `localhost` and `::1`, whatever `name` is.
  execFileSync(
    'openssl',
    [
      ...['req', '-x509', '-nodes', '-days', '2', '-subj', `/CN=${name}`, ...KEY_ARGUMENTS[type]],
      ...['-keyout', files.key, '-out', files.cert, '-addext', 'subjectAltName=DNS:localhost,IP:::1'],
      ...(issuer ? ['-CA', issuer.cert, '-CAkey', issuer.key, '-addext', 'basicConstraints=CA:FALSE'] : []),
    ],
    { stdio: 'ignore' },
  );
  return files;
}

/** Puts certificate and key on a new token of the software key store. Gives their CKA_ID in hex. */
export function storeOnToken(
  { cert, key }: KeyFiles,
  { label, pin }: { label: string; pin: string },
): string {
  // The random folder name lets several tokens with the same label lie side by side.
  const token = new TokenFolder(join(softwareKeyStore().folder, randomBytes(8).toString('hex')));
  token.initialize(SO_PIN, label, { pin });
  const tokenKey = token.unlock('user', pin);
  const objects = token.openObjects(token.header);
  const id = randomBytes(32);
  const pkcs8 = createPrivateKey(readFileSync(key)).export({ type: 'pkcs8', format: 'der' });
  // Certificate and key share this id, because `readClientKey` looks for both by the one `cid`.
  const common = [
    [CKA.ID, id],
    [CKA.TOKEN, bool(true)],
  ] as const;
  const privateKey = new Map([
    ...common,
    [CKA.CLASS, ulong(ObjectClass.PRIVATE_KEY)],
    ...parsePrivateKeyInfo(pkcs8),
  ]);
  const certificate = new Map([
    ...common,
    [CKA.CLASS, ulong(ObjectClass.CERTIFICATE)],
    [CKA.CERTIFICATE_TYPE, ulong(CKC.X_509)],
    [CKA.VALUE, execFileSync('openssl', ['x509', '-in', cert, '-outform', 'DER'])],
  ]);
  objects.add([makeObject(privateKey), makeObject(certificate)], tokenKey);
  return id.toString('hex');
}

/** A gateway that checks its clients' certificates itself, and takes none but its own. */
export async function startStrictServer(
  { cert, key }: KeyFiles,
  version: 'tls1_2' | 'tls1_3',
): Promise<{ port: number; close(): void }> {
  const child = spawn(
    'openssl',
    [
      ...['s_server', '-accept', 'localhost:0', '-cert', cert, '-key', key, `-${version}`, '-www'],
      ...['-Verify', '1', '-verify_return_error', '-CAfile', cert],
    ],
    { stdio: ['ignore', 'pipe', 'ignore'] },
  );
  let output = '';
  // Leaving the loop would otherwise destroy the stream, and with it the pipe into which openssl
  // may still write.
  for await (const text of child.stdout.iterator({ destroyOnReturn: false })) {
    output += text;
    // `.*` runs to the last colon of the line, so `ACCEPT [::1]:40123` gives 40123 as well.
    const port = /^ACCEPT .*:(\d+)$/m.exec(output)?.[1];
    if (port) return { port: Number(port), close: () => void child.kill() };
  }
  throw new Error(`openssl has ended: ${output}`);
}

/** A server that asks for a certificate and takes any. `answer` may do with the connection what it likes. */
export async function startServer(
  { cert, key }: KeyFiles,
  answer: RequestListener,
  options: ServerOptions = {},
): Promise<Server & { port: number }> {
  const identity = { cert: readFileSync(cert), key: readFileSync(key) };
  const server = createServer(
    { ...identity, requestCert: true, rejectUnauthorized: false, ...options },
    answer,
  );
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  return Object.assign(server, { port: (server.address() as AddressInfo).port });
}
