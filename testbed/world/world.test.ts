import { execFile, execFileSync } from 'node:child_process';
import { createHash, createPublicKey, randomBytes, X509Certificate } from 'node:crypto';
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { request } from 'node:https';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import { PQCAlgorithms } from '../../common/pqc-algorithms';
import { type IssuedCertificate, RENEWAL_PROOF } from '../../common/web-service';
import { signInThroughBrowser } from '../harness/browser-sign-in';
import { type RunningWorld, startWorld } from './index';
import { createClassicalKey, createPostQuantumKey, type TestKey } from './requests.fixture';

const VERIFIER = 'a-verifier-of-at-least-forty-three-characters';
const REDIRECT = 'hvkeyward:/oauth2/callback';

const folder = mkdtempSync(join(tmpdir(), 'world-'));
const deviceKey = createClassicalKey('rsa');
let world: RunningWorld;
let device: { id: string; deviceCert: string; userId: string };

beforeAll(async () => {
  world = await startWorld({ folder });
  device = await register('tomas');
});
afterAll(() => world.stop());

function authorizationUrl(changes: Record<string, string> = {}): string {
  const parameters = new URLSearchParams({
    client_id: 'keyward',
    response_type: 'code',
    redirect_uri: REDIRECT,
    scope: 'openid profile',
    state: 'state-1',
    code_challenge: createHash('sha256').update(VERIFIER).digest('base64url'),
    code_challenge_method: 'S256',
    ...changes,
  });
  return `${world.address}/idp/authorize?${parameters}`;
}

async function getCode(userName = 'tomas'): Promise<string> {
  const callback = await signInThroughBrowser(authorizationUrl(), userName);
  return new URL(callback).searchParams.get('code')!;
}

async function redeem(changes: Record<string, string> = {}, userName?: string) {
  const body = new URLSearchParams({
    grant_type: 'authorization_code',
    code: await getCode(userName),
    code_verifier: VERIFIER,
    client_id: 'keyward',
    redirect_uri: REDIRECT,
    ...changes,
  });
  const response = await fetch(`${world.address}/idp/token`, { method: 'POST', body });
  return { status: response.status, ...(await response.json()) };
}

async function post(path: string, body: object) {
  const response = await fetch(`${world.address}/api/v1${path}`, {
    method: 'POST',
    body: JSON.stringify(body),
  });
  return { status: response.status, body: await response.json() };
}

const toBase64 = (pem: string) => pem.replace(/-----[^-]+-----|\s/g, '');

function registration(proof: object) {
  const deviceKeyId = randomBytes(32).toString('hex');
  return { csr: toBase64(deviceKey.csr), deviceKeyId, existingDeviceIds: [] as string[], ...proof };
}

async function register(userName: string) {
  const { access_token: accessToken } = await redeem({}, userName);
  const { body } = await post('/device', registration({ accessToken }));
  return body;
}

interface Answer {
  status: number;
  // biome-ignore lint/suspicious/noExplicitAny: the tests look into the answers of all calls
  body: any;
}

/** A call with the device certificate. */
function callAsDevice(method: string, path: string, body?: unknown): Promise<Answer> {
  const options = {
    method,
    port: world.tlsPort,
    path: `/api/v1${path}`,
    ca: readFileSync(world.caFile),
    key: deviceKey.pem,
    cert: execFileSync('openssl', ['pkcs7', '-print_certs'], { input: device.deviceCert }),
    agent: false,
  };
  return new Promise((resolve, reject) => {
    request(options, async (response) => {
      let text = '';
      for await (const chunk of response) text += chunk;
      resolve({ status: response.statusCode!, body: text && JSON.parse(text) });
    })
      .on('error', reject)
      .end(typeof body === 'string' ? body : JSON.stringify(body));
  });
}

async function expectDone(call: Promise<Answer>) {
  const { status, body } = await call;
  expect(body).not.toHaveProperty('message');
  expect(status).toBe(200);
  return body;
}

const profileNamed = (name: string) => world.state.profiles.find((profile) => profile.name === name)!;

async function enroll(profile: string, key: TestKey, more: object = {}): Promise<IssuedCertificate> {
  const body = { profileId: profileNamed(profile).id, csr: key.csr, ...more };
  const { id } = await expectDone(callAsDevice('POST', '/cert/enrollment', body));
  return expectDone(callAsDevice('POST', '/cert/issuance', { enrollmentId: id }));
}

