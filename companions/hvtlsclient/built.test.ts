/*
 * Runs the built client as a process of its own and checks what it prints and with which code it
 * ends. Before the tests the program is built and a root certificate made that vouches for the
 * servers here. A test typically starts a server or proxy in this process, puts it into `closing`,
 * and calls `run` with `address` and the options of its case. Certificates and tokens lie on the
 * disk, where the client reads them.
 */
import { spawn, spawnSync } from 'node:child_process';
import { X509Certificate } from 'node:crypto';
import { once } from 'node:events';
import { readFileSync, writeFileSync } from 'node:fs';
import type { ServerOptions } from 'node:https';
import { type AddressInfo, createServer as createTcpServer, type Socket } from 'node:net';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { Readable } from 'node:stream';
import type { TLSSocket } from 'node:tls';
import { gzipSync } from 'node:zlib';
import { build } from 'vite';
import { afterEach, beforeAll, describe, expect, it } from 'vitest';
import { type ProxyOptions, startForwardProxy } from '../../testbed/world/forward-proxy';
import { PIN, SO_PIN } from '../hvswkeystore/fixture';
import { softwareKeyStore } from '../hvswkeystore/settings';
import { TokenFolder } from '../hvswkeystore/token-folder';
import { type KeyFiles, makeCertificate, startServer, storeOnToken } from './fixture';

/** As somebody could type it. */
const ODD_PIN = '-7 of "clubs"';

const libs = join(homedir(), 'libs');
/**
 * What a test has started goes in before its expectations are checked, so that `afterEach` stops
 * it even when one fails.
 */
const closing: { close(): void }[] = [];
let root: KeyFiles;
let serverKey: KeyFiles;

beforeAll(async () => {
  const configFile = join(import.meta.dirname, '../vite.config.ts');
  await build({ configFile, logLevel: 'warn', build: { outDir: libs } });
  root = makeCertificate('Root');
  serverKey = makeCertificate('localhost', 'EC', root);
});

afterEach(() => {
  for (const each of closing.splice(0)) each.close();
});

async function run(options: Record<string, string | number | true>, ...more: string[]) {
  const args = Object.entries(options).flatMap(([name, value]) =>
    value === true ? [`--${name}`] : [`--${name}`, String(value)],
  );
  // Not `spawnSync` here: the servers and proxies live in this process and couldn't answer while
  // it waits.
  const child = spawn(join(libs, 'hvtlsclient'), ['--stdin']);
  child.stdin.end(JSON.stringify([...args, ...more]));
  const output = { stdout: '', stderr: '' };
  child.stdout.on('data', (text) => (output.stdout += text));
  child.stderr.on('data', (text) => (output.stderr += text));
  // `close` comes after both output streams have ended; at `exit` some of the text could still be
  // on its way.
  const [code] = await once(child, 'close');
  return { code, ...output };
}

const address = { host: 'localhost', ip: '127.0.0.1', path: '/a?b=c', method: 'GET' };

/** A server that says who has called, and how. */
async function startEcho(options: ServerOptions = {}) {
  const server = await startServer(
    serverKey,
    async (request, response) => {
      const { method, url, headers } = request;
      // Without a client certificate this is an empty object, and `JSON.stringify` leaves the
      // missing fingerprint out.
      const { fingerprint256 } = (request.socket as TLSSocket).getPeerCertificate();
      const body = Buffer.concat(await request.toArray()).toString();
      response
        .writeHead(201)
        .end(JSON.stringify({ fingerprint256, method, url, language: headers['x-a'], body }));
    },
    options,
  );
  closing.push(server);
  return server.port;
}

/**
 * There are two layers of JSON: the client's output holds the body in Base64, and the body is JSON
 * again.
 */
function answerOf({ stdout }: { stdout: string }) {
  const { status, body } = JSON.parse(stdout) as { status: string; body: string };
  return { status, body: JSON.parse(Buffer.from(body, 'base64').toString('utf8')) as unknown };
}

it.each(['RSA', 'EC'] as const)('proves with its %s key who it is, in TLS 1.2 and 1.3', async (type) => {
  const files = makeCertificate('Device', type, root);
  // Another token of this label must not lose a try.
  storeOnToken(files, { label: type, pin: SO_PIN });
  // Both tokens have the same label and the same key pair, but each has an id and a PIN of its
  // own. So only `cid` leads to the right one.
  const cid = storeOnToken(files, { label: type, pin: ODD_PIN });
  const file = join(homedir(), 'body.json');
  // The ä takes two bytes in UTF-8, so a length counted in characters would cut the body short.
  writeFileSync(file, '{"ä":1}');
  for (const maxVersion of ['TLSv1.2', 'TLSv1.3'] as const) {
    const port = await startEcho({ maxVersion });
    const key = { token: type, cid, pin: ODD_PIN, chain: root.cert };
    const result = await run({ ...address, ...key, port, method: 'PUT', file }, '--header', 'X-A: b: c');
    expect(result).toMatchObject({ code: 0, stderr: '' });
    expect(answerOf(result)).toEqual({
      status: '201',
      body: {
        fingerprint256: new X509Certificate(readFileSync(files.cert)).fingerprint256,
        method: 'PUT',
        url: '/a?b=c',
        language: 'b: c',
        body: '{"ä":1}',
      },
    });
  }
  // Two zeros say that two tokens of this label exist, and that the PIN of the one was not tried
  // in vain on the other.
  const tokens = TokenFolder.list(softwareKeyStore().folder).filter(({ header }) => header.label === type);
  expect(tokens.map((token) => token.countFailed('user'))).toEqual([0, 0]);
});

