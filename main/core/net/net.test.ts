import { once } from 'node:events';
import { writeFileSync } from 'node:fs';
import { createServer, type RequestListener } from 'node:http';
import { type AddressInfo, createServer as createTcpServer, type Server, Socket } from 'node:net';
import { homedir } from 'node:os';
import { delimiter, join, resolve } from 'node:path';
import { Readable } from 'node:stream';
import { brotliCompressSync, deflateSync, gzipSync } from 'node:zlib';
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import type { ProxySettings } from '../../../common/configuration';
import { defaultSession } from '../../../platform/network';
import '../../../testbed/harness/announced-script.mjs';
import { type ForwardProxy, startForwardProxy } from '../../../testbed/world/forward-proxy';
import { startTranslator } from '../../locales';
import { ConfigManager } from '../config/config-manager';
import { NetConnException } from '../errors';
import { type FetchRequest, NetworkManager } from './network-manager';
import { ProxyManager } from './proxy-manager';

/**
 * Whatever a test opens puts its closing function here. The list outlives the single test, so
 * afterEach has to empty it as well as call its entries.
 */
const closing: (() => void)[] = [];
for (const method of ['log', 'info', 'debug'] as const)
  vi.spyOn(console, method).mockImplementation(() => {});
const network = NetworkManager.getInstance();
const proxies = ProxyManager.getInstance();

/**
 * Port 0 lets the system pick a free port, so the number is known only once listening has begun.
 * That is why the address is read after the wait.
 */
async function listen(server: Server): Promise<number> {
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  closing.push(() => server.close());
  return (server.address() as AddressInfo).port;
}

const web = async (listener: RequestListener) => `http://127.0.0.1:${await listen(createServer(listener))}`;
/**
 * Writes raw text and then leaves the connection open, which an HTTP server would not do. With an
 * empty text the client is connected but hears nothing. The empty error handler is needed because
 * a client that gives up may reset the socket, and an unhandled error event would end the test
 * run.
 */
const tcp = async (head: string) =>
  `http://127.0.0.1:${await listen(createTcpServer((socket) => void socket.on('error', () => {}).write(head)))}`;

/** Stores settings as the dashboard does, and applies them. */
async function useProxy(
  custom: Partial<ProxySettings['customProxy']>,
  login?: [name: string, password: string],
  type: ProxySettings['type'] = 'custom',
) {
  // The type becomes 'basic' as soon as a login is passed, even one with an empty password. The
  // test of the empty password relies on this.
  const [userName = '', password = ''] = login ?? [];
  const proxySettings: ProxySettings = {
    type,
    authInfo: { type: login ? 'basic' : 'none', userName, password },
    customProxy: { type: 'http', server: '127.0.0.1', port: '1', pacFileURL: '', ...custom },
    source: 'config',
  };
  // The settings are stored before the session is set up. Log-ins read the stored settings at the
  // moment a proxy asks, not a copy made here.
  ConfigManager.getInstance().update({ setting: { proxySettings } });
  await proxies.setProxyToSession(defaultSession);
}

// Takes back the proxy that an earlier test has given to the session. The stored settings are not
// touched here.
beforeEach(() => defaultSession.setProxy({ mode: 'direct' }));
afterEach(() => {
  // splice(0) hands over all entries and leaves the list empty, so no server is closed a second
  // time after the next test.
  for (const close of closing.splice(0)) close();
  vi.restoreAllMocks();
  // restoreAllMocks has just undone the silencing from the top of the module, so log is silenced
  // anew.
  vi.spyOn(console, 'log').mockImplementation(() => {});
});