/** The certificates of a PKCS#7 bag as PEM texts, the person's own first. */
function openBag({ cert }: IssuedCertificate): string[] {
  const text = execFileSync('openssl', ['pkcs7', '-print_certs'], { input: cert }).toString();
  return text.match(/-----BEGIN[^-]+-----[^-]+-----END[^-]+-----/g)!;
}

describe('signing in', () => {
  it('gives tokens for a code, and the tokens name the person', async () => {
    const { access_token: token, id_token: idToken } = await redeem();
    const response = await fetch(`${world.address}/idp/userinfo`, {
      headers: { authorization: `Bearer ${token}` },
    });
    expect(await response.json()).toMatchObject({ name: 'Tomas Okafor' });
    const claims = JSON.parse(Buffer.from(idToken.split('.')[1], 'base64url').toString());
    expect(claims).toMatchObject({ iss: `${world.address}/idp`, aud: 'keyward', sub: device.userId });
  });

  it.each([
    ['another verifier', { code_verifier: `${VERIFIER}!` }],
    ['another redirect address', { redirect_uri: 'hvkeyward:/elsewhere' }],
    ['another client', { client_id: 'stranger' }],
    ['a code that nobody was given', { code: 'guess' }],
  ])('refuses %s', async (_name, changes) => {
    expect(await redeem(changes)).toEqual({ status: 400, error: 'invalid_grant' });
  });

  it('takes a code once', async () => {
    const code = await getCode();
    expect(await redeem({ code })).toMatchObject({ status: 200 });
    expect(await redeem({ code })).toMatchObject({ status: 400 });
  });

  it('sends nobody to an address that is not the client’s', async () => {
    const attempt = signInThroughBrowser(authorizationUrl({ redirect_uri: 'https://example.org/' }), 'tomas');
    await expect(attempt).rejects.toThrow("redirect_uri isn't the client's");
  });

  it.each([
    ['a person cancels', {}, '', 'access_denied'],
    ['PKCE is missing', { code_challenge: '' }, 'tomas', 'invalid_request'],
  ])('reports to the program when %s', async (_name, changes, userName, error) => {
    const callback = new URL(await signInThroughBrowser(authorizationUrl(changes), userName));
    expect(Object.fromEntries(callback.searchParams)).toMatchObject({ error, state: 'state-1' });
  });
});

describe('registrations', () => {
  it('redeems the code itself for a hybrid sign-in, and only with its state', async () => {
    const hybrid = async (state: string) => ({
      oauth2HybridRequest: { authorizationCode: await getCode('mara'), state, codeVerifier: VERIFIER },
    });
    expect(await post('/device', registration(await hybrid('state-1')))).toMatchObject({ status: 200 });
    expect(await post('/device', registration(await hybrid('state-2')))).toMatchObject({ status: 401 });
  });

  it('refuses a request that another key has signed', async () => {
    const { access_token: accessToken } = await redeem();
    const der = Buffer.from(toBase64(deviceKey.csr), 'base64');
    der[der.length - 1]! ^= 1;
    const body = { ...registration({ accessToken }), csr: der.toString('base64') };
    expect(await post('/device', body)).toMatchObject({
      status: 400,
      body: { message: "The certificate request's signature is wrong" },
    });
  });

  it('opens the other calls to its certificate alone, until it ends', async () => {
    expect(await expectDone(callAsDevice('GET', '/user'))).toMatchObject({ userName: 'tomas' });
    expect(await (await fetch(`${world.address}/api/v1/user`)).text()).toBe('');

    const first = device;
    device = await expectDone(
      callAsDevice('POST', '/device/reissue', { csr: toBase64(deviceKey.csr), deviceKeyId: 'ab'.repeat(32) }),
    );
    expect(device.id).not.toBe(first.id);
    const isToBeDropped = async () =>
      (await fetch(`${world.address}/api/v1/device/valid/${device.id}`)).json();
    expect(await isToBeDropped()).toBe(false);
    await expectDone(callAsDevice('POST', `/device/${device.id}/invalidate`, ' '));
    expect(await isToBeDropped()).toBe(true);
    expect(await callAsDevice('GET', '/user')).toEqual({ status: 401, body: '' });
    device = first;
  });

  it('brings back an earlier registration when it is told to', async () => {
    const { id } = await register('mara');
    world.state.settings.revivesDevices = true;
    const { access_token: accessToken } = await redeem({}, 'mara');
    const { body } = await post('/device', { ...registration({ accessToken }), existingDeviceIds: [id] });
    world.state.settings.revivesDevices = false;
    expect(body.id).toBe(id);
  });
});

