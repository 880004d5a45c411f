import { webcrypto } from 'node:crypto';
import { Socket } from 'node:dgram';
import { createServer, type IncomingMessage, type RequestListener, type ServerResponse } from 'node:http';
import { createServer as createTlsServer } from 'node:https';
import {
  type AddressInfo,
  createServer as createTcpServer,
  type Server,
  Socket as TcpSocket,
} from 'node:net';
import { delimiter, resolve } from 'node:path';
import { Readable } from 'node:stream';
import tls from 'node:tls';
import * as pkijs from 'pkijs';
import { QuickJS } from 'quickjs-wasi';
import { afterEach, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest';
import '../../testbed/harness/announced-script.mjs';
import { startCpuClock } from '../../testbed/harness/cpu-clock';
import { type Identity, issue, toDer } from '../../testbed/world/certificates';
import { type ForwardProxy, type ProxyOptions, startForwardProxy } from '../../testbed/world/forward-proxy';
import { type CertificateCheck, type LoginRequest, type NetRequest, NetworkSession } from './index';
import { toNetError } from './net-error';

/**
 * Replaced before each test, so passwords, scripts and settings that one test leaves in its
 * session don't reach the next. Helpers such as useSystemScript read the variable when they are
 * called and so act on the current session.
 */
let session: NetworkSession;
/**
 * What the helpers opened during the running test. Code that starts a server or replaces a
 * prototype method pushes its undoing here.
 */
const closing: (() => void)[] = [];
let trusted: { key: string; cert: string };
/**
 * Has the same names as the trusted one but no link to the planted root, so a refusal on localhost
 * can come from its issuer alone.
 */
let unknown: { key: string; cert: string };

/**
 * Port 0 lets the system pick a free port, so servers don't collide. The port can be read only
 * once the server listens, hence the wait before address().
 */
async function listen(server: Server): Promise<number> {
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  closing.push(() => server.close());
  return (server.address() as AddressInfo).port;
}

async function proxy(options?: ProxyOptions): Promise<ForwardProxy> {
  const started = await startForwardProxy(options);
  closing.push(started.close);
  return started;
}

/**
 * Takes a free port and gives it up at once, so a connection to it is refused. The second close
 * after the test does nothing, as a server that no longer runs ignores it when no callback is
 * passed.
 */
async function deadPort(): Promise<number> {
  const server = createTcpServer();
  const port = await listen(server);
  server.close();
  return port;
}

/**
 * Echoes what reached the server. Behind a proxy this shows that the server got a path such as
 * "/a?b=c" and the original host, not the whole URL that the proxy was sent.
 */
const answer: RequestListener = (request, response) => {
  response.end(`${request.method} ${request.url} ${request.headers.host}`);
};
const web = (listener: RequestListener = answer) => listen(createServer(listener));
/**
 * The default is read at the call, so this must be called from within a test, when beforeAll has
 * filled in the certificate.
 */
const secureWeb = (identity = trusted) => listen(createTlsServer(identity, answer));

async function text(response: IncomingMessage): Promise<string> {
  return Buffer.concat(await response.toArray()).toString();
}

/**
 * The encoding keeps characters such as "#" and "%" in a script from being taken as part of the
 * URL's own syntax.
 */
const pac = (body: string) =>
  `data:text/plain,${encodeURIComponent(`function FindProxyForURL(url, host) { ${body} }`)}`;

/**
 * Turns a generated identity into the text form that Node's TLS servers take. The label "PRIVATE
 * KEY" goes with the PKCS#8 export; another export format would need another label.
 */
async function pem(identity: Identity): Promise<{ key: string; cert: string }> {
  const wrap = (label: string, bytes: Uint8Array) =>
    `-----BEGIN ${label}-----\n${Buffer.from(bytes).toString('base64')}\n-----END ${label}-----\n`;
  const key = new Uint8Array(await webcrypto.subtle.exportKey('pkcs8', identity.keys.privateKey));
  return { key: wrap('PRIVATE KEY', key), cert: wrap('CERTIFICATE', toDer(identity.certificate)) };
}

beforeAll(async () => {
  // Type 2 marks a DNS name. Clients compare the host with these names, so a test host that must
  // pass the check has to be listed here.
  const names = new pkijs.GeneralNames({
    names: ['localhost', 'shop.example'].map((value) => new pkijs.GeneralName({ type: 2, value })),
  });
  const extensions = [
    new pkijs.Extension({ extnID: '2.5.29.17', critical: false, extnValue: names.toSchema().toBER() }),
  ];
  const ca = await issue({ subject: [['CN', 'Company root']], isCA: true });
  trusted = await pem(await issue({ subject: [['CN', 'shop.example']], issuer: ca, extensions, serial: 2 }));
  unknown = await pem(await issue({ subject: [['CN', 'stranger']], extensions }));
  // As a runtime does that can read the certificates of the operating system.
  const roots = await pem(ca);
  // Changes the shared module object, so it has to happen before a session asks for the
  // certificates. Types other than "system" get an empty list, which leaves the planted root as
  // the one that this function gives out.
  Object.assign(tls, { getCACertificates: (type: string) => (type === 'system' ? [roots.cert] : []) });
});

// Going straight by default keeps the proxy settings of the machine that runs the tests out of
// them. Tests about proxies override it.
beforeEach(() => {
  session = new NetworkSession();
  session.setProxy({ mode: 'direct' });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllEnvs();
  // splice(0) hands over the entries and empties the list in one go, so nothing is closed again
  // after the next test.
  for (const close of closing.splice(0)) close();
});

describe('a proxy that demands a log-in', () => {
  // The password has a colon and a letter outside ASCII on purpose. In "ann:pä:ss" the first colon
  // ends the user name, so the rest, "pä:ss", must arrive whole and in the encoding that the proxy
  // expects.
  const onLogin = vi.fn((_: LoginRequest) => ({ userName: 'ann', password: 'pä:ss' }));
  // Forgets the calls but keeps the answer, so the counts below start at zero in each row.
  beforeEach(() => onLogin.mockClear());

  it.each([
    { name: 'an address in the clear', secure: false, tlsToProxy: false },
    { name: 'an encrypted address', secure: true, tlsToProxy: false },
    { name: 'an encrypted address through an encrypted proxy', secure: true, tlsToProxy: true },
  ])('lets requests to $name through, and is told the password once', async ({ secure, tlsToProxy }) => {
    const port = await (secure ? secureWeb() : web());
    const { port: proxyPort, requests } = await proxy({
      login: 'ann:pä:ss',
      tls: tlsToProxy ? trusted : undefined,
    });
    session.setProxy({
      mode: 'fixed_servers',
      proxyRules: `${tlsToProxy ? 'https' : 'http'}://localhost:${proxyPort}`,
    });
    const url = `${secure ? 'https' : 'http'}://shop.example:${port}/a?b=c`;
    const send = async () =>
      text(await session.request({ url, method: 'POST', body: Buffer.from('x'), onLogin }));

    expect(await send()).toBe(`POST /a?b=c shop.example:${port}`);
    expect(await send()).toBe(`POST /a?b=c shop.example:${port}`);
    // A proxy sees the whole URL of a request in the clear, but just host and port of an encrypted
    // one, whose path travels inside the tunnel.
    const line = secure ? `CONNECT shop.example:${port}` : `POST ${url}`;
    // The first send takes two requests, one that is turned away and one with the password. The
    // second send takes one, as it carries the remembered password from the start.
    expect(requests).toEqual([line, line, line]);
    expect(onLogin.mock.calls).toEqual([
      [
        {
          isProxy: true,
          host: 'localhost',
          port: proxyPort,
          challenge: 'Basic realm="office"',
          isRefused: false,
        },
      ],
    ]);

    // With the remembered password gone the next send has to ask again, which makes the second
    // call.
    session.clearAuthCache();
    await send();
    expect(onLogin).toHaveBeenCalledTimes(2);
  });

  // The scheme must be found among several, in any case of letters, and not inside a quoted value:
  // "Basic y" in the realm of the Digest challenge is no offer to log in with Basic. The last row
  // has just that decoy and must fail.
  it.each([
    { challenge: 'Negotiate, Digest realm="x, Basic y", nonce="1", BASIC realm="office"', sees: 'logs in' },
    { challenge: 'NTLM', sees: 'fails' },
    { challenge: 'Digest realm="x, Basic y", nonce="1"', sees: 'fails' },
  ])('$sees where the proxy asks for $challenge', async ({ challenge, sees }) => {
    const port = await web();
    const { port: proxyPort, requests } = await proxy({ login: 'ann:pä:ss', challenge });
    session.setProxy({ mode: 'fixed_servers', proxyRules: `http://127.0.0.1:${proxyPort}` });
    // Not awaited here, because the rows end differently: one gives a response, the others a
    // rejection that names the challenge in its cause.
    const answer = session.request({ url: `http://shop.example:${port}/`, onLogin });
    if (sees === 'logs in') expect((await answer).statusCode).toBe(200);
    else
      await expect(answer).rejects.toMatchObject({ cause: { message: expect.stringContaining(challenge) } });
    // Without a second request no password was sent.
    expect(requests).toHaveLength(sees === 'logs in' ? 2 : 1);
  });

  it('asks again for a wrong password, and its refusal stands when there is no answer', async () => {
    const { port: proxyPort } = await proxy({ login: 'ann:right' });
    session.setProxy({ mode: 'fixed_servers', proxyRules: `http://127.0.0.1:${proxyPort}` });
    // Gives a wrong password at the first call and nothing at the second. The mock counts a call
    // before it runs the function, so the length is already 1 during the first.
    const once = vi.fn((_: LoginRequest) =>
      once.mock.calls.length === 1 ? { userName: 'ann', password: 'wrong' } : undefined,
    );
    const response = await session.request({ url: 'http://shop.example/', onLogin: once });
    expect(response.statusCode).toBe(407);
    // The first question comes before any password was tried, the second after the proxy turned
    // one down, which isRefused tells the caller.
    expect(once.mock.calls.map(([{ isRefused }]) => isRefused)).toEqual([false, true]);
    // For a plain address the proxy's 407 is handed over as the response. Here it answers the
    // request for a tunnel, so there is no response of the site to give and the request fails.
    await expect(session.request({ url: 'https://shop.example/' })).rejects.toThrow(
      'net::ERR_TUNNEL_CONNECTION_FAILED',
    );
  });
});

describe('a proxy script', () => {
  it('leads past a dead first proxy', async () => {
    const port = await web();
    const { port: proxyPort, requests } = await proxy();
    const dead = await deadPort();
    // The dead entry has to be given up and the SOCKS entry passed over before the third one
    // serves. The request recorded by the proxy shows that DIRECT wasn't used in its place.
    session.setProxy({
      mode: 'pac_script',
      pacScript: pac(
        `return "PROXY 127.0.0.1:${dead}; SOCKS 127.0.0.1:1; PROXY 127.0.0.1:${proxyPort}; DIRECT"`,
      ),
    });
    const response = await session.request({ url: `http://shop.example:${port}/x` });
    expect(await text(response)).toBe(`GET /x shop.example:${port}`);
    expect(requests).toEqual([`GET http://shop.example:${port}/x`]);
  });

  /** Connections to it never open. Gives after how many ms they were given up, which takes no time here. */
  function silence(host: string): number[] {
    const waits: number[] = [];
    // Kept from before the spy, so connections to other hosts can still be opened for real.
    const { connect } = TcpSocket.prototype;
    const silent = vi.spyOn(TcpSocket.prototype, 'connect').mockImplementation(function (
      this: TcpSocket,
      ...options
    ) {
      // The options come in nested arrays, so they are searched as JSON text instead of by
      // position. Anything that doesn't name the silent host goes on to the real connect.
      if (!JSON.stringify(options).includes(`"host":"${host}"`)) return Reflect.apply(connect, this, options);
      // Replaces the timeout of this one socket: it notes the time asked for and reports it as
      // over at once. The microtask lets the caller finish its own step first. A timeout set
      // before connect would not be noted.
      this.setTimeout = (ms, giveUp) => {
        waits.push(ms);
        if (giveUp) queueMicrotask(giveUp);
        return this;
      };
      // Returns without connecting, so neither a connection nor an error is ever reported and the
      // timeout is the one way on.
      return this;
    });
    // The spy sits on the prototype that all TCP sockets share, so it must be gone before the next
    // test.
    closing.push(() => silent.mockRestore());
    return waits;
  }

  // The first of the two routes gets 5,000 ms. With a patience of 3,000 ms it gets 1,500, which
  // leaves time for the second. In the row with DIRECT the site itself is silent, but the proxy
  // can still reach it.
  it.each([
    { name: 'a proxy', first: 'PROXY silent.example:1', host: 'shop.example', waits: [5_000] },
    { name: 'the straight way', first: 'DIRECT', host: 'silent.example', waits: [5_000] },
    {
      name: 'a proxy, and calls end early',
      first: 'PROXY silent.example:1',
      host: 'shop.example',
      patienceMs: 3_000,
      waits: [1_500],
    },
  ])('leads past $name that says nothing', async ({ first, host, patienceMs, waits }) => {
    const port = await web();
    const { port: proxyPort } = await proxy();
    const given = silence('silent.example');
    session.setProxy({
      mode: 'pac_script',
      pacScript: pac(`return "${first}; PROXY 127.0.0.1:${proxyPort}"`),
    });
    expect((await session.request({ url: `http://${host}:${port}/`, patienceMs })).statusCode).toBe(200);
    expect(given).toEqual(waits);
  });

  // No log-in callback is passed, so the proxy can't be used, and the straight way ends in
  // silence. The error must still be the one about the log-in, since that is what the user can do
  // something about.
  it('leads to the log-in that an announced proxy wants, also where the straight way says nothing', async () => {
    const { port: proxyPort } = await proxy({ login: 'ann:right' });
    const script = `function FindProxyForURL() { return "PROXY 127.0.0.1:${proxyPort}; DIRECT" }`;
    useSystemScript('detect');
    vi.stubEnv('ANNOUNCED_SCRIPT_PORT', String(await web((_, response) => void response.end(script))));
    const waits = silence('silent.example');
    await expect(session.request({ url: 'http://silent.example/' })).rejects.toThrow(
      'net::ERR_PROXY_AUTH_REQUESTED',
    );
    // The single entry shows that the straight way was tried once and given up.
    expect(waits).toEqual([5_000]);
  });

  it('decides by host and address, and sees no path of an encrypted one', async () => {
    // The script puts what it was given into its answer, so the test can read there which URL it
    // saw and whether its own address looked like an IPv4 address.
    session.setProxy({
      mode: 'pac_script',
      pacScript: pac(`
        if (isInNet(host, "10.0.0.0", "255.0.0.0") || isPlainHostName(host)) return "DIRECT";
        return "PROXY p:1 " + encodeURIComponent(url) + " " + /^[0-9.]+$/.test(myIpAddress());`),
    });
    expect(await session.resolveProxy('http://10.1.1.1/')).toBe('DIRECT');
    expect(await session.resolveProxy('http://intranet/')).toBe('DIRECT');
    expect(await session.resolveProxy('http://a.example/p?q')).toContain(
      `${encodeURIComponent('http://a.example/p?q')} true`,
    );
    // The path and query "/p?q" are cut down to "/" for an encrypted address, while the plain one
    // above is passed whole.
    expect(await session.resolveProxy('https://a.example/p?q')).toContain(
      `${encodeURIComponent('https://a.example/')} true`,
    );
  });

  // A mask of zeros compares no bits, so any IPv4 address matches, whatever the machine's own one
  // is.
  const OWN_NET = 'isInNet(myIpAddress(), "0.0.0.0", "0.0.0.0")';
  it.each([
    { form: 'one line', script: 'function FindProxyForURL(url, host) { return "PROXY p:1"; }' },
    {
      form: 'its own address kept at the top',
      script:
        'var ip = myIpAddress(); function FindProxyForURL() { return isResolvable(ip) && "PROXY p:1"; }',
    },
    {
      form: 'its own address as a pattern',
      body: 'if (shExpMatch(myIpAddress(), "*.*")) return "PROXY p:1"',
    },
    { form: 'its own network', body: `return ${OWN_NET} ? "PROXY p:1" : "DIRECT"` },
    {
      form: 'networks in a callback',
      body: `var nets = [["10.0.0.0", "255.0.0.0"], ["127.0.0.0", "255.0.0.0"]];
        return nets.some(function (net) { return isInNet("localhost", net[0], net[1]); }) && "PROXY p:1";`,
    },
    {
      form: 'an address looked up once',
      body: 'var ip = dnsResolve("localhost"); if (isInNet(ip, "127.0.0.1", "255.255.255.255")) return "PROXY p:1";',
    },
    {
      form: 'functions of an object, and errors that are caught',
      script: `var rules = { find: (host) => { try { return dnsResolve(host) } catch (e) { return "caught" } } };
        function FindProxyForURL() { return rules.find("localhost") === "127.0.0.1" && "PROXY p:1" }`,
    },
    {
      form: 'names outside that nobody here knows',
      body: 'return isResolvable("no.such.name.invalid") ? "DIRECT" : "PROXY p:1"',
    },
    {
      form: 'domains',
      body: `if (isPlainHostName(host) || dnsDomainIs(host, ".corp.example") ||
          localHostOrDomainIs(host, "www.corp.example")) return "DIRECT";
        return "PROXY p:1";`,
    },
    {
      form: 'patterns with alternatives',
      body: 'if (shExpMatch(url, "http*://*(.test|.example)/*")) return "PROXY p:1"',
    },
    {
      form: 'days and hours',
      body: 'if (weekdayRange("SUN", "SAT") && timeRange(0, 24) && dateRange("JAN", "DEC")) return "PROXY p:1"',
    },
  ])('is understood with $form', async ({ script, body }) => {
    // A row has either a whole script or the body of the function. Whole scripts are needed where
    // code must run at the top, outside the function.
    const pacScript = script ? `data:,${encodeURIComponent(script)}` : pac(body!);
    session.setProxy({ mode: 'pac_script', pacScript });
    expect(await session.resolveProxy('https://shop.example/')).toBe('PROXY p:1');
  });

  it('learns the new address of a computer that has moved', async () => {
    // Replaces the local address that a UDP socket reports, from which the script's own address is
    // taken.
    const connect = vi.spyOn(Socket.prototype, 'address');
    const pacScript = `data:,${encodeURIComponent('var ip = myIpAddress(); function FindProxyForURL() { return ip }')}`;
    session.setProxy({ mode: 'pac_script', pacScript });
    for (const address of ['10.1.1.1', '192.168.1.1']) {
      connect.mockReturnValue({ address, family: 'IPv4', port: 1 });
      // The script stores its address in a variable when it is loaded. Without the reload the
      // second round would still answer 10.1.1.1.
      session.forceReloadProxyConfig();
      expect(await session.resolveProxy('https://shop.example/')).toBe(address);
    }
  });

  it('that failed to compile once is compiled again', async () => {
    // Fails just the first attempt to create an engine. The second resolve succeeds without a
    // change of settings, so the failure must not have been remembered for this script.
    vi.spyOn(QuickJS, 'create').mockRejectedValueOnce(new Error('out of memory'));
    const pacScript = pac('return "PROXY once.example:80"');
    session.setProxy({ mode: 'pac_script', pacScript });
    await expect(session.resolveProxy('http://shop.example')).rejects.toThrow('PROXY_CONFIGURATION_FAILED');
    expect(await session.resolveProxy('http://shop.example')).toBe('PROXY once.example:80');
  });

  // The first three would run on without a limit. In the third, nine stars over 4,000 letters with
  // no "b" among them let a matcher that backtracks try a vast number of splits. None may end in a
  // route, not even a straight one.
  it.each([
    { name: 'never ends', pacScript: pac('while (true) {}') },
    { name: 'asks for ever', pacScript: pac('while (true) isInNet("10.1.1.1", "10.0.0.0", "255.0.0.0")') },
    {
      name: 'compares a pattern for ever',
      pacScript: pac('return shExpMatch("a".repeat(4000), "*a*a*a*a*a*a*a*a*b") ? "DIRECT" : "PROXY p:1"'),
    },
    { name: 'is not there', pacScript: 'file:///no/such/file.pac' },
    { name: 'is no script', pacScript: 'data:text/plain,<html>' },
  ])('that $name fails the request', async ({ pacScript }) => {
    session.setProxy({ mode: 'pac_script', pacScript });
    // Started before the request, so the check at the end covers loading the script as well as
    // cutting it off.
    const usedMs = startCpuClock();
    await expect(session.request({ url: 'http://shop.example/' })).rejects.toThrow(
      'net::ERR_MANDATORY_PROXY_CONFIGURATION_FAILED',
    );
    expect(usedMs()).toBeLessThan(5000);
  });

  it("is found on a page that the company's own authority vouches for", async () => {
    const script = 'function FindProxyForURL() { return "PROXY secured.example:80" }';
    const port = await listen(createTlsServer(trusted, (_, response) => void response.end(script)));
    // The certificate is valid for localhost and comes from the planted root, so the script loads
    // only if the session accepts the system's certificates for this download too.
    session.setProxy({ mode: 'pac_script', pacScript: `https://localhost:${port}/proxy.pac` });
    expect(await session.resolveProxy('http://shop.example')).toBe('PROXY secured.example:80');
  });

  it('that goes on for ever is given up', async () => {
    // Yields blocks of 64 KiB as the response takes them, so the test doesn't fill memory itself.
    // The cause checked below shows that the length ended the download.
    function* endless() {
      for (;;) yield Buffer.alloc(64 * 1024, ' ');
    }
    const port = await web((_, response) => void Readable.from(endless()).pipe(response));
    session.setProxy({ mode: 'pac_script', pacScript: `http://127.0.0.1:${port}/` });
    await expect(session.resolveProxy('http://shop.example')).rejects.toMatchObject({
      cause: { message: 'The proxy script is too long' },
    });
  });
});

it('follows the proxy settings of the system when they change', async () => {
  // Only the date is faked. Timers stay real, so that network calls still finish while the test
  // moves the clock.
  vi.useFakeTimers({ toFake: ['Date'] });
  vi.stubEnv('http_proxy', 'office.example:8080');
  session.setProxy({ mode: 'system' });
  expect(await session.resolveProxy('http://shop.example/')).toBe('PROXY office.example:8080');
  vi.stubEnv('http_proxy', 'home.example:80');
  // Moves the clock by 61 seconds without a reload, so the session has to notice by itself that
  // its reading of the settings is old.
  vi.advanceTimersByTime(61_000);
  expect(await session.resolveProxy('http://shop.example/')).toBe('PROXY home.example:80');
});

/** The system's settings name a script at this address, or "detect" one. */
function useSystemScript(address: string): () => Promise<string> {
  vi.useFakeTimers({ toFake: ['Date'] });
  vi.stubEnv('NODE_ENV', 'development');
  vi.stubEnv('HKW_PLATFORM', 'mac');
  // The folder goes first in the search path, so its programs are found before the system's. It is
  // resolved against the working directory, so the tests have to run from the folder that holds
  // testbed.
  vi.stubEnv('PATH', [resolve('testbed/mac-tools'), process.env.PATH].join(delimiter));
  vi.stubEnv('auto_proxy', address);
  session.setProxy({ mode: 'system' });
  // The returned function reloads the configuration before it resolves, so a repeated answer can't
  // come merely from settings that were left untouched.
  return () => {
    session.forceReloadProxyConfig();
    return session.resolveProxy('http://shop.example/');
  };
}

it('waits now and then, and not long, for the script of a company in which the computer no longer is', async () => {
  const script = 'function FindProxyForURL() { return "PROXY office.example:80" }';
  // Responses held open without an answer, as from a server that accepts a request and then says
  // nothing.
  const waiting: ServerResponse[] = [];
  const serve = vi.fn<RequestListener>((_, response) => void waiting.push(response));
  const port = await web((request, response) => serve(request, response));
  const resolveAnew = useSystemScript(`http://127.0.0.1:${port}/proxy.pac`);
  // Lets the first wait pass at once: the clock moves on by the time asked for, and the signal
  // comes back already aborted. Later calls get real signals.
  const firstWait = vi.spyOn(AbortSignal, 'timeout').mockImplementationOnce((ms) => {
    vi.advanceTimersByTime(ms);
    return AbortSignal.abort();
  });
  expect([await resolveAnew(), await resolveAnew()]).toEqual(['DIRECT', 'DIRECT']);
  // Two resolves made one wait of 10 seconds. The second went straight without waiting again.
  expect(firstWait.mock.calls).toEqual([[10_000]]);

  vi.advanceTimersByTime(10_000);
  expect([await resolveAnew(), await resolveAnew()]).toEqual(['DIRECT', 'DIRECT']);
  // After another 10 seconds the script was asked for again. That one request is still open
  // although both resolves have already answered DIRECT, so a late script can yet be used.
  expect(waiting.map(({ destroyed }) => destroyed)).toEqual([false]);
  serve.mockImplementation((_, response) => void response.end(script));
  waiting[0]!.end(script);
  // The late script is taken up in the background, at no fixed moment, so the test asks repeatedly
  // for up to 10 seconds.
  await vi.waitFor(async () => expect(await resolveAnew()).toBe('PROXY office.example:80'), 10_000);
});

it('finds the script that a network only announces, and asks those that have none once a minute', async () => {
  const resolveAnew = useSystemScript('detect');
  const serve = vi.fn<RequestListener>((_, response) => void response.writeHead(404).end());
  vi.stubEnv('ANNOUNCED_SCRIPT_PORT', String(await web(serve)));
  expect([await resolveAnew(), await resolveAnew()]).toEqual(['DIRECT', 'DIRECT']);
  // The 404 is remembered: the second resolve reloads the configuration but sends no new request.
  expect(serve).toHaveBeenCalledOnce();
  expect(serve.mock.lastCall![0].url).toBe('/wpad.dat');

  // One second more than the minute for which the missing script is remembered.
  vi.advanceTimersByTime(61_000);
  serve.mockImplementation((_, response) => {
    response.end('function FindProxyForURL() { return "PROXY announced.example:80" }');
  });
  expect(await resolveAnew()).toBe('PROXY announced.example:80');
  // A proxy that was named by a script found through the network's announcement is known as such
  // afterwards.
  expect(session.isAnnounced({ host: 'announced.example', port: 80 })).toBe(true);
});

describe('failures have the names that the texts are chosen by', () => {
  // Addresses and rules are functions because the table is built while tests are collected, before
  // beforeAll has made the certificates. The servers start inside the test that uses them and are
  // closed after it.
  const cases: { name: string; code: string; url: () => Promise<string>; rules?: () => Promise<string> }[] = [
    {
      name: 'a closed port',
      code: 'ERR_CONNECTION_REFUSED',
      url: async () => `http://127.0.0.1:${await deadPort()}`,
    },
    {
      name: 'a server that hangs up',
      code: 'ERR_CONNECTION_RESET',
      url: async () => `http://127.0.0.1:${await listen(createTcpServer((socket) => socket.destroy()))}`,
    },
    {
      name: 'a server that hangs up while keys are agreed on',
      code: 'ERR_CONNECTION_RESET',
      // The same server as above, but the connection breaks during the TLS handshake. It must keep
      // the name of a reset and not become a certificate error.
      url: async () => `https://127.0.0.1:${await listen(createTcpServer((socket) => socket.destroy()))}`,
    },
    {
      name: 'an unknown certificate',
      code: 'ERR_CERT_AUTHORITY_INVALID',
      url: async () => `https://localhost:${await secureWeb(unknown)}`,
    },
    {
      name: 'a certificate for another name',
      code: 'ERR_CERT_COMMON_NAME_INVALID',
      url: async () => `https://127.0.0.1:${await secureWeb()}`,
    },
    { name: 'an address that is none', code: 'ERR_INVALID_URL', url: async () => 'shop.example' },
    { name: 'another scheme', code: 'ERR_UNKNOWN_URL_SCHEME', url: async () => 'ldap://shop.example/cn=crl' },
    {
      name: 'a dead proxy',
      code: 'ERR_PROXY_CONNECTION_FAILED',
      url: async () => 'http://shop.example',
      rules: async () => `http://127.0.0.1:${await deadPort()}`,
    },
    {
      name: 'a proxy that opens no tunnel',
      code: 'ERR_TUNNEL_CONNECTION_FAILED',
      // An encrypted address is needed, since a plain one would be sent to the proxy without
      // asking for a tunnel.
      url: async () => 'https://shop.example',
      rules: async () => `http://127.0.0.1:${(await proxy({ refuseTunnel: 403 })).port}`,
    },
    {
      name: 'a proxy with an unknown certificate',
      code: 'ERR_PROXY_CERTIFICATE_INVALID',
      url: async () => 'http://shop.example',
      // The certificate at fault is the proxy's, which has a code of its own, so it isn't mistaken
      // for one of the site.
      rules: async () => `https://localhost:${(await proxy({ tls: unknown })).port}`,
    },
  ];

  it.each(cases)('$code for $name', async ({ code, url, rules }) => {
    if (rules) session.setProxy({ mode: 'fixed_servers', proxyRules: await rules() });
    // The anchors demand the whole message. A plain string would also match a longer code that
    // begins the same way.
    await expect(session.request({ url: await url() })).rejects.toThrow(new RegExp(`^net::${code}$`));
  });

  // Being offline changes the name for a failed lookup, but not for a refused connection, which
  // proves that something answered.
  it.each([
    { cause: 'ENOTFOUND', online: true, code: 'ERR_NAME_NOT_RESOLVED' },
    { cause: 'ENOTFOUND', online: false, code: 'ERR_INTERNET_DISCONNECTED' },
    { cause: 'ECONNREFUSED', online: false, code: 'ERR_CONNECTION_REFUSED' },
    { cause: 'EACCES', online: true, code: 'ERR_NETWORK_ACCESS_DENIED' },
    { cause: 'ETIMEDOUT', online: true, code: 'ERR_CONNECTION_TIMED_OUT' },
  ])('$code for $cause while online is $online', ({ cause, online, code }) => {
    // The message "404" is a decoy: the name must come from the error's code, not from its text.
    expect(toNetError(Object.assign(new Error('404'), { code: cause }), () => online).message).toBe(
      `net::${code}`,
    );
  });

  it('ERR_ABORTED for a request that is given up, or whose connection is closed', async () => {
    const arrived = vi.fn();
    // Accepts and reads but never answers. The empty error handler is needed because a client that
    // breaks off can cause a socket error, which would otherwise end the test run. Each connection
    // reports its first data once.
    const silent = createTcpServer((socket) => void socket.on('error', () => {}).once('data', arrived));
    const url = `http://127.0.0.1:${await listen(silent)}`;
    const control = new AbortController();
    // The assertion is attached before the abort, so the rejection is already being handled when
    // it comes.
    const first = expect(session.request({ url, signal: control.signal })).rejects.toThrow(
      'net::ERR_ABORTED',
    );
    const second = expect(session.request({ url })).rejects.toThrow('net::ERR_ABORTED');
    // Both requests must be under way before one is aborted; otherwise the test might cover a
    // request that was never sent.
    await vi.waitFor(() => expect(arrived).toHaveBeenCalledTimes(2), 10_000);
    control.abort();
    await first;
    // The second request has no signal of its own, so closing the connections is what ends it.
    session.closeAllConnections();
    await second;
  });
});

it('asks the certificate hook, whose verdict holds', async () => {
  const checks: CertificateCheck[] = [];
  // Installs a hook that records each check and answers with a code derived from the session's own
  // result. Setting it again replaces the verdict.
  const verdict = (change: (code: number) => number) =>
    session.setCertificateVerifyProc((check) => {
      checks.push(check);
      return change(check.errorCode);
    });
  const good = { url: `https://localhost:${await secureWeb()}` };
  const bad = { url: `https://localhost:${await secureWeb(unknown)}` };

  // Passing the code on leaves the session's own judgement in force: 0 accepts, -202 refuses.
  verdict((code) => code);
  expect((await session.request(good)).statusCode).toBe(200);
  await expect(session.request(bad)).rejects.toThrow('net::ERR_CERT_AUTHORITY_INVALID');
  expect(checks).toEqual([
    { hostname: 'localhost', subjectName: 'shop.example', errorCode: 0, verificationResult: 'OK' },
    {
      hostname: 'localhost',
      subjectName: 'stranger',
      errorCode: -202,
      verificationResult: 'net::ERR_CERT_AUTHORITY_INVALID',
    },
  ]);
  verdict(() => 0);
  expect((await session.request(bad)).statusCode).toBe(200);
  // The good certificate was accepted earlier in this test, yet the new verdict applies. It also
  // decides the error's name, here ERR_CERT_INVALID.
  verdict(() => -2);
  await expect(session.request(good)).rejects.toThrow('net::ERR_CERT_INVALID');
});

// A 301 normally turns a POST into a GET. With "secured" the method survives, as the redirect
// leads from http to https on the same host.
it.each([
  { redirects: 'secured', sees: 'POST' },
  { redirects: undefined, sees: 'GET' },
] as const)('sends a $sees where the host wants it encrypted, with redirects "$redirects"', async (row) => {
  const secure = await secureWeb();
  const plain = await web(
    (_, response) => void response.writeHead(301, { location: `https://localhost:${secure}/a` }).end(),
  );
  const request = { url: `http://localhost:${plain}/a`, method: 'POST', body: Buffer.from('x') };
  const response = await session.request({ ...request, redirects: row.redirects });
  expect(await text(response)).toBe(`${row.sees} /a localhost:${secure}`);
});

it('follows the server elsewhere, without handing its secrets on', async () => {
  const show: RequestListener = (request, response) => {
    const { authorization, origin, 'content-type': type } = request.headers;
    response.end(JSON.stringify([request.method, authorization, origin, type]));
  };
  const other = await web(show);
  // The path chooses the status, so "/307" is answered with a 307. The target is on another port
  // and thus another origin.
  const first = await web((request, response) => {
    response.writeHead(Number(request.url?.slice(1)), { location: `http://127.0.0.1:${other}/` }).end();
  });
  // The hook adds its header to the redirected request too, which is why the origin is expected at
  // the second server.
  session.onBeforeSendHeaders((headers) => ({ ...headers, origin: 'hvkeyward://localhost' }));
  const send = async (status: number, redirects?: NetRequest['redirects']) =>
    JSON.parse(
      await text(
        await session.request({
          redirects,
          url: `http://127.0.0.1:${first}/${status}`,
          method: 'POST',
          headers: { Authorization: 'secret', 'Content-Type': 'text/plain' },
          body: Buffer.from('x'),
        }),
      ),
    );
  // Headers that are missing become null in the JSON. The 302 drops the body and with it the
  // content type; the authorization is dropped because the origin changes.
  expect(await send(302)).toEqual(['GET', null, 'hvkeyward://localhost', null]);
  // "secured" doesn't keep the POST here, because the target is not encrypted.
  expect(await send(302, 'secured')).toEqual(['GET', null, 'hvkeyward://localhost', null]);
  // A 307 keeps method and content type, but the authorization still stays behind.
  expect(await send(307)).toEqual(['POST', null, 'hvkeyward://localhost', 'text/plain']);

  // The relative address leads back to the same page, so the chain ends only at the session's
  // limit.
  const circle = await web((_, response) => void response.writeHead(301, { location: '/' }).end());
  await expect(session.request({ url: `http://127.0.0.1:${circle}` })).rejects.toThrow(
    'net::ERR_TOO_MANY_REDIRECTS',
  );
});
