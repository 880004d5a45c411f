import { createServer, type IncomingMessage, request } from 'node:http';
import { createServer as createTlsServer, type ServerOptions } from 'node:https';
import { type AddressInfo, connect } from 'node:net';
import type { Duplex } from 'node:stream';

export interface ForwardProxy {
  port: number;
  /** Swallows whatever comes, or hangs up at once, as a network that is none. */
  network: 'up' | 'silent' | 'down';
  /** What it was asked for, such as "GET http://host/path" and "CONNECT host:443", refusals included. */
  requests: string[];
  /** How often somebody came with a name and password that it doesn't take. */
  wrongLogins: number;
  /** "name:password" that it demands now. */
  login?: string;
  /** How it asks for the log-in. */
  challenge: string;
  close(): void;
}

export interface ProxyOptions {
  /** "name:password" that it demands. */
  login?: string;
  /** How it asks for the log-in: in the Basic form unless given. */
  challenge?: string;
  /** Speaks TLS to its clients. */
  tls?: ServerOptions;
  /** Status of every answer to CONNECT, in place of a tunnel. */
  refuseTunnel?: number;
  /** Where ports of the names outside lie on this computer: at the same number unless given. */
  ports?: Record<number, number>;
}

/** A real HTTP proxy on loopback. It reaches every host name on this computer, so that names can be made up. */
export async function startForwardProxy({
  login,
  challenge = 'Basic realm="office"',
  tls,
  refuseTunnel,
  ports = {},
}: ProxyOptions = {}): Promise<ForwardProxy> {
  const requests: string[] = [];
  const isLoggedIn = ({ headers }: IncomingMessage) => {
    const given = headers['proxy-authorization'];
    const isRight = !proxy.login || given === `Basic ${Buffer.from(proxy.login).toString('base64')}`;
    if (given && !isRight) proxy.wrongLogins++;
    return isRight;
  };

  const server = tls ? createTlsServer(tls) : createServer();
  const isUp = (client: Duplex) => {
    if (proxy.network === 'down') client.destroy();
    return proxy.network === 'up';
  };
  server.on('request', (incoming, answer) => {
    if (!isUp(incoming.socket)) return;
    requests.push(`${incoming.method} ${incoming.url}`);
    if (!isLoggedIn(incoming)) {
      answer.writeHead(407, { 'Proxy-Authenticate': proxy.challenge }).end('log in first');
      return;
    }
    const { port, pathname, search } = new URL(incoming.url ?? '');
    const { 'proxy-authorization': _, ...headers } = incoming.headers;
    const onward = request({
      host: 'localhost',
      port: ports[Number(port) || 80] ?? port,
      method: incoming.method,
      path: pathname + search,
      headers,
    });
    onward.on('error', () => answer.writeHead(502).end());
    onward.on('response', (response) => {
      answer.writeHead(response.statusCode ?? 502, response.headers);
      response.pipe(answer);
    });
    incoming.pipe(onward);
  });
  server.on('connect', (incoming, client) => {
    if (!isUp(client)) return;
    requests.push(`CONNECT ${incoming.url}`);
    client.on('error', () => {});
    if (!isLoggedIn(incoming)) {
      client.end(
        `HTTP/1.1 407 Log in\r\nProxy-Authenticate: ${proxy.challenge}\r\nContent-Length: 0\r\n\r\n`,
      );
      return;
    }
    if (refuseTunnel) {
      client.end(`HTTP/1.1 ${refuseTunnel} No\r\nContent-Length: 0\r\n\r\n`);
      return;
    }
    const port = Number(incoming.url?.split(':').at(-1));
    const target = connect(ports[port] ?? port, 'localhost', () => {
      client.write('HTTP/1.1 200 OK\r\n\r\n');
      target.pipe(client).pipe(target);
    });
    target.on('error', () => client.destroy());
    // A client that breaks off doesn't end its side.
    client.on('close', () => target.destroy());
  });

  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const proxy: ForwardProxy = {
    port: (server.address() as AddressInfo).port,
    network: 'up',
    requests,
    wrongLogins: 0,
    login,
    challenge,
    close() {
      server.close();
      server.closeAllConnections();
    },
  };
  return proxy;
}
