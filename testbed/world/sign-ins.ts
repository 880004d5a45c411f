import { createHash, randomBytes, randomUUID, webcrypto } from 'node:crypto';
import type { SignInProof } from '../../common/web-service';
import { Refusal } from './http/call';
import type { Person } from './state';

const CODE_LIFE_MS = 5 * 60 * 1000;
export const TOKEN_LIFE_SEC = 3600;

/** What the browser asked for when the person signed in. */
export interface AuthorizationRequest {
  clientId: string;
  redirectUri: string;
  scope: string;
  state: string;
  nonce?: string;
  codeChallenge: string;
}

interface Grant {
  person: Person;
  request: AuthorizationRequest;
  expiresAt: number;
}

/** The codes and access tokens that are out. They live in memory alone and end with the process. */
export class SignIns {
  private readonly codes = new Map<string, Grant>();
  private readonly tokens = new Map<string, { person: Person; expiresAt: number }>();
  private keys?: Promise<CryptoKeyPair>;

  grantCode(person: Person, request: AuthorizationRequest): string {
    const code = randomBytes(24).toString('base64url');
    this.codes.set(code, { person, request, expiresAt: Date.now() + CODE_LIFE_MS });
    return code;
  }

  /** A code works once, and only for whoever knows the verifier behind its challenge (RFC 7636). */
  redeem(code: string, verifier: string): Grant | undefined {
    const grant = this.codes.get(code);
    this.codes.delete(code);
    const challenge = createHash('sha256').update(verifier).digest('base64url');
    return grant && grant.expiresAt > Date.now() && grant.request.codeChallenge === challenge
      ? grant
      : undefined;
  }

  grantToken(person: Person): string {
    const token = randomBytes(24).toString('base64url');
    this.tokens.set(token, { person, expiresAt: Date.now() + TOKEN_LIFE_SEC * 1000 });
    return token;
  }

  personOf(token: string): Person | undefined {
    const known = this.tokens.get(token);
    return known && known.expiresAt > Date.now() ? known.person : undefined;
  }

  /** Who has signed in, by the access token or by a code that the service redeems itself. */
  prove({ accessToken, oauth2HybridRequest: hybrid }: SignInProof): Person {
    if (!accessToken === !hybrid)
      throw new Refusal(400, 'Either accessToken or oauth2HybridRequest is needed');
    const grant = hybrid && this.redeem(hybrid.authorizationCode, hybrid.codeVerifier);
    const person = accessToken
      ? this.personOf(accessToken)
      : grant?.request.state === hybrid?.state
        ? grant?.person
        : undefined;
    if (!person) throw new Refusal(401, 'The sign-in is unknown or has expired');
    return person;
  }

  /** Signs ID tokens: a new key in each run. */
  async signToken(claims: object): Promise<string> {
    const { privateKey } = await this.signingKeys();
    const encode = (value: object) => Buffer.from(JSON.stringify(value)).toString('base64url');
    const signed = `${encode({ alg: 'ES256', typ: 'JWT', kid: this.keyId })}.${encode(claims)}`;
    const algorithm = { name: 'ECDSA', hash: 'SHA-256' };
    const signature = await webcrypto.subtle.sign(algorithm, privateKey, Buffer.from(signed));
    return `${signed}.${Buffer.from(signature).toString('base64url')}`;
  }

  async keySet(): Promise<object> {
    const { publicKey } = await this.signingKeys();
    const { kty, crv, x, y } = await webcrypto.subtle.exportKey('jwk', publicKey);
    return { keys: [{ kty, crv, x, y, alg: 'ES256', use: 'sig', kid: this.keyId }] };
  }

  private readonly keyId = randomUUID();

  private signingKeys(): Promise<CryptoKeyPair> {
    this.keys ??= webcrypto.subtle.generateKey({ name: 'ECDSA', namedCurve: 'P-256' }, true, [
      'sign',
      'verify',
    ]) as Promise<CryptoKeyPair>;
    return this.keys;
  }
}