it.each([
  { way: 'on its command line', args: ['--host', 'localhost'], input: '', reason: '--ip is missing' },
  { way: 'by standard input', args: ['--stdin'], input: '["--pin", "12', reason: 'holds no JSON list' },
])('says what is wrong with its options $way, without repeating them', ({ args, input, reason }) => {
  const { status, stderr } = spawnSync(join(libs, 'hvtlsclient'), args, { input, encoding: 'utf8' });
  expect({ status, stderr }).toEqual({ status: 1, stderr: expect.stringContaining(reason) });
  // The broken list of the second case ends in a piece of a PIN, and the message of a failed
  // `JSON.parse` can quote its input.
  expect(stderr).not.toContain('12');
});

// `asked` counts the CONNECT requests. The client first asks without name and password, though it
// has them, and again with them only after a 407 that offers Basic: hence 1 for the open proxies
// and 2 for the others. An IPv6 address needs brackets before the port, as in `[::1]:443`.
it.each([
  { name: 'that takes everybody', login: undefined, isTls: false, asked: 1 },
  { name: 'to an IPv6 address', login: undefined, isTls: false, asked: 1, host: '::1', target: '[::1]' },
  { name: 'that wants a log-in', login: 'ann:-secret x', isTls: false, asked: 2 },
  { name: 'that speaks TLS and wants a log-in', login: 'ann:-secret x', isTls: true, asked: 2 },
])('goes through a proxy $name', async ({ login, isTls, asked, host = 'localhost', target = host }) => {
  // The proxy can show the server's certificate because it is reached as `localhost` too; the
  // client checks a TLS proxy's name and issuer as well.
  const tls = isTls ? { cert: readFileSync(serverKey.cert), key: readFileSync(serverKey.key) } : undefined;
  const proxy = await startForwardProxy({ login, tls });
  closing.push(proxy);
  const port = await startEcho();
  const kind = isTls ? 'https' : 'http';
  const through = { [`${kind}ProxyHost`]: 'localhost', [`${kind}ProxyPort`]: proxy.port };
  const person = { proxyAuthReq: true, proxyUserName: 'ann', proxyPassword: '-secret x' } as const;
  const result = await run({ ...address, host, port, chain: root.cert, ...through, ...person });
  expect(result).toMatchObject({ code: 0, stderr: '' });
  expect(proxy.requests).toEqual(Array(asked).fill(`CONNECT ${target}:${port}`));
});

