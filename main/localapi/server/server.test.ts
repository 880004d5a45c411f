/*
 * Runs the application context in this process and calls its local API over real HTTP, mostly
 * through `LocalApiClient`, once also from a page in a real browser. All tests share one context,
 * one token and one log. `beforeAll` starts the context and gives the token the PINs that later
 * tests log in with; `afterAll` stops it and then searches the whole log for secrets. Tests that
 * change the token's login, the clock or a spied method therefore act on what the next ones find.
 */
import { mkdtempSync, readdirSync } from 'node:fs';
import { connect } from 'node:net';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import puppeteer from 'puppeteer-core';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { UserType } from '../../../common/enums';
import { runCall } from '../../../platform/cryptoki/running-calls';
import { findBrowser } from '../../../platform/desktop/find-browser';
import { appVersion } from '../../../platform/host';
import { configure, keyStore } from '../../../testbed/harness/key-stores';
import { PIN, SO_PIN, typePins } from '../../../testbed/harness/tokens';
import { startWorld } from '../../../testbed/world';
import { LocalApiClient } from '../../../testbed/world/web-page/local-api-client';
import { CertManager } from '../../certops/cert-manager';
import { BKUP_DIR } from '../../core/context-utils';
import { Logger } from '../../core/logger';
import { ShellExec } from '../../core/shell-exec';
import { AppContext } from '../../shell/app-context';
import { connectLocalApi } from '../../shell/connect-localapi';
import { connectTokens } from '../../shell/connect-tokens';
import { openssl, writeFile } from '../../token/ops/keys.fixture';
import { TokenManager } from '../../token/token-manager';
import { ServiceManager } from '../service-manager';
import { APIDispatcher } from './api-dispatcher';
import { APIService } from './api-service';
import { forwardingHeaders } from './forwarding';

// Vitest moves this call above the imports, so the factory has to import its helper itself.
vi.mock(import('../../../platform/cryptoki/load'), async (original) =>
  (await import('../../../testbed/harness/load-from-sources')).loadFromSources(original),
);
vi.stubEnv('NODE_ENV', 'development');
vi.stubEnv('HKW_PLATFORM', 'mac');

const FILE_PASSWORD = 'bundle-1234';
/**
 * Gathers the log of the whole run, which `afterAll` searches.
 */
const lines: string[] = [];
const context = AppContext.create();
let address: string;

beforeAll(async () => {
  // Set before anything starts, so the search for secrets covers the start as well.
  Logger.getInstance().setTarget({ level: 'silly', write: (_level, _name, line) => lines.push(line) });
  connectTokens();
  connectLocalApi();
  typePins();
  configure(keyStore('HVSWKS', '', { type: 'SWToken', removable: false }));
  context.managers = [TokenManager, CertManager, ServiceManager].map((owner) => owner.getInstance());
  await context.initialize();
  await context.activate();
  address = `http://localhost:${APIDispatcher.getInstance().port}`;
  const client = await LocalApiClient.open(address);
  const [{ id: tokenId }] = (await client.run('token')).tokens;
  const token = { tokenId, sopin: SO_PIN, pin: PIN, label: 'Halvern Vaultline' };
  // From here on the token has the known PIN and SO PIN. Without this step the logins below would
  // have nothing to match.
  expect(await client.run('initToken', token)).toMatchObject({ success: true, error: '' });
});

afterAll(async () => {
  await context.finalize();
  const log = lines.join('\n');
  // Proves that commands reached the log at all. With an empty log the search for secrets below
  // would pass without having checked anything.
  expect(log).toContain('process():"/api/v1/initToken"');
  for (const secret of [PIN, SO_PIN, FILE_PASSWORD]) expect(log).not.toContain(secret);
});

/**
 * A string goes out as it is, so a test can send broken JSON; anything else is serialised. `to`
 * replaces the address for the test that calls the user's own port.
 */
const post = (path: string, body: unknown, headers = {}, to = address) =>
  fetch(`${to}/api/v1/${path}`, {
    method: 'POST',
    headers: { 'content-type': 'application/json', ...headers },
    body: typeof body === 'string' ? body : JSON.stringify(body),
  });

