/*
 * Plays the client's side against a running test world. Signing in goes from `authorizationUrl`
 * through the browser to a code, which `redeem` trades for tokens. `register` then sends a CSR
 * without a client certificate and keeps the answer in `registration`. `call`, and with it `ask`,
 * `enroll` and `reissue`, reads the device certificate from there, so a successful `register` has
 * to come first.
 */
import { execFileSync } from 'node:child_process';
import { createHash, randomBytes } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { request } from 'node:https';
import type { DeviceRegistration, IssuedCertificate } from '../../common/web-service';
import { signInThroughBrowser } from '../harness/browser-sign-in';
import type { RunningWorld } from './index';
import { createClassicalKey, type TestKey } from './requests.fixture';

/** A computer that signs somebody in, registers itself and calls the web service. */

export const REDIRECT = 'hvkeyward:/oauth2/callback';
/**
 * 45 characters long; PKCE asks for 43 to 128. The authorization request carries just its SHA-256
 * digest, and the text itself follows when the code is redeemed.
 */
export const VERIFIER = 'a-verifier-of-at-least-forty-three-characters';

export interface Answer {
  status: number;
  // biome-ignore lint/suspicious/noExplicitAny: the tests look into the answers of all calls
  body: any;
}

/**
 * Drops the BEGIN and END lines and all white space, which leaves the bare base64 in one line.
 */
export const toBase64 = (pem: string) => pem.replace(/-----[^-]+-----|\s/g, '');

export class Computer {
  /**
   * One RSA key for the computer's whole life: it is behind the CSRs of `register` and `reissue`,
   * and it is the client key in `call`.
   */
  private readonly key = createClassicalKey('rsa');
  registration?: Required<DeviceRegistration>;

  /**
   * A function and not the world itself, so a computer can be made before the world runs; the
   * address and ports are looked up at each use.
   */
  constructor(private readonly world: () => RunningWorld) {}

  /** Where the browser goes; `changes` spoil the request. */
  authorizationUrl(changes: Record<string, string> = {}): string {
    // `changes` come last and win over the defaults. They can replace or add a parameter but not
    // leave one out.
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
    return `${this.world().address}/idp/authorize?${parameters}`;
  }

  async getCode(userName: string): Promise<string> {
    const callback = await signInThroughBrowser(this.authorizationUrl(), userName);
    return new URL(callback).searchParams.get('code')!;
  }

  async redeem(userName: string, changes: Record<string, string> = {}): Promise<Answer> {
    // Signs in anew each time, even if `changes` replace the code. `redirect_uri` repeats the
    // value of the authorization request, as OAuth 2 demands.
    const body = new URLSearchParams({
      grant_type: 'authorization_code',
      code: await this.getCode(userName),
      code_verifier: VERIFIER,
      client_id: 'keyward',
      redirect_uri: REDIRECT,
      ...changes,
    });
    const response = await fetch(`${this.world().address}/idp/token`, { method: 'POST', body });
    return { status: response.status, body: await response.json() };
  }

  async getToken(userName: string): Promise<string> {
    return (await this.redeem(userName)).body.access_token;
  }

  /** A call without the device certificate. */
  async callPlainly(method: string, path: string, body?: object): Promise<Answer> {
    // Without a body `JSON.stringify` gives undefined, and nothing is sent; fetch would refuse a
    // GET that has a body.
    const options = { method, body: JSON.stringify(body) };
    const response = await fetch(`${this.world().address}/api/v1${path}`, options);
    const text = await response.text();
    return { status: response.status, body: text && JSON.parse(text) };
  }

  /** `more` proves the sign-in, or spoils the request. */
  async register(more: object): Promise<Answer> {
    // 32 random bytes make 64 hex digits, new for each attempt although the key pair stays the
    // same.
    const deviceKeyId = randomBytes(32).toString('hex');
    const body = { csr: toBase64(this.key.csr), deviceKeyId, existingDeviceIds: [], ...more };
    const answer = await this.callPlainly('POST', '/device', body);
    // A refused attempt leaves an earlier registration in place, so `call` goes on with the old
    // certificate.
    if (answer.status === 200) this.registration = answer.body;
    return answer;
  }

  async reissue(): Promise<void> {
    const body = { csr: toBase64(this.key.csr), deviceKeyId: randomBytes(32).toString('hex') };
    this.registration = await this.ask('POST', '/device/reissue', body);
  }

  /** A call with the device certificate. */
  call(method: string, path: string, body?: unknown): Promise<Answer> {
    const { tlsPort, caFile } = this.world();
    // `agent: false` opens a new connection for each call, so the certificate now in
    // `registration` is the one presented, also right after a reissue.
    const options = {
      method,
      port: tlsPort,
      path: `/api/v1${path}`,
      ca: readFileSync(caFile),
      key: this.key.pem,
      cert: openBag(this.registration!.deviceCert).join('\n'),
      agent: false,
    };
    return new Promise((resolve, reject) => {
      // A string body goes out as it is, which lets a test send broken JSON; other values are
      // serialized. An empty answer stays an empty string, as parsing it would throw.
      request(options, async (response) => {
        let text = '';
        for await (const chunk of response) text += chunk;
        resolve({ status: response.statusCode!, body: text && JSON.parse(text) });
      })
        .on('error', reject)
        .end(typeof body === 'string' ? body : JSON.stringify(body));
    });
  }

  /** The same for a call that must succeed. */
  async ask(method: string, path: string, body?: unknown): Promise<Answer['body']> {
    const answer = await this.call(method, path, body);
    if (answer.status !== 200) throw new Error(`${method} ${path}: ${JSON.stringify(answer)}`);
    return answer.body;
  }

  async enroll(profile: string, key: TestKey): Promise<IssuedCertificate> {
    const profileId = this.profileId(profile);
    // Enrolls and fetches the certificate at once. Both steps go through `ask`, so an answer other
    // than 200 to either one throws.
    const { id } = await this.ask('POST', '/cert/enrollment', { profileId, csr: key.csr, tncAccepted: true });
    return this.ask('POST', '/cert/issuance', { enrollmentId: id });
  }

  profileId(wanted: string): string {
    return this.world().state.profiles.find(({ name }) => name === wanted)!.id;
  }
}

/** The certificates of a PKCS#7 bag as PEM texts, the holder's own first. */
export function openBag(bag: string): string[] {
  // openssl prints subject and issuer lines between the certificates, and the pattern picks out
  // just the PEM blocks. Base64 has no hyphen, so a match can't run on into the next block.
  const text = execFileSync('openssl', ['pkcs7', '-print_certs'], { input: bag }).toString();
  return text.match(/-----BEGIN[^-]+-----[^-]+-----END[^-]+-----/g)!;
}