describe('certificates', () => {
  const kinds: [profile: string, createKey: () => TestKey, signatureAlgorithm?: string][] = [
    ['Sign-in', () => createClassicalKey('rsa'), 'sha256WithRSAEncryption'],
    ['Documents', () => createClassicalKey('rsa-pss'), 'sha256WithRSASSAPSS'],
    ['Elliptic curve', () => createClassicalKey('P-256'), 'ecdsaWithSha256'],
    ['ML-DSA', () => createPostQuantumKey(PQCAlgorithms.MLDSA_65.oid)],
    ['SLH-DSA', () => createPostQuantumKey(PQCAlgorithms.SLHDSA_SHA2_128f.oid)],
  ];

  it.each(kinds)('issues and renews for "%s"', async (profile, createKey, signatureAlgorithm) => {
    const oldKey = createKey();
    const old = await enroll(profile, oldKey, { tncAccepted: true });
    const [own, ...chain] = openBag(old);
    const certificate = new X509Certificate(own!);
    expect(certificate.verify(new X509Certificate(chain[0]!).publicKey)).toBe(true);
    expect(createHash('sha256').update(certificate.raw).digest('hex')).toBe(old.thumbprintSha256);

    const [record] = await expectDone(callAsDevice('GET', `/cert?thumbprintSha256=${old.thumbprintSha256}`));
    const csr = createKey().csr;
    const enrollment = await expectDone(
      callAsDevice('POST', '/cert/renewal-enrollment', { certId: record.id, csr, tncAccepted: true }),
    );
    const proof = (key: TestKey) => ({
      enrollmentId: enrollment.id,
      toBeSignedString: RENEWAL_PROOF,
      signatureBase64: Buffer.from(key.sign(Buffer.from(RENEWAL_PROOF))).toString('base64'),
      signatureAlgorithm,
    });
    expect(await callAsDevice('POST', '/cert/renewal', proof(createKey()))).toMatchObject({ status: 403 });
    const renewed = await expectDone(callAsDevice('POST', '/cert/renewal', proof(oldKey)));
    expect(new X509Certificate(openBag(renewed)[0]!).subject).toBe(certificate.subject);
    expect(await expectDone(callAsDevice('GET', `/cert/${record.id}`))).toMatchObject({ isRenewed: true });
  });

  it('agrees with OpenSSL on what is good, suspended and revoked', async () => {
    const issued = await enroll('Elliptic curve', createClassicalKey('P-256'));
    const [own, issuer] = openBag(issued);
    const { record } = world.state.certificates.at(-1)!;
    const files = {
      own: join(folder, 'leaf.pem'),
      issuer: join(folder, 'issuer.pem'),
      crl: join(folder, 'crl.pem'),
    };
    writeFileSync(files.own, own!);
    writeFileSync(files.issuer, issuer!);
    // Without waiting in this thread: OpenSSL asks the world, which lives here.
    const run = (args: string[]) =>
      new Promise<string>((resolve) => {
        execFile('openssl', args, { timeout: 30_000 }, (_error, stdout, stderr) => resolve(stdout + stderr));
      });
    const askBoth = async () => {
      const ocsp = ['ocsp', '-issuer', files.issuer, '-cert', files.own, '-url', `${world.address}/ocsp`];
      const crl = await (await fetch(`${world.address}/ca/ecdsa.crl`)).arrayBuffer();
      writeFileSync(files.crl, Buffer.from(crl));
      const verify = ['verify', '-crl_check', '-CRLfile', files.crl, '-CAfile', world.caFile];
      return {
        ocsp: await run([...ocsp, '-CAfile', world.caFile]),
        crl: await run([...verify, '-untrusted', files.issuer, files.own]),
      };
    };
    const setStatus = (status: string) =>
      fetch(`${world.address}/control/cert/${record.id}`, {
        method: 'PUT',
        body: JSON.stringify({ status }),
      });

    const good = await askBoth();
    expect(good.ocsp).toMatch(/: good.*Response verify OK/s);
    expect(good.crl).toContain(': OK');
    await setStatus('SUSPENDED');
    expect((await askBoth()).ocsp).toMatch(/: revoked.*Reason: certificateHold/s);
    await setStatus('REVOKED');
    const revoked = await askBoth();
    expect(revoked.ocsp).toMatch(/: revoked(?!.*Reason)/s);
    expect(revoked.crl).toContain('certificate revoked');
  });

  it('keeps escrowed keys, and gives them back to a second computer and on recovery', async () => {
    const first = await enroll('Email encryption', createClassicalKey('rsa'));
    const publicKeyOf = ({ cert, p12Password }: IssuedCertificate) => {
      const args = ['pkcs12', '-nodes', '-nocerts', '-passin', `pass:${p12Password}`];
      const key = execFileSync('openssl', args, { input: Buffer.from(cert, 'base64') });
      return createPublicKey(key).export({ type: 'spki', format: 'pem' });
    };
    const second = await enroll('Email encryption', createClassicalKey('rsa'));
    expect(second.recoverCertExtId).toBeDefined();
    const recovered = await expectDone(
      callAsDevice('POST', '/cert/recovery', { certId: second.recoverCertExtId }),
    );
    expect(publicKeyOf(second)).toBe(publicKeyOf(first));
    expect(publicKeyOf(recovered)).toBe(publicKeyOf(first));
    expect(recovered.p12Password).not.toBe(first.p12Password);
  });

  it('waits for approval, and then leaves the certificate to be resumed', async () => {
    const profileId = profileNamed('Visitor network').id;
    const body = { profileId, csr: createClassicalKey('P-384').csr, requestorEmail: 'tomas@example.com' };
    const { id, status } = await expectDone(callAsDevice('POST', '/cert/enrollment', body));
    expect(status).toBe('PENDING');
    expect(await callAsDevice('POST', '/cert/issuance', { enrollmentId: id })).toMatchObject({ status: 409 });
    await fetch(`${world.address}/control/enrollment/${id}`, { method: 'PUT', body: '{"status":"ISSUED"}' });
    const [record] = await expectDone(callAsDevice('GET', `/cert?enrollmentId=${id}`));
    expect(record.needResume).toBe(true);
    expect(await expectDone(callAsDevice('PUT', `/cert/${record.id}/resumed`))).toMatchObject({
      needResume: false,
    });
  });

  it.each([
    ['terms that nobody has accepted', 'Documents', {}, 'terms and conditions'],
    ['a key of another kind', 'ML-DSA', {}, 'wants a key of id-ml-dsa-65'],
    [
      'a missing address of the requestor',
      'Visitor network',
      { csr: createClassicalKey('P-384').csr },
      'requestorEmail',
    ],
    ['a profile that is suspended', 'Suspended', {}, 'SUSPENDED'],
  ])('refuses %s', async (_name, profile, changes, message) => {
    const body = { profileId: profileNamed(profile).id, csr: deviceKey.csr, ...changes };
    const answer = await callAsDevice('POST', '/cert/enrollment', body);
    expect(answer).toMatchObject({
      status: expect.toBeOneOf([400, 409]),
      body: { message: expect.stringContaining(message) },
    });
  });
});