it("signs a text for another origin's page with the user's certificate", async () => {
  const client = await LocalApiClient.open(address);
  // Checks each reply at once, so a failure shows at the command that caused it and not at a later
  // one.
  const run = async (command: string, parameter?: object) => {
    const reply = await client.run(command, parameter);
    expect(reply).toMatchObject({ success: true, error: '' });
    return reply;
  };
  const [{ id: tokenId }] = (await run('token')).tokens;
  await run('login', { tokenId, userType: UserType.USER, pin: PIN });
  // Both files start empty, and `openssl` writes the key and the certificate into them.
  const [key, certificate] = [writeFile(''), writeFile('')];
  // `-nodes` leaves the key without a passphrase, so no step here waits for somebody to type one.
  openssl(
    'req',
    '-x509',
    '-newkey',
    'rsa:2048',
    '-nodes',
    '-keyout',
    key,
    '-out',
    certificate,
    '-subj',
    '/CN=Ann',
    '-extensions',
    'v3_req',
  );
  // Without `-out` the bundle goes to the standard output, which the helper returns.
  const bundle = openssl(
    'pkcs12',
    '-export',
    '-inkey',
    key,
    '-in',
    certificate,
    '-passout',
    `pass:${FILE_PASSWORD}`,
  );
  const datab64 = Buffer.from(bundle).toString('base64');
  await run('importCert', { tokenId, format: 'PKCS12', datab64, passwd: FILE_PASSWORD });

  const world = await startWorld({ folder: mkdtempSync(join(homedir(), 'world-')) });
  // Chromium refuses to start as root with its sandbox, as in many containers, so only root turns
  // it off. `pipe` lets puppeteer talk to the browser without opening a debugging port.
  const browser = await puppeteer.launch({
    executablePath: findBrowser(),
    pipe: true,
    args: process.getuid?.() === 0 ? ['--no-sandbox'] : [],
  });
  try {
    const page = await browser.newPage();
    // The page comes from the world's address, so its calls to the local API cross origins. It
    // learns the API's port from the query.
    await page.goto(`${world.address}/signing?port=${new URL(address).port}`);
    await page.locator('::-p-text(Find my certificates)').click();
    // The text is awaited before anything is typed, because the page has to find the certificates
    // first.
    await page.locator('::-p-text(Choose one and sign)').wait();
    await page.locator('textarea').fill('I promise.');
    await page.locator('button ::-p-text(Sign)').click();
    // Polls until the outcome is nothing but Base64. A signature by an RSA key of 2048 bits has
    // 256 bytes, which makes 344 characters, 342 of them before the padding. A message with blanks
    // in it never matches.
    const signature = await page.waitForFunction(
      () => /^[\w+/]{300,}=*$/.exec(document.getElementById('outcome')?.textContent ?? '')?.[0],
    );
    const signatureFile = writeFile(Buffer.from(String(await signature.jsonValue()), 'base64'));
    const publicKey = writeFile(openssl('x509', '-in', certificate, '-noout', '-pubkey'));
    const files = ['-signature', signatureFile, writeFile('I promise.')];
    // OpenSSL checks the signature with the certificate's public key and the text as typed, so a
    // signature by another key or of another text fails.
    expect(String(openssl('dgst', '-sha256', '-verify', publicKey, ...files))).toContain('Verified OK');
  } finally {
    // Runs after a failed step too; otherwise the browser and the world would outlive the test.
    await browser.close();
    await world.stop();
  }
});

it("leaves a PIN's last try to the program's own windows, however many clients send wrong ones at once", async () => {
  const token = TokenManager.getInstance().getHVLToken()!;
  await token.logout(UserType.USER);
  const clients = await Promise.all(Array.from({ length: 12 }, () => LocalApiClient.open(address)));
  // Turns a rejected call into an object like a failed reply. One rejection would otherwise end
  // the `Promise.all` below while other clients are still trying.
  const tryPin = (client: LocalApiClient, pin: string) =>
    client
      .run('login', { tokenId: token.id, userType: UserType.USER, pin })
      .catch(({ message }: Error) => ({ success: false, error: message }));
  // The SO PIN serves as the wrong user PIN. All twelve clients send it together, so a check of
  // the remaining tries that isn't tied to the login would let too many through.
  await Promise.all(clients.map((client) => tryPin(client, SO_PIN)));
  // Even the right PIN is refused now, which shows that the API stops before it asks the token.
  expect(await tryPin(clients[0]!, PIN)).toMatchObject({
    success: false,
    error: 'Only one try is left for this PIN. Enter it in Halvern Keyward.',
  });
  // A login past the API still works, so the wrong tries have not locked the PIN.
  expect(await token.login(UserType.USER, PIN)).toMatchObject({ success: true });
  await token.logout(UserType.USER);
  // After that successful login the API accepts the PIN again.
  expect(await tryPin(clients[0]!, PIN)).toMatchObject({ success: true });
});