describe('a request', () => {
  it('gives any status back as an answer', async () => {
    const url = await web(
      (_, response) => void response.writeHead(404, 'Gone Fishing', { 'X-A': 'b' }).end('nö'),
    );
    // A 404 must resolve, not reject. Data holds three bytes, as the ö takes two in UTF-8, while
    // body is the same answer decoded.
    expect(await network.fetch({ url })).toMatchObject({
      status: 404,
      statusMessage: 'Gone Fishing',
      headers: { 'x-a': 'b' },
      data: Buffer.from('nö'),
      body: 'nö',
    });
  });

  // The rows cover the edges of the encoding. The subarray starts at offset 1 of its buffer, so
  // ignoring the offset would send the zero byte too. The number 0 is falsy but still a body. A
  // type given by the caller wins whatever its upper and lower case. Null sends neither body nor
  // type, hence the word "undefined" followed by a bare space.
  it.each<{ body: unknown; headers?: FetchRequest['headers']; sent: string }>([
    { body: 'ü', sent: 'text/plain; charset=utf-8 ü' },
    { body: new Uint8Array([0, 65, 66]).subarray(1), sent: 'application/octet-stream AB' },
    { body: { a: 1 }, sent: 'application/json {"a":1}' },
    { body: 0, sent: 'text/plain; charset=utf-8 0' },
    { body: { a: 1 }, headers: { 'content-TYPE': 'x/y' }, sent: 'x/y {"a":1}' },
    { body: null, sent: 'undefined ' },
  ])('sends $body with $headers as "$sent"', async ({ body, headers, sent }) => {
    const url = await web(async (request, response) => {
      response.end(`${request.headers['content-type']} ${Buffer.concat(await request.toArray())}`);
    });
    expect((await network.fetch({ url, method: 'POST', headers, body })).body).toBe(sent);
  });

  it.each([
    { name: 'never answers', url: () => tcp('') },
    {
      name: 'stops in the middle of its answer',
      // Nine bytes are promised and three come, so the client has the headers and part of the body
      // but never sees the end.
      url: () => tcp('HTTP/1.1 200 OK\r\nContent-Length: 9\r\n\r\nabc'),
    },
    {
      name: 'drips its answer',
      url: () =>
        web((_, response) => {
          // One byte comes every 20 ms, far more often than the limit of 0.3 seconds. A limit that
          // started afresh with every part would never run out, so the amount that arrives has to
          // count as well.
          const dripping = setInterval(() => response.write('.'), 20);
          // The timer ends with the connection. Otherwise it would go on writing after the client
          // has given up.
          response.on('close', () => clearInterval(dripping));
        }),
    },
  ])('to a server that $name ends with its time-out, and the next one goes on', async ({ url }) => {
    const good = await web((_, response) => void response.end('good'));
    const stalled = network.fetch({ url: await url(), timeout: 0.3 });
    // Asked for while the stalled request still holds the lock. It can be answered only if the
    // time-out releases that lock.
    const next = network.fetch({ url: good });
    const error = await stalled.catch((reason) => reason);
    expect(error).toBeInstanceOf(NetConnException);
    expect(error.message).toMatch(/^Timed out trying to connect server host "127.0.0.1"/);
    expect((await next).body).toBe('good');
  });

  it('takes a long answer that comes steadily, however long it takes', async () => {
    const url = await web((_, response) => {
      let parts = 0;
      // Fifty parts at 50 ms each take about 2.5 seconds, well over the limit of 1 second, and add
      // up to 50 × 50,000 = 2,500,000 bytes. The limit therefore must not cover the request as a
      // whole.
      const coming = setInterval(() => {
        response.write(Buffer.alloc(50_000));
        if (++parts < 50) return;
        clearInterval(coming);
        response.end();
      }, 50);
    });
    expect((await network.fetch({ url, timeout: 1 })).data).toHaveLength(2_500_000);
  });

  it('waits for the body as long as it has waited for the answer', async () => {
    // Only the interval functions are replaced, so the test moves the waiting limit by hand while
    // the sockets work in real time.
    vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
    onTestFinished(() => void vi.useRealTimers());
    const request = vi.spyOn(defaultSession, 'request');
    const server = createServer();
    const url = `http://127.0.0.1:${await listen(server)}`;
    // The listener is set before the request goes out, so the event can't be missed. Its second
    // argument is the response, which the test answers step by step.
    const asked = once(server, 'request');
    const fetched = network.fetch({ url, timeout: 10 });
    const [, answer] = await asked;
    vi.advanceTimersByTime(9_000);
    // Sends the headers alone. The request to the session resolves with them while the body is
    // still outstanding.
    answer.flushHeaders();
    // The client must have received the headers and renewed its limit before the clock moves
    // again. The two waits of 9 seconds make 18, more than the limit of 10, and pass only because
    // the second is counted from zero.
    await request.mock.results[0]!.value;
    vi.advanceTimersByTime(9_000);
    answer.end('late');
    expect((await fetched).body).toBe('late');
  });

  it.each([
    { coding: 'gzip', pack: gzipSync },
    { coding: 'deflate', pack: deflateSync },
    { coding: 'br', pack: brotliCompressSync },
  ])('reads an answer that was packed unasked: $coding', async ({ coding, pack }) => {
    const url = await web(
      (_, response) => void response.setHeader('Content-Encoding', coding).end(pack('{"ä":1}')),
    );
    // The ä takes two bytes, so the text comes out right only if the bytes are unpacked first and
    // decoded afterwards.
    expect((await network.fetch({ url })).body).toBe('{"ä":1}');
  });

  it.each<{ name: string; answer: RequestListener; text: RegExp }>([
    {
      name: 'breaks off',
      // The connection is cut in the callback of the write, after "half" has been handed over, so
      // the break falls into the body and not before the answer.
      answer: (_, response) => void response.write('half', () => response.destroy()),
      text: /^Connection reset by server/,
    },
    {
      name: 'breaks off in a packed part',
      // Fifteen bytes hold the ten-byte gzip header and a little data. The HTTP answer itself ends
      // properly, so the trouble shows only while unpacking.
      answer: (_, response) =>
        void response.setHeader('Content-Encoding', 'gzip').end(gzipSync('x'.repeat(99)).subarray(0, 15)),
      text: /^Something else has answered in place of server host "127.0.0.1"/,
    },
    {
      name: 'is the page on which a hotel asks for a log-in',
      // The status is 200 by default. Together with isForData, the HTML type alone makes the
      // request fail, before the body is read.
      answer: (_, response) => void response.setHeader('Content-Type', 'text/html').end('<html>'),
      text: /^Something else has answered in place of server host "127.0.0.1"/,
    },
    {
      name: 'goes on for ever',
      answer: (_, response) =>
        void Readable.from(
          (function* () {
            // No length is announced, so only counting can stop this. Fifteen chunks make 983,040
            // bytes and the sixteenth brings 1,048,576, which is over the limit of 1,000,000.
            for (;;) yield Buffer.alloc(64 * 1024);
          })(),
        ).pipe(response),
      text: /^Something else has answered/,
    },
  ])('says in the words of the user that an answer $name', async ({ answer, text }) => {
    const request = { url: await web(answer), isForData: true, maxBytes: 1_000_000 };
    await expect(network.fetch(request)).rejects.toThrow(text);
  });

  it('waits for the one before it', async () => {
    let running = 0;
    const url = await web((_, response) => {
      running++;
      // The counter is read before it is lowered. If both requests were under way within the 50
      // ms, the first answer would be 2 instead of 1.
      setTimeout(() => response.end(String(running--)), 50);
    });
    const answers = await Promise.all([network.fetch({ url }), network.fetch({ url })]);
    expect(answers.map(({ body }) => body)).toEqual(['1', '1']);
  });
});

