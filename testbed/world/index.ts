import { webcrypto } from 'node:crypto';
import { mkdirSync, writeFileSync } from 'node:fs';
import { createServer, type Server } from 'node:http';
import { createServer as createTlsServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import * as pkijs from 'pkijs';
import { Authorities, extension, toDer } from './authority/authorities';
import { toPem } from './authority/containers';
import { revocationRoutes } from './authority/revocation';
import { createEcKey, toName } from './certificates';
import { controlRoutes } from './control';
import { exampleAccount } from './example/account';
import { exampleProfiles } from './example/profiles';
import { exampleScripts } from './example/scripts';
import { identityProviderRoutes } from './identity-provider';
import { answerWith } from './server';
import { serviceRoutes } from './service/routes';
import { SignIns } from './sign-ins';
import { type State, StateFile } from './state';
import { updateRoutes } from './updates';
import { webPageRoutes } from './web-page/routes';
import type { World } from './world';

export interface WorldOptions {
  /** Keeps the state, the log and the root certificate. */
  folder: string;
  /** 0, or none: a free one. */
  port?: number;
  tlsPort?: number;
  /** Under this name it is reached by TLS on the usual port, by those whose proxy knows the way. */
  name?: string;
  /** What its root certificate says beside the usual. */
  rootExtensions?: pkijs.Extension[];
}

export interface RunningWorld extends World {
  /** For the calls with a device certificate; the others are answered there too. */
  readonly tlsPort: number;
  /** The plain one of this computer, also when there is a name. */
  readonly localAddress: string;
  /** The root certificate, as PEM. */
  readonly caFile: string;
  stop(): Promise<void>;
}

/**
 * Starts the world outside the program: web service, identity provider, certificate authorities and update
 * feed, on this machine alone. `state` is what it knows, and may be changed while it runs.
 */
export async function startWorld({
  folder,
  port = 0,
  tlsPort = 0,
  name,
  rootExtensions,
}: WorldOptions): Promise<RunningWorld> {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const plain = createServer();
  const localAddress = `http://localhost:${await listen(plain, port)}`;
  const address = name ? `https://${name}` : localAddress;
  try {
    const file = new StateFile(folder);
    const state: State = file.load() ?? { ...structuredClone(exampleAccount), profiles: [] };
    const save = () => file.save(state);
    const authorities = new Authorities(address, state.authorities, save, rootExtensions);
    // Not by the file's absence: it is there as soon as the first authority has a key.
    if (state.profiles.length === 0) {
      state.profiles = exampleProfiles(await exampleScripts(authorities));
      save();
    }

    const caFile = join(folder, 'ca.pem');
    const root = await authorities.get('root');
    writeFileSync(caFile, toPem('CERTIFICATE', toDer(root.certificate)));
    const world = { address, state, save, authorities, signIns: new SignIns(), overrides: [], calls: [] };
    const logFile = join(folder, 'calls.log');
    writeFileSync(logFile, '');
    const answer = answerWith(world, routes, logFile);
    // Whoever comes without a certificate, or with a strange one, is to get an answer that says so.
    const asksForCertificate = { requestCert: true, rejectUnauthorized: false };
    const secure = createTlsServer(
      { ...(await serverIdentity(authorities, name)), ...asksForCertificate },
      answer,
    );
    const chosenTlsPort = await listen(secure, tlsPort);
    plain.on('request', answer);
    return Object.assign(world, {
      tlsPort: chosenTlsPort,
      localAddress,
      caFile,
      stop: async () => void (await Promise.all([close(plain), close(secure)])),
    });
  } catch (error) {
    await close(plain);
    throw error;
  }
}

const routes = [
  ...serviceRoutes,
  ...identityProviderRoutes,
  ...revocationRoutes,
  ...updateRoutes,
  ...controlRoutes,
  ...webPageRoutes,
];

/** The same host name as the clients', so that both take the same address for it. */
async function listen(server: Server, port: number): Promise<number> {
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject).listen(port, 'localhost', resolve);
  });
  return (server.address() as AddressInfo).port;
}

function close(server: Server): Promise<void> {
  return new Promise((resolve) => {
    server.close(() => resolve());
    server.closeAllConnections();
  });
}

/** A new certificate for each start: its key is nowhere but in memory. */
async function serverIdentity(
  authorities: Authorities,
  name = 'localhost',
): Promise<{ key: string; cert: string }> {
  const { keys, publicKey } = await createEcKey();
  const names = new pkijs.GeneralNames({ names: [new pkijs.GeneralName({ type: 2, value: name })] });
  const certificate = await authorities.certify(await authorities.get('root'), {
    subject: toName([['CN', name]]),
    publicKey,
    days: 365,
    extensions: [extension(pkijs.id_SubjectAltName, names.toSchema())],
  });
  const key = Buffer.from(await webcrypto.subtle.exportKey('pkcs8', keys.privateKey));
  return { key: toPem('PRIVATE KEY', key), cert: toPem('CERTIFICATE', toDer(certificate)) };
}