it('does not look at a card before the call that runs there has ended', async () => {
  const token = TokenManager.getInstance().getHVLToken()!;
  const events: string[] = [];
  // Only notes the time of the look and doesn't touch the token's data.
  vi.spyOn(token.tokenInfo, 'update').mockImplementation(() => void events.push('looked'));
  const client = await LocalApiClient.open(address);
  const makeKey = async () => {
    await setTimeout(200);
    events.push('made');
  };
  // `runCall` comes first in the list and occupies the library for 200 milliseconds, while the
  // login arrives. The login's own result doesn't matter here.
  await Promise.all([runCall(token.lib, makeKey), client.run('login', { tokenId: token.id, pin: PIN })]);
  // More looks may follow, so only the first two events count.
  expect(events.slice(0, 2)).toEqual(['made', 'looked']);
  vi.restoreAllMocks();
});

it('takes commands only from an initialised session that has not ended', async () => {
  // Only shakes hands, without the `initialize` that the session needs before it takes other
  // commands.
  const client = await LocalApiClient.shakeHands(address);
  await expect(client.run('token')).rejects.toThrow('Failed to encrypt the api response.');
  expect(await client.run('initialize')).toEqual({
    success: true,
    command: '/api/v1/initialize',
    error: '',
    sessionId: client.sessionId,
    clientVersion: appVersion(),
  });
  // `initialize` works once; in a session that has it behind it, the command is unknown.
  expect(await client.run('initialize')).toMatchObject({ success: false, error: 'Unknown Command' });

  // Only `Date` is faked, since the requests need real timers. The faked clock stands still until
  // it is set.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 270_000 });
  expect(await client.run('hello')).toMatchObject({ success: true, version: appVersion() });
  // That makes 270 + 31 = 301 seconds since the clock was faked. The last `hello` was just 31
  // seconds ago, so using a session doesn't prolong it.
  vi.setSystemTime(Date.now() + 31_000);
  await expect(client.run('hello')).rejects.toThrow('Session Not Found');
  vi.useRealTimers();
});

it('keeps the keys that a page replaces by those of a backup, whatever it asks for', async () => {
  const client = await LocalApiClient.open(address);
  const [{ id: tokenId }] = (await client.run('token')).tokens;
  const secrets = { sopin: SO_PIN, pin: PIN, pswd: FILE_PASSWORD };
  const { base64 } = await client.run('backupToken', { tokenId, ...secrets });
  // The page asks for no archive, yet the check below expects one in the backup folder.
  const restored = await client.run('restoreToken', { tokenId, ...secrets, base64, archive: false });
  expect(restored).toMatchObject({ success: true, error: '' });
  expect(readdirSync(BKUP_DIR)).toEqual([expect.stringMatching(/^HVL-\d{8}\.zip$/)]);
});

// The first three rows send no parameter at all. Each error comes back as a reply within the
// session, so `run` resolves and doesn't reject.
it.each([
  { command: 'signin', error: 'a required parameter is missing' },
  { command: 'restoreToken', error: 'a required parameter is missing' },
  { command: 'postscript', error: 'a required parameter is missing' },
  { command: 'login', parameter: { tokenId: 'X-0', pin: PIN }, error: 'No token found for X-0' },
])('answers "$command" with $parameter inside the session', async ({ command, parameter, error }) => {
  const client = await LocalApiClient.open(address);
  const reply = { success: false, command: `/api/v1/${command}`, error: expect.stringContaining(error) };
  expect(await client.run(command, parameter)).toMatchObject(reply);
});

it('answers what it can not open without saying why', async () => {
  const { sessionId: authorization } = await LocalApiClient.shakeHands(address);
  // 80 bytes are enough for the layout that `seal` writes: 16 of IV, 48 of ciphertext, 16 of tag.
  // So the payload is not refused for being too short.
  const sealed = { nonce: 'AAAA', payload: Buffer.alloc(80).toString('base64') };
  // The body is a JSON string that holds JSON itself, so it is decoded twice.
  const request = async (headers: object) =>
    JSON.parse(await (await post('request', sealed, headers)).json());
  expect(await request({})).toEqual({ success: false, error: 'Session Not Found' });
  expect(await request({ authorization })).toEqual({
    success: false,
    error: expect.stringMatching(/^Caught Exception:Error detected during internal application data/),
  });
  // The answer has the usual fields, but neither `id` nor `path` repeats what was sent. The
  // nonce's 86 characters and two of padding stand for 64 bytes.
  const handshake = await post('handshake', { id: 7, path: 'x', ...sealed });
  expect(JSON.parse(await handshake.json())).toEqual({
    id: '',
    path: '',
    nonce: expect.stringMatching(/^[\w+/]{86}==$/),
    algorithm: '',
    sessionId: expect.any(String),
    payload: '',
  });
});