describe('through a proxy that demands a log-in', () => {
  it('arrives with the stored password', async () => {
    const target = await web((_, response) => void response.end('arrived'));
    const proxy = await startForwardProxy({ login: 'ann:secret' });
    closing.push(proxy.close);
    await useProxy({ port: String(proxy.port) }, ['ann', 'secret']);
    const url = `${target.replace('127.0.0.1', 'shop.example')}/`;
    expect((await network.fetch({ url })).body).toBe('arrived');
    // The proxy sees the same request twice: first without a log-in, which it turns down, then
    // with the stored password.
    expect(proxy.requests).toEqual([`GET ${url}`, `GET ${url}`]);
  });

  it.each([
    {
      name: 'without a password',
      login: undefined,
      text: /^Tunnel connection failure trying to access server host "shop/,
      asked: 1,
    },
    {
      name: 'with a wrong one',
      login: ['ann', 'wrong'] as [string, string],
      text: /^Error connecting to server host "shop/,
      asked: 2,
    },
  ])('fails $name', async ({ login, text, asked }) => {
    // With no password stored, the request ends at the first demand, so the proxy is asked once. A
    // wrong password costs a second request, whose refusal leads to the other message.
    const proxy = await startForwardProxy({ login: 'ann:secret' });
    closing.push(proxy.close);
    await useProxy({ port: String(proxy.port) }, login);
    const error = await network.fetch({ url: 'https://shop.example/' }).catch((reason) => reason);
    expect(error).toMatchObject({ message: expect.stringMatching(text), url: 'https://shop.example/' });
    expect(proxy.requests).toHaveLength(asked);
  });

  it('tells each proxy a refused password once, until the settings are stored again', async () => {
    // The stored password will be "old". The strict proxy refuses it and the kind one takes it, so
    // the test can tell a rest for one proxy from a rest for all.
    const [strict, kind] = await Promise.all(
      ['ann:new', 'ann:old'].map((login) => startForwardProxy({ login })),
    );
    closing.push(strict!.close, kind!.close);
    const script = `function FindProxyForURL(url, host) {
      return "PROXY 127.0.0.1:" + (host === "kind.example" ? ${kind!.port} : ${strict!.port}) }`;
    const store = () =>
      useProxy({ type: 'pac', pacFileURL: `data:,${encodeURIComponent(script)}` }, ['ann', 'old']);
    const url = 'https://strict.example/';
    await store();
    // Only the first round sends the password. In the next two the proxy is resting and gets none,
    // but the user reads the same message.
    for (let round = 0; round < 3; round++)
      await expect(network.fetch({ url })).rejects.toThrow(/configured proxy/);
    // The proxy handed to the TLS client program lacks the password too. Otherwise that program
    // would add further wrong log-ins.
    expect(await proxies.resolveSessionProxy(url)).not.toHaveProperty('authInfo');
    expect(strict!.wrongLogins).toBe(1);
    // The status 502 comes from the kind proxy itself, so it has accepted the password although
    // the strict one is resting.
    expect((await network.fetch({ url: 'http://kind.example/' })).status).toBe(502);
    // Storing the same settings again is enough to end the rest, so the count of wrong log-ins
    // rises from 1 to 2.
    await store();
    await expect(network.fetch({ url })).rejects.toThrow(/configured proxy/);
    expect(strict!.wrongLogins).toBe(2);
  });

  it('lengthens its rest after each refusal, however many requests were refused side by side', async () => {
    // The rests are measured with performance.now(), so this is the only clock to move.
    vi.useFakeTimers({ toFake: ['performance'] });
    onTestFinished(() => void vi.useRealTimers());
    const proxy = await startForwardProxy({ login: 'ann:new' });
    closing.push(proxy.close);
    await useProxy({ port: String(proxy.port) }, ['ann', 'old']);
    const refusedAt: number[] = [];
    const checkUntil = async (end: number, from = 0) => {
      for (let minute = from; minute <= end; minute += 5) {
        const before = proxy.wrongLogins;
        // fetchAside goes past the lock, so both calls can be refused in the same minute. The
        // second refusal finds the proxy already resting and must not double the rest.
        const call = () => network.fetchAside({ url: 'https://shop.example/' });
        await Promise.allSettled([call(), call()]);
        if (proxy.wrongLogins > before) refusedAt.push(minute);
        // 300,000 ms are the five minutes by which the loop counts, so the clock and the variable
        // stay in step.
        vi.advanceTimersByTime(300_000);
      }
    };
    await checkUntil(200);
    // The first rest lasts 30 minutes. The next is doubled to 60, which is also the longest, so
    // refusals follow at 30, 90 and 150. The one after that would come at 210, beyond the end of
    // the loop.
    expect(refusedAt.splice(0)).toEqual([0, 30, 90, 150]);

    // The password is taken for a day. A later refusal is a new trouble.
    vi.advanceTimersByTime(86_400_000);
    // The last rest ended more than an hour ago, so the length starts again at 30 minutes instead
    // of staying at 60.
    await checkUntil(30);
    expect(refusedAt).toEqual([0, 30]);
  });

  it('logs in at a second one, to which the answer leads', async () => {
    const [first, second] = await Promise.all([1, 2].map(() => startForwardProxy({ login: 'ann:secret' })));
    closing.push(first!.close, second!.close);
    const target = await web(({ headers }, response) => {
      // The port comes from the Host header, as the listener is written before its server has one.
      // The redirect leads back to the same server under another name, for which the script picks
      // the second proxy.
      const { port } = new URL(`http://${headers.host}`);
      if (headers.host?.startsWith('far')) response.end('arrived');
      else response.writeHead(302, { location: `http://far.example:${port}/` }).end();
    });
    const script = `function FindProxyForURL(url, host) {
      return "PROXY 127.0.0.1:" + (host === "far.example" ? ${second!.port} : ${first!.port}) }`;
    await useProxy({ type: 'pac', pacFileURL: `data:,${encodeURIComponent(script)}` }, ['ann', 'secret']);
    expect((await network.fetch({ url: target.replace('127.0.0.1', 'near.example') })).body).toBe('arrived');
  });
});