describe('the world', () => {
  it('shows each person the profiles of their groups', async () => {
    const names = (await expectDone(callAsDevice('GET', '/cert-profile?status=ACTIVE'))).map(
      ({ name }: { name: string }) => name,
    );
    expect(names).toContain('All fields');
    expect(names).not.toContain('Suspended');
  });

  it('answers as it is told, and again as before', async () => {
    const health = `${world.address}/api/v1/health`;
    const override = (list: object[]) =>
      fetch(`${world.address}/control/overrides`, { method: 'PUT', body: JSON.stringify(list) });
    await override([{ path: '/api/v1/health', status: 503, body: { message: 'Closed today' } }]);
    const closed = await fetch(health);
    expect([closed.status, await closed.json()]).toEqual([503, { message: 'Closed today' }]);
    await override([{ path: '/api', isDown: true }]);
    await expect(fetch(health)).rejects.toThrow();
    await override([]);
    expect(await (await fetch(health)).json()).toMatchObject({ status: 'UP' });
  });

  it('offers an update whose digest is right', async () => {
    const feed = await (await fetch(`${world.address}/updates/latest.json`)).json();
    const file = await (await fetch(`${world.address}/updates/${feed.file}`)).arrayBuffer();
    expect(createHash('sha512').update(Buffer.from(file)).digest('hex')).toBe(feed.sha512);
  });

  it('remembers everything but secrets of a sign-in, and logs no values', async () => {
    const { access_token: accessToken } = await redeem();
    await post('/device/sync-user', { userId: device.userId, accessToken });
    expect(world.calls.at(-1)).toMatchObject({
      path: '/api/v1/device/sync-user',
      members: ['userId', 'accessToken'],
    });
    const { port } = new URL(world.address);
    await world.stop();
    const written =
      readFileSync(join(folder, 'state.json'), 'utf8') + readFileSync(join(folder, 'calls.log'), 'utf8');
    expect(written).not.toContain(accessToken);
    world = await startWorld({ folder, port: Number(port) });
    expect(await expectDone(callAsDevice('GET', '/user'))).toMatchObject({ userName: 'tomas' });
  });
});