describe('ends with the reason when', () => {
  let key: { token: string; cid: string; pin: string };
  beforeAll(() => {
    const cid = storeOnToken(makeCertificate('Device'), { label: 'Device keys', pin: PIN });
    key = { token: 'Device keys', cid, pin: PIN };
  });

  it.each([
    { name: 'the PIN is wrong', options: { pin: 'wrong' }, reason: 'CKR_PIN_INCORRECT' },
    { name: 'no token has the key', options: { token: 'Lost' }, reason: 'on a token "Lost"' },
    {
      name: 'the port is closed',
      options: { port: 1 },
      reason: 'connect ECONNREFUSED 127.0.0.1:1 (net::ERR_CONNECTION_REFUSED)',
    },
    { name: 'nobody vouches for the server', options: { chain: '' }, reason: 'ERR_CERT_AUTHORITY_INVALID' },
    {
      name: 'the server has another name',
      options: { host: 'b.example' },
      reason: 'ERR_CERT_COMMON_NAME_INVALID',
    },
  ])('$name', async ({ options, reason }) => {
    const port = await startEcho();
    // The case's options come last and replace the good ones. With the host `b.example` the client
    // still reaches the server by its `ip`, and only then finds that the certificate is for
    // another name.
    const result = await run({ ...address, ...key, port, chain: root.cert, ...options });
    expect(result).toEqual({ code: 1, stdout: '', stderr: expect.stringContaining(reason) });
  });

  it.each([
    { name: 'says nothing', onConnection: () => {}, reason: 'nothing has come for 1 s (net::ERR_TIMED_OUT)' },
    {
      name: 'hangs up',
      onConnection: (socket: Socket) => socket.end(),
      reason: 'net::ERR_CONNECTION_RESET',
    },
  ])('the server $name', async ({ onConnection, reason }) => {
    const server = createTcpServer(onConnection).listen(0, '127.0.0.1');
    await once(server, 'listening');
    closing.push(server);
    const { port } = server.address() as AddressInfo;
    const result = await run({ ...address, port, timeout: 1 });
    expect(result).toEqual({ code: 1, stdout: '', stderr: expect.stringContaining(reason) });
  });

  // `asked` shows whether the password has gone out: 1 when the proxy offers no Basic or refuses
  // with 403 at once, 2 when it was sent. After that a second 407 means a wrong log-in, and a 403
  // a refused tunnel. The word Basic inside a quoted realm must not count as an offer.
  it.each<{ name: string; proxyOptions: ProxyOptions; reason: string; asked?: number }>([
    { name: 'opens no way', proxyOptions: { refuseTunnel: 403 }, reason: 'has refused: 403' },
    {
      name: 'wants a log-in in another form',
      proxyOptions: { login: 'ann:secret', challenge: 'Negotiate, NTLM' },
      reason: 'asks for a log-in by Negotiate, NTLM',
    },
    {
      name: 'wants Digest for a realm called Basic',
      proxyOptions: { login: 'ann:secret', challenge: 'Digest realm="x, Basic y", nonce="1"' },
      reason: 'asks for a log-in by Digest',
    },
    {
      name: 'takes the log-in and opens no way',
      proxyOptions: { login: 'ann:secret', refuseTunnel: 403 },
      reason: 'net::ERR_TUNNEL_CONNECTION_FAILED',
      asked: 2,
    },
    {
      name: 'refuses the log-in',
      proxyOptions: { login: 'ann:other' },
      reason: 'net::ERR_INVALID_AUTH_CREDENTIALS',
      asked: 2,
    },
  ])('the proxy $name', async ({ proxyOptions, reason, asked = 1 }) => {
    const proxy = await startForwardProxy(proxyOptions);
    closing.push(proxy);
    const person = { proxyAuthReq: true, proxyUserName: 'ann', proxyPassword: 'secret' } as const;
    const through = { httpProxyHost: 'localhost', httpProxyPort: proxy.port, ...person };
    const result = await run({ ...address, ...through });
    expect(result).toEqual({ code: 1, stdout: '', stderr: expect.stringContaining(reason) });
    expect(proxy.requests).toHaveLength(asked);
  });
});

it('gives what has come of an answer that breaks off', async () => {
  const server = await startServer(serverKey, (_, response) => {
    // Promises 100 bytes and sends 5. The connection is cut only in the callback of `write`, when
    // these have been handed on; cut earlier, they might never arrive.
    response.writeHead(200, { 'Content-Length': 100 });
    response.write('{"a":', () => response.destroy());
  });
  closing.push(server);
  const { code, stdout } = await run({ ...address, port: server.port, chain: root.cert });
  expect(code).toBe(0);
  expect(JSON.parse(stdout)).toEqual({ status: '200', body: Buffer.from('{"a":').toString('base64') });
});

it('takes a long answer that comes steadily, however long it takes', async () => {
  const server = await startServer(serverKey, (_, response) => {
    let parts = 0;
    // 50 parts, one every 50 ms, take about 2.5 s, more than the `timeout` of 1 s. That limit is
    // for each gap and not for the whole. 50 × 50,000 bytes make the 2,500,000 expected below.
    const coming = setInterval(() => {
      response.write(Buffer.alloc(50_000));
      if (++parts < 50) return;
      clearInterval(coming);
      response.end();
    }, 50);
  });
  closing.push(server);
  const { stdout } = await run({ ...address, port: server.port, chain: root.cert, timeout: 1 });
  expect(Buffer.from(JSON.parse(stdout).body, 'base64')).toHaveLength(2_500_000);
});

it.each([
  { name: 'refuses', ip: '127.0.0.2' },
  // Nobody has it: from here it is silent, or there is no way.
  { name: 'says nothing', ip: '192.0.2.1' },
])("takes the host's other address when the known one $name", async ({ ip }) => {
  const port = await startEcho();
  expect(await run({ ...address, ip, port, chain: root.cert })).toMatchObject({ code: 0, stderr: '' });
});

it('unpacks an answer that was packed unasked', async () => {
  const server = await startServer(serverKey, (_, response) => {
    response.writeHead(200, { 'Content-Encoding': 'gzip' }).end(gzipSync('{"a":1}'));
  });
  closing.push(server);
  expect(answerOf(await run({ ...address, port: server.port, chain: root.cert }))).toEqual({
    status: '200',
    body: { a: 1 },
  });
});

it('ends an endless answer', async () => {
  // Makes a block only when the stream asks for one, so a slow reader holds it back and the memory
  // doesn't fill.
  function* endless() {
    for (;;) yield Buffer.alloc(64 * 1024);
  }
  const server = await startServer(serverKey, (_, response) => void Readable.from(endless()).pipe(response));
  closing.push(server);
  const { code, stdout } = await run({ ...address, port: server.port, chain: root.cert });
  // The first 30 characters do: 24 up to the body's opening quote, then six `A`, as zero bytes
  // look in Base64.
  expect({ code, stdout: stdout.slice(0, 30) }).toEqual({
    code: 0,
    stdout: '{"status":"200","body":"AAAAAA',
  });
});