describe('where the network announces a script', () => {
  const url = 'http://shop.example/';
  let own: ForwardProxy;
  let announced: ForwardProxy;

  // Two proxies compete here: "own" stands in the system settings through http_proxy, and
  // "announced" is named only by the script. Both demand the same log-in, so a test can see which
  // of them is given the password.
  beforeEach(async () => {
    own = await startForwardProxy({ login: 'ann:secret' });
    announced = await startForwardProxy({ login: 'ann:secret' });
    closing.push(own.close, announced.close);
    vi.stubEnv('NODE_ENV', 'development');
    vi.stubEnv('HKW_PLATFORM', 'mac');
    // The folder of the testbed goes first, so its tools are found before those of the system that
    // have the same name.
    vi.stubEnv('PATH', [resolve('testbed/mac-tools'), process.env.PATH].join(delimiter));
    vi.stubEnv('auto_proxy', 'detect');
    vi.stubEnv('http_proxy', `http://127.0.0.1:${own.port}`);
    const script = `function FindProxyForURL(url, host) {
      return host === "inside.example" ? "DIRECT" : "PROXY 127.0.0.1:${announced.port}" }`;
    const { port } = new URL(await web((_, response) => void response.end(script)));
    vi.stubEnv('ANNOUNCED_SCRIPT_PORT', port);
    // Comes last, when the environment already describes both proxies and the script is being
    // served.
    await useProxy({}, ['ann', 'secret'], 'system');
  });
  afterEach(() => vi.unstubAllEnvs());

  it('the proxy of the system settings still gets its password', async () => {
    // Nothing listens behind the proxy, which says so.
    expect((await network.fetch({ url })).status).toBe(502);
    // Two requests mean a demand and a log-in that was taken. The other proxy must see none, not
    // even one without a password.
    expect(own.requests).toHaveLength(2);
    expect(announced.requests).toEqual([]);
    expect(await proxies.resolveSessionProxy(url)).toMatchObject({
      port: String(own.port),
      authInfo: { password: 'secret' },
    });
  });

  it('hosts that the script knows inside are reached without a proxy', async () => {
    expect(await defaultSession.resolveProxy('http://inside.example/')).toBe('DIRECT');
  });

  it('its proxy goes first where no password is set, as that of the settings can be left over', async () => {
    await useProxy({}, undefined, 'system');
    // Without a login this proxy lets everybody through, so nothing makes the client turn to the
    // one of the settings.
    announced.login = undefined;
    expect((await network.fetch({ url })).status).toBe(502);
    // Two calls lead to a single CONNECT in the list below, so what the first has found out must
    // serve the second.
    for (let call = 0; call < 2; call++)
      expect((await proxies.resolveSessionProxy(url)).port).toBe(String(announced.port));
    // Each answer of a proxy takes as long as its host is far away.
    expect(announced.requests).toEqual([`GET ${url}`, 'CONNECT shop.example:80']);
    expect(own.requests).toEqual([]);
  });

  it.each([
    { name: 'by name and password', challenge: 'Basic realm="office"' },
    { name: 'in a form that only browsers know', challenge: 'Negotiate' },
  ])('its proxy leaves the turn to that of the settings when it wants a log-in $name', async (row) => {
    await useProxy({}, undefined, 'system');
    announced.challenge = row.challenge;
    own.login = undefined;
    expect((await network.fetch({ url })).status).toBe(502);
    // A single request shows that the demand alone decides. The client doesn't come back to this
    // proxy, with or without a password.
    expect(announced.requests).toEqual([`GET ${url}`]);
    expect((await proxies.resolveSessionProxy(url)).port).toBe(String(own.port));
  });

  it('leads on when the proxy of the system settings is not there, but gets no password', async () => {
    own.close();
    await expect(network.fetch({ url })).rejects.toThrow(/enter it in the proxy settings as a custom proxy/);
    // The proxy has asked for a log-in and nothing was sent in reply, although a password is
    // stored: a proxy known only from the network must not get it.
    expect(announced.requests).toEqual([`GET ${url}`]);
    const proxy = await proxies.resolveSessionProxy(url);
    expect(proxy).toEqual({ type: 'HTTP', server: '127.0.0.1', port: String(announced.port) });
  });
});