// The last body has only 40,003 characters, far below the size limit. Its bracket and 20,000
// commas make 20,001 signs, though, and `assertFewValues` allows 10,000.
it.each([
  { name: 'no JSON', body: '{"pin": 1234', status: 400 },
  { name: 'more than ten megabytes', body: `{"payload":"${'A'.repeat(10 * 1024 * 1024)}"}`, status: 413 },
  { name: 'so many values that reading them takes long', body: `[${'1,'.repeat(20_000)}1]`, status: 403 },
])('refuses a body with $name, and pages can read the refusal', async ({ body, status }) => {
  const response = await post('handshake', body);
  expect([response.status, await response.json()]).toEqual([
    status,
    { success: false, error: 'invalid request' },
  ]);
  // Without this header the browser would keep the answer from the page, which would see a mere
  // network error.
  expect(response.headers.get('access-control-allow-origin')).toBe('*');
});

it('lets browsers ask before they call', async () => {
  const headers = { 'access-control-request-private-network': 'true' };
  const response = await fetch(`${address}/api/v1/request`, { method: 'OPTIONS', headers });
  expect(response.ok).toBe(true);
  // The session's id travels in `Authorization`, which browsers send across origins only when the
  // preflight's answer names it.
  expect(response.headers.get('access-control-allow-headers')).toContain('Authorization');
  expect(response.headers.get('access-control-allow-private-network')).toBe('true');
});

it("takes on the user's own port only what came through the shared one, and nothing while that is its own", async () => {
  const own = `http://localhost:${APIService.getInstance().port}`;
  const body = { nonce: 'AAAA' };
  const caller = { headers: {}, port: 1 };
  // Made for exactly this body, so the same headers with another body show what the digest covers.
  const headers = forwardingHeaders({ version: '1.0.0', processId: '1' }, caller, JSON.stringify(body));
  const { 'x-hkw-request-digest-v2': _, ...ofOldVersion } = headers;
  const { 'x-hkw-request-port': __, ...incomplete } = headers;
  const statusOf = async (sent: object, given: object) => (await post('request', sent, given, own)).status;
  // This process holds the shared port itself here, so even complete headers are refused.
  expect(await statusOf(body, headers)).toBe(404);
  // From here on the shared port seems to belong to another process, and forwarded requests are
  // taken.
  vi.spyOn(APIDispatcher.getInstance(), 'isRunning').mockReturnValue(false);
  expect(await statusOf(body, headers)).toBe(200);
  expect(await statusOf({ nonce: 'AAAB' }, headers)).toBe(404);
  // Without the newer digest a changed body goes unnoticed, so requests from older versions still
  // pass; a changed id, as the next line shows, does not.
  expect(await statusOf({ nonce: 'AAAB' }, ofOldVersion)).toBe(200);
  expect(await statusOf(body, { ...ofOldVersion, 'x-hkw-request-id': '2' })).toBe(404);
  expect(await statusOf(body, { ...headers, 'x-hkw-dispatcher': 'somebody' })).toBe(404);
  expect(await statusOf(body, incomplete)).toBe(404);
  expect(await statusOf(body, {})).toBe(404);
  vi.restoreAllMocks();
});

it('serves many sessions at once, beside callers that never finish, and asks the system only a few times', async () => {
  const { port } = new URL(address);
  // Each announces 100 bytes and sends a single one, so its request stays open during the whole
  // test.
  const idlers = Array.from({ length: 50 }, () => {
    const socket = connect(Number(port), 'localhost');
    socket.write('POST /api/v1/request HTTP/1.1\r\nhost: localhost\r\ncontent-length: 100\r\n\r\n{');
    return socket;
  });
  // Counts the calls and still lets them through to the system.
  const runCmd = vi.spyOn(ShellExec.getInstance(), 'runCmd');
  const work = async () => {
    const client = await LocalApiClient.open(address);
    const replies = await Promise.all(Array.from({ length: 5 }, () => client.run('hello')));
    return replies.filter(({ success }) => success).length;
  };
  const done = await Promise.all(Array.from({ length: 60 }, work));
  expect(done).toEqual(done.map(() => 5));
  // One look serves all who came while the one before ran. Without that it would be one for each connection.
  expect(runCmd.mock.calls.length).toBeLessThan(180);
  for (const socket of idlers) socket.destroy();
});
