/*
 * Drives the web client end to end against two local servers, a plain HTTP one and a TLS one that
 * calls with the device certificate reach through the companion program built beforehand. Both
 * share one listener, which notes what comes in `requests` and leaves the answer to `respond`, so
 * a test sets `respond` before it calls. `register` connects made-up registrations whose ending
 * can be observed. The tests of what is sent, and of how records are read, replace
 * `ApiCommon.callApi` and need no server.
 */
import { spawnSync } from 'node:child_process';
import { createServer, type IncomingHttpHeaders, type RequestListener, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { build } from 'vite';
import { afterAll, beforeAll, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import type { DeviceSetting } from '../../../common/device-setting';
import { PIN } from '../../../companions/hvswkeystore/fixture';
import {
  makeCertificate,
  startServer,
  startStrictServer,
  storeOnToken,
} from '../../../companions/hvtlsclient/fixture';
import { libraryFolder } from '../../core/library-paths';
import type { DeviceToken } from '../../token/kinds/device-token';
import { watchLog } from '../../token/log.fixture';
import { TokenManager } from '../../token/token-manager';
import { ApiCommon, boundTimeout } from './api-common';
import { HkwWebClient } from './hkw-web-client';
import { connectRegistrations, type Registrations } from './registrations';

// The build and the client ask this module for the same folder, so the programs built in
// `beforeAll` are found where the client starts them.
vi.mock(import('../../core/library-paths'), () => import('../../../testbed/harness/library-folder'));
vi.stubEnv('NODE_ENV', 'development');
vi.stubEnv('HKW_PLATFORM', 'mac');

const SECRET = 'S3cret-of-a-call';
const UNAUTHORIZED = /^Unauthorized. Your login session has been invalidated./;

const lines = watchLog();
const root = makeCertificate('Root');
/**
 * One root signs the certificates of the device and of the TLS server, and its file is what the
 * client trusts. The `cid` got from the token is also the `keyId` of the registrations below, by
 * which a refused call finds its own.
 */
const certInfo = {
  tokenLabel: 'Device keys',
  cid: storeOnToken(makeCertificate('Device', 'RSA', root), { label: 'Device keys', pin: PIN }),
  pin: PIN,
  caFilePath: root.cert,
};

/** What came to the web service, by either road. */
const requests: string[] = [];
/**
 * Stays as the last test has left it, for only `requests` is emptied between tests.
 */
let respond: (response: ServerResponse) => void;
let hostUrl: string;
let lastHeaders: IncomingHttpHeaders;

const answer: RequestListener = async (request, response) => {
  const { method, url, headers, socket } = request;
  // A TLS socket has the property `encrypted` and a plain one lacks it, which tells the two
  // servers apart.
  const road = 'encrypted' in socket ? 'device' : 'plain';
  // The body is read to its end first. Without one the entry ends in a blank, as in 'plain GET
  // /api/v1/health '.
  requests.push(`${road} ${method} ${url} ${Buffer.concat(await request.toArray())}`);
  lastHeaders = headers;
  // Set before `respond` runs, so that a test can still put another type in its place.
  response.setHeader('Content-Type', 'application/json; charset=utf-8');
  respond(response);
};

beforeAll(async () => {
  const configFile = join(import.meta.dirname, '../../../companions/vite.config.ts');
  await build({ configFile, logLevel: 'warn', build: { outDir: libraryFolder() } });
  const plain = createServer(answer);
  await new Promise<void>((resolve) => plain.listen(0, 'localhost', resolve));
  hostUrl = `http://localhost:${(plain.address() as AddressInfo).port}/`;
  const secure = await startServer(makeCertificate('localhost', 'EC', root), answer);
  // A device call takes only the host name and path from the address, so the port of the TLS
  // server has to come by the environment; `hostUrl` carries the plain server's port.
  vi.stubEnv('HVTLSCLIENT_PORT', String(secure.port));
  return () => {
    plain.close();
    secure.close();
  };
});

beforeEach(() => {
  requests.length = 0;
});

const setting = (id: string, more: Partial<DeviceSetting> = {}) =>
  ({
    id,
    hostURL: hostUrl,
    keyId: certInfo.cid,
    userId: `user of ${id}`,
    valid: true,
    ...more,
  }) as DeviceSetting;

/** Knows these registrations, and notes which one is to end. */
function register(settings: DeviceSetting[], own: Partial<Registrations> = {}) {
  const find = async (id: string) => settings.find((each) => each.id === id);
  const invalidateDeviceSetting = vi.fn(async () => {});
  connectRegistrations({
    getDeviceSetting: find,
    getDeviceSettingById: find,
    getDeviceSettingByKeyId: async (keyId) => settings.find((each) => each.keyId === keyId),
    // A Map keeps the order of insertion, on which the test of `getAll` relies.
    getUsableDeviceSettings: async () => new Map(settings.map((each) => [each.id, each])),
    // True means that the registration is to be dropped, so this default lets a refused call end
    // it.
    isValid: async () => true,
    invalidateDeviceSetting,
    getProfile: async () => undefined,
    ...own,
  });
  return invalidateDeviceSetting;
}

it('reaches the web service with the device certificate, and leaves no secret behind', async () => {
  const recovered = JSON.stringify({ p12Password: SECRET, certType: 'PKCS12', cert: 'abc' });
  respond = (response) => response.end(recovered);
  const client = new HkwWebClient(hostUrl, 'localhost', certInfo);
  expect(await client.cert.recover({ certId: 'c1' })).toMatchObject({ p12Password: SECRET });
  expect(requests).toEqual(['device POST /api/v1/cert/recovery {"certId":"c1"}']);
  expect(lastHeaders).toMatchObject({
    accept: 'application/json',
    'accept-charset': 'utf-8',
    'cache-control': 'no-cache',
    'content-type': 'application/json',
    'x-hkw-request-id': expect.stringMatching(/^[0-9a-f]{8}$/),
    'user-agent': expect.stringMatching(/^HKW v\d/),
    'accept-language': 'en',
  });

  respond = (response) => response.end(JSON.stringify({ id: 'd1', accessToken: SECRET }));
  const registration = { csr: 'x', deviceKeyId: 'k', existingDeviceIds: [], accessToken: SECRET };
  expect(await client.device.create(registration)).toMatchObject({ id: 'd1' });
  // `create` takes the plain road even from a client that holds a certificate.
  expect(requests[1]).toBe(`plain POST /api/v1/device ${JSON.stringify(registration)}`);

  const log = lines.join('\n');
  // The answer comes from the companion program in base64, where a search for the plain secret
  // would miss it. These 20 characters stand for its first 15 bytes, `{"p12Password":`, and so
  // give away a logged answer.
  const encoded = Buffer.from(recovered).toString('base64').slice(0, 20);
  for (const secret of [PIN, SECRET, encoded]) expect(log).not.toContain(secret);
  // With `-l` grep prints the names of matching files, so an empty output means that none under
  // the home folder holds either text.
  expect(spawnSync('grep', ['-rlF', '-e', PIN, '-e', SECRET, homedir()]).stdout.toString()).toBe('');
});

describe('when the device certificate is refused', () => {
  beforeEach(() => {
    respond = (response) => response.writeHead(401).end();
  });

  // The caller gets the same error in both rows; only the ending differs. The registration 'other'
  // comes first but has another key, so it must be passed over.
  it.each([true, false])('ends the registration if the web service says %s', async (isEnded) => {
    const ended = register([setting('other', { keyId: 'ff' }), setting('own')], {
      isValid: async () => isEnded,
    });
    const client = new HkwWebClient(hostUrl, undefined, certInfo);
    await expect(client.account.getAllAccounts()).rejects.toThrow(UNAUTHORIZED);
    expect(ended.mock.calls).toEqual(isEnded ? [['own']] : []);
  });

  it('reports a registration that has expired', async () => {
    // After a 401 without a reason the check of the registration isn't guarded, so its own error
    // replaces the refusal.
    register([setting('own')], { getDeviceSetting: async () => Promise.reject(new Error('expired')) });
    const client = new HkwWebClient(hostUrl, undefined, certInfo);
    await expect(client.account.getAllAccounts()).rejects.toThrow('expired');
  });
});

describe('when a gateway refuses the device certificate', () => {
  const page = '<html><center><h1>400 Bad Request</h1></center>The SSL certificate error</html>';
  /** The gateway's answer to calls with the certificate, and what comes to the question for the registration. */
  const call = async (refuse: typeof respond, answer: typeof respond) => {
    respond = (response) => (response.req.url?.includes('/device/valid/') ? answer : refuse)(response);
    // The question goes through a client made from the address alone, so it takes the plain road
    // and gets `answer` over the network.
    const ended = register([setting('own')], {
      isValid: (id) => new HkwWebClient(hostUrl).device.isValid(id),
    });
    const failure = await new HkwWebClient(hostUrl, undefined, certInfo).account
      .getAllAccounts()
      .catch(String);
    return { failure, ended: ended.mock.calls };
  };

  // Rows with a `version` meet a gateway that refuses in TLS itself. In TLS 1.3 a client finishes
  // its handshake before the server has judged its certificate, so the refusal comes later than in
  // TLS 1.2 and both moments need a row.
  it.each([
    { name: 'by a page', status: 400 },
    { name: "by a page in the place of the web service's answer", status: 401 },
    { name: 'in the handshake', version: 'tls1_2' as const },
    { name: 'after the handshake', version: 'tls1_3' as const },
  ])('$name, ends a registration that the web service has ended', async ({ status, version }) => {
    if (version) {
      const gateway = await startStrictServer(makeCertificate('localhost', 'EC', root), version);
      const { HVTLSCLIENT_PORT } = process.env;
      vi.stubEnv('HVTLSCLIENT_PORT', String(gateway.port));
      // Without the former port, later tests would call the closed gateway.
      onTestFinished(() => {
        gateway.close();
        vi.stubEnv('HVTLSCLIENT_PORT', HVTLSCLIENT_PORT);
      });
    }
    const refuse = (response: ServerResponse) => response.writeHead(status ?? 500).end(page);
    // `String` puts the error's name before its message, hence the doubled word.
    expect(await call(refuse, (response) => response.end('true'))).toEqual({
      failure: expect.stringMatching(/^Unauthorized: Unauthorized. Your login session/),
      ended: [['own']],
    });
  });

  // In the first five rows the 400 casts doubt on the certificate and the question is asked, but
  // no plain yes comes back; a question that fails counts as a registration still in force. The
  // last row's 403 casts no doubt, so its waiting 'true' is never asked for.
  it.each<{ name: string; status?: number; answer: typeof respond }>([
    { name: 'the web service knows it', answer: (response) => response.end('false') },
    { name: 'nobody answers', answer: (response) => response.destroy() },
    { name: 'the gateway refuses everything', answer: (response) => response.writeHead(403).end(page) },
    {
      name: "a hotel's page answers",
      answer: (response) => response.setHeader('Content-Type', '').end(page),
    },
    {
      name: 'the gateway has words of its own',
      // An object is truthy, so a mere test for truth would end the registration here.
      answer: (response) => response.end('{"error":"maintenance"}'),
    },
    { name: 'it refuses everybody so', status: 403, answer: (response) => response.end('true') },
  ])('keeps the registration when $name', async ({ status = 400, answer }) => {
    expect(await call((response) => response.writeHead(status).end(page), answer)).toEqual({
      failure: expect.stringContaining(`Request failed with status ${status}.`),
      ended: [],
    });
  });
});

describe('a plain call', () => {
  // A message in the body wins over the text for the status. Even 201 with a proper body counts as
  // a failure.
  it.each([
    { name: 'of its own', status: 401, body: '{"message":"why"}', error: /^why$/ },
    { name: 'for a session that has ended', status: 401, body: '', error: UNAUTHORIZED },
    { name: 'for a missing page', status: 404, body: '{}', error: /^Server content not found/ },
    { name: 'for a service that is down', status: 503, body: '', error: /^Service unavailable/ },
    { name: 'for a proxy', status: 407, body: '', error: /^Proxy authentication required/ },
    { name: 'for any other status', status: 201, body: '{"id":1}', error: /^Request failed with status 201/ },
  ])('fails with a text $name', async ({ status, body, error }) => {
    respond = (response) => response.writeHead(status).end(body);
    await expect(new HkwWebClient(hostUrl).health.getHealth()).rejects.toThrow(error);
  });

  // `hostUrl` ends in a slash itself, so the first row ends in two. Query and fragment must not
  // reach the path either.
  it.each(['/', '/#/login', '?a=b#/login'])('reaches a host whose address ends in "%s"', async (end) => {
    respond = (response) => response.end('{"status":"UP"}');
    expect(await new HkwWebClient(hostUrl + end).health.getHealth()).toEqual({ status: 'UP' });
    expect(requests).toEqual(['plain GET /api/v1/health ']);
  });

  it('gives a text as it is, and one marked as JSON by its value', async () => {
    const { device } = new HkwWebClient(hostUrl);
    respond = (response) => response.end('false');
    expect(await device.isValid('a')).toBe(false);
    // As plain text the answer stays a string, which is why `isPlainYes` accepts 'true' as well as
    // true.
    respond = (response) => response.setHeader('Content-Type', 'text/plain').end('false');
    expect(await device.isValid('a')).toBe('false');
  });
});

it('asks for the user only while the service is healthy', async () => {
  const client = new HkwWebClient(hostUrl, undefined, certInfo);
  respond = (response) => response.end('{"status":"DOWN"}');
  await expect(client.userInfo.get()).rejects.toThrow(`Cannot connect to server ${hostUrl}`);
  respond = (response) => response.end('{"status":"UP","email":"ann@x.example"}');
  expect(await client.userInfo.get()).toMatchObject({ email: 'ann@x.example', accessScope: 'end_user' });
});

it.each<{ name: string; call: (client: HkwWebClient) => Promise<unknown>; sent: unknown[] }>([
  {
    name: 'a value with signs of its own as one value',
    // Unescaped, the `&` would begin a second parameter; it becomes %26, the `=` %3D and the blank
    // %20.
    call: ({ authConfig }) => authConfig.getAllAuthConfigs(undefined, 'a&b=c d'),
    sent: ['GET', '/api/v1/auth-config?systemType=HKS&accountId=a%26b%3Dc%20d', { requireAuth: false }],
  },
  {
    name: 'filters in their order',
    // The order is the client's own, not that of the object given.
    call: ({ cert }) => cert.getAll({ enrollmentId: 'e', serialNumber: 's' }),
    sent: ['GET', '/api/v1/cert?serialNumber=s&enrollmentId=e'],
  },
  {
    name: 'no filter at all',
    call: ({ certProfile }) => certProfile.getAllCertProfiles(),
    sent: ['GET', '/api/v1/cert-profile'],
  },
  {
    name: 'what the user has entered as an object',
    // `JSON.stringify` makes `{}` of a Map, so the entries must be turned into an object first.
    call: ({ cert }) => cert.enroll({ profileId: 'p', csr: 'c', nvp: new Map([['b', ['1']]]) }),
    sent: ['POST', '/api/v1/cert/enrollment', { input: '{"profileId":"p","csr":"c","nvp":{"b":["1"]}}' }],
  },
  {
    name: 'nothing of a user who has entered nothing',
    call: ({ cert }) => cert.enroll({ profileId: 'p', csr: 'c', nvp: new Map() }),
    sent: ['POST', '/api/v1/cert/enrollment', { input: '{"profileId":"p","csr":"c"}' }],
  },
])('sends $name', async ({ call, sent }) => {
  const callApi = vi.spyOn(ApiCommon.prototype, 'callApi').mockResolvedValueOnce([]);
  await call(new HkwWebClient(hostUrl));
  expect(callApi.mock.lastCall).toEqual(sent);
  callApi.mockRestore();
});

it('gives records texts for ids, whatever the service counts them with, and leaves out nulls', async () => {
  const client = new HkwWebClient(hostUrl);
  // Made anew for each call, so a change to one record can't leak into the next. The 0 must become
  // '0' and not pass for a missing id, while 30, which is no id, stays a number.
  const record = () => ({
    id: 7,
    certProfileId: 0,
    policy: { renewalWindowDays: 30, scriptData: [{ id: 1 }, null] },
  });
  const read = { id: '7', certProfileId: '0', policy: { renewalWindowDays: 30, scriptData: [{ id: '1' }] } };
  const callApi = vi.spyOn(ApiCommon.prototype, 'callApi').mockResolvedValueOnce([null, record()]);
  expect(await client.certProfile.getAllCertProfiles()).toEqual([read]);
  callApi.mockResolvedValueOnce({ ...record(), name: null });
  expect(await client.certProfile.getCertProfile('7')).toEqual(read);
  callApi.mockRestore();
});

describe('made for a registration', () => {
  const token = { label: 'Device keys', userPin: async () => PIN } as DeviceToken;
  const getDeviceToken = vi.spyOn(TokenManager.getInstance(), 'getDeviceToken');
  afterAll(() => getDeviceToken.mockRestore());

  it('marks certificates with its user, and there is one for each', async () => {
    getDeviceToken.mockReturnValue(token);
    register([setting('b'), setting('a')]);
    const clients = await HkwWebClient.getAll();
    expect(clients.map(({ deviceId }) => deviceId)).toEqual(['b', 'a']);
    respond = (response) => response.end('[{"id":"c1"}]');
    // Clients made from a registration take their file of authorities from `authorityFile()`, not
    // from `certInfo`. The root is therefore named here, and the clients are made again
    // afterwards.
    vi.stubEnv('NODE_EXTRA_CA_CERTS', root.cert);
    const [client] = await HkwWebClient.getAll();
    expect(await client!.cert.getAll()).toEqual([{ id: 'c1', userId: 'user of b' }]);
  });

  it('is the first of a profile', async () => {
    const profiles: Record<string, object> = { both: { deviceIds: ['a', 'b'] }, none: { deviceIds: [] } };
    getDeviceToken.mockReturnValue(token);
    register([setting('b'), setting('a')], { getProfile: async (id) => profiles[id] as never });
    // The profile's own order decides: 'a' wins although 'b' was registered first.
    expect((await HkwWebClient.fromProfileId('both'))?.deviceId).toBe('a');
    expect(await HkwWebClient.fromProfileId('none')).toBeUndefined();
    await expect(HkwWebClient.fromProfileId('lost')).rejects.toThrow('profile not found, profileId=lost');
  });

  it('is had for a profile whose registration has just been replaced', async () => {
    getDeviceToken.mockReturnValue(token);
    // The first lookup names 'former', which no registration has, so only the second, fresh one
    // finds 'new'.
    const getProfile = async (_id: string, isFresh = false) =>
      ({ deviceIds: [isFresh ? 'new' : 'former'] }) as never;
    register([setting('new')], { getProfile });
    expect((await HkwWebClient.fromProfileId('any'))?.deviceId).toBe('new');
  });

  it("can't be had without the device token", async () => {
    getDeviceToken.mockReturnValue(undefined);
    expect(await HkwWebClient.fromDeviceSetting(setting('a'))).toBeUndefined();
  });
});

// Zero, nothing or a text gives 10. Other numbers are rounded and kept within 1 to 30: 0.3 rounds
// to 0 and is raised to 1, 12.5 becomes 13, and 45 is cut to 30.
it.each([
  [undefined, 10],
  [0, 10],
  [-5, 1],
  [0.3, 1],
  [12.4, 12],
  [12.5, 13],
  [30.2, 30],
  [45, 30],
  ['30s' as never, 10],
])('waits for %s seconds as %i', (configured, seconds) => {
  expect(boundTimeout(configured)).toBe(seconds);
});