it.each([
  {
    text: 'net::ERR_CONNECTION_REFUSED',
    url: 'http://a.example',
    isUpdate: false,
    message: /^Cannot connect to server host "a.example",/,
  },
  {
    text: 'x ERR_NAME_NOT_RESOLVED',
    url: 'http://a.example',
    isUpdate: true,
    message: /^Cannot resolve update server host "a.example",/,
  },
  {
    text: 'ERR_CONNECTION_RESET',
    url: 'https://a.example:8443/p',
    isUpdate: false,
    message: /"https:\/\/a.example:8443"\./,
  },
  {
    text: 'ERR_CONNECTION_RESET',
    url: 'https://a.example/p',
    isUpdate: false,
    message: /"https:\/\/a.example"\./,
  },
  {
    text: 'is not signed 404',
    url: '',
    isUpdate: true,
    message: /^Cannot find the required file on the update server\./,
  },
  { text: 'something else', url: 'http://a.example', isUpdate: false, message: /^something else$/ },
])('says "$text" of $url in the words of the user', ({ text, url, isUpdate, message }) => {
  // The error code may stand anywhere in the text, and a text without a known code comes back
  // unchanged. An address that can't be parsed, such as the empty one, leaves the host names blank
  // instead of throwing. A port appears only where the address names one.
  expect(network.getNetErrorMsg(text, url, isUpdate)).toMatch(message);
});

it.each([
  { isUpdate: false, server: 'zum Server „a.example“' },
  { isUpdate: true, server: 'zum Update-Server „a.example“' },
])('names $server in German', ({ isUpdate, server }) => {
  startTranslator('de');
  // The language holds for the whole module, so English has to come back even if the expectation
  // fails.
  onTestFinished(() => startTranslator('en'));
  expect(network.getNetErrorMsg('ERR_CONNECTION_REFUSED', 'http://a.example', isUpdate)).toContain(server);
});

describe('the proxy for the TLS client program', () => {
  const DIRECT = { type: 'DIRECT', server: '', port: '' };
  const followScript = (answer: string) => {
    // JSON.stringify turns the answer into a quoted literal, so it can stand in the script as it
    // is.
    const script = `function FindProxyForURL() { return ${JSON.stringify(answer)} }`;
    return useProxy({ type: 'pac', pacFileURL: `data:,${encodeURIComponent(script)}` }, ['ann', 'secret']);
  };

  // Brackets around an IPv6 address are removed, the keyword may be in lower case, and a missing
  // port becomes 80 for PROXY. SOCKS5 gives the direct connection, as this kind of proxy is not
  // handed on.
  it.each([
    { answer: 'DIRECT', is: DIRECT },
    { answer: 'HTTPS p.example:443', is: { type: 'HTTPS', server: 'p.example', port: '443' } },
    { answer: 'PROXY [2001:db8::1]:80', is: { type: 'HTTP', server: '2001:db8::1', port: '80' } },
    { answer: 'SOCKS5 p.example:1080', is: DIRECT },
    { answer: 'proxy p.example:8080', is: { type: 'HTTP', server: 'p.example', port: '8080' } },
    { answer: 'PROXY p.example', is: { type: 'HTTP', server: 'p.example', port: '80' } },
  ])('is taken from "$answer" without a probe', async ({ answer, is }) => {
    await followScript(answer);
    // The spy only watches and lets calls through. With a single candidate there is nothing to
    // choose, so testing the connection would only cost time.
    const probe = vi.spyOn(proxies, 'isProxyReachable');
    expect(await proxies.resolveSessionProxy('https://a.example/')).toMatchObject(is);
    expect(probe).not.toHaveBeenCalled();
  });

  it('is the first that can be reached, with the log-in of the settings', async () => {
    const live = await listen(createTcpServer());
    const gone = createTcpServer();
    const dead = await listen(gone);
    // Listening first and closing again yields a port number on which nobody answers now.
    gone.close();
    // The leading DIRECT doesn't end the search, port 99999 is above the highest one, 65535, and
    // the third entry is dead. The last one wins despite its two spaces.
    await followScript(`DIRECT; PROXY p:99999; PROXY 127.0.0.1:${dead}; HTTPS  127.0.0.1:${live}`);
    expect(await proxies.resolveSessionProxy('https://a.example/')).toEqual({
      type: 'HTTPS',
      server: '127.0.0.1',
      port: String(live),
      authInfo: expect.objectContaining({ userName: 'ann', password: 'secret' }),
    });
    // Here the live server is a SOCKS one, which doesn't count, and the other is dead, so the
    // direct connection remains.
    await followScript(`PROXY 127.0.0.1:${dead}; SOCKS 127.0.0.1:${live}`);
    expect(await proxies.resolveSessionProxy('https://a.example/')).toEqual(DIRECT);
  });

  it('comes without a log-in whose password is empty', async () => {
    await useProxy({}, ['ann', '']);
    expect(await proxies.resolveSessionProxy('https://a.example/')).not.toHaveProperty('authInfo');
  });

  it('waits less for one that has said nothing a moment ago', async () => {
    vi.useFakeTimers({ toFake: ['Date'] });
    onTestFinished(() => void vi.useRealTimers());
    // Replaces the waiting itself: each probe is told at once that its time is over, while the
    // length it asked for is recorded.
    const waits = vi.spyOn(Socket.prototype, 'setTimeout').mockImplementation(function (
      this: Socket,
      _,
      giveUp,
    ) {
      // The callback runs as a microtask, so the caller has its socket back before it is told to
      // give up.
      if (giveUp) queueMicrotask(giveUp);
      return this;
    });
    await followScript('PROXY 127.0.0.1:1; DIRECT');
    const resolve = () => proxies.resolveSessionProxy('https://a.example/');
    expect([await resolve(), await resolve(), await resolve()]).toEqual([DIRECT, DIRECT, DIRECT]);
    vi.advanceTimersByTime(300_000);
    await resolve();
    // The first probe waits 5 seconds. The next two wait 1 second, as the silence is still fresh.
    // After 300,000 ms, five minutes, the full wait is back.
    expect(waits.mock.calls.map(([ms]) => ms)).toEqual([5000, 1000, 1000, 5000]);
  });

  it.each([
    {
      custom: { type: 'https', server: '2001:db8::1', port: '8443' } as const,
      answer: 'HTTPS [2001:db8::1]:8443',
    },
    {
      custom: { type: 'pac', pacFileURL: 'data:,function FindProxyForURL(){return"PROXY q:1"}' } as const,
      answer: 'PROXY q:1',
    },
  ])('follows the settings $custom', async ({ custom, answer }) => {
    await useProxy(custom);
    // An IPv6 server is stored without brackets but needs them here, to set the address apart from
    // the port.
    expect(await defaultSession.resolveProxy('https://a.example/')).toBe(answer);
  });
});

it('follows the administrator, who can put a proxy over the settings and take it away again', async () => {
  await useProxy({ server: 'own.example', port: '1' });
  const overlay = join(homedir(), '.halvern-keyward', 'extra-conf.json');
  const customProxy = { type: 'http', server: 'office.example', port: '8080', pacFileURL: '' };
  const authInfo = { type: 'none', userName: '', password: '' };
  const answers = (proxy: string) =>
    vi.waitFor(async () => expect(await defaultSession.resolveProxy('http://a.example')).toBe(proxy), 5000);
  writeFileSync(
    overlay,
    JSON.stringify({ setting: { proxySettings: { type: 'custom', authInfo, customProxy } } }),
  );
  await answers('PROXY office.example:8080');
  // An empty object names no proxy any more, so the settings stored at the start must show through
  // again. They have to survive the overlay unchanged.
  writeFileSync(overlay, '{}');
  await answers('PROXY own.example:1');
});
