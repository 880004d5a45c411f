/*
 * Signs people in by the authorization code flow. Both authorize routes check the request with
 * readRequest; the first shows a page of people, the second redirects to the client with a code
 * for the chosen one. The token route trades that code for an access token, and for an ID token if
 * the scope asks for it, and the access token opens userinfo. Clients and people come from
 * world.state, while codes, tokens and the signing key are the business of world.signIns.
 */
import { type Call, Refusal, Reply } from './http/call';
import { escapeHtml, page } from './http/page';
import type { Route } from './http/route';
import { type AuthorizationRequest, TOKEN_LIFE_SEC } from './sign-ins';
import type { Person } from './state';
import type { World } from './world';

/** Signs people in: OAuth 2.0 (RFC 6749) with PKCE (RFC 7636) and OpenID Connect's ID tokens. */
export const identityProviderRoutes: Route[] = [
  { method: 'GET', path: '/idp/.well-known/openid-configuration', handle: describe },
  { method: 'GET', path: '/idp/authorize', handle: askForPerson },
  { method: 'POST', path: '/idp/authorize', handle: signIn },
  { method: 'POST', path: '/idp/token', handle: exchangeCode },
  { method: 'GET', path: '/idp/userinfo', handle: describePerson },
  { method: 'GET', path: '/idp/jwks', handle: (world) => world.signIns.keySet() },
];

function describe({ address }: World): object {
  // Clients compare this issuer with the iss claim that exchangeCode writes, so the two texts must
  // change together.
  return {
    issuer: `${address}/idp`,
    authorization_endpoint: `${address}/idp/authorize`,
    token_endpoint: `${address}/idp/token`,
    userinfo_endpoint: `${address}/idp/userinfo`,
    jwks_uri: `${address}/idp/jwks`,
    response_types_supported: ['code'],
    subject_types_supported: ['public'],
    id_token_signing_alg_values_supported: ['ES256'],
    code_challenge_methods_supported: ['S256'],
    token_endpoint_auth_methods_supported: ['none'],
  };
}

/** The page names everybody who may sign in: one click each. */
function askForPerson(world: World, call: Call): Reply {
  const request = readRequest(world, call.url.searchParams);
  // A Reply here is an error that the client itself is to learn of by redirect; for an unknown
  // client or a wrong address readRequest throws instead.
  if (request instanceof Reply) return request;
  // The form carries the whole request along, because nothing is stored between showing the page
  // and the click. Names and values come from the query, hence the escaping of both.
  const hidden = [...call.url.searchParams].map(
    ([name, value]) => `<input type="hidden" name="${escapeHtml(name)}" value="${escapeHtml(value)}">`,
  );
  const buttons = world.state.people.map(
    ({ userName, name }) =>
      `<button name="person" value="${escapeHtml(userName)}">Sign in as ${escapeHtml(name)}</button>`,
  );
  // Without an action the form goes back to the address of the page, where the POST route takes
  // it.
  return page(
    'Sign in',
    `<form method="post">${hidden.join('')}${buttons.join('')}<button name="person" value="">Cancel</button></form>`,
  );
}

function signIn(world: World, call: Call): Reply {
  const form = call.form();
  // The hidden fields come back from the browser, so they are checked from the start, as if the
  // first request had never been.
  const request = readRequest(world, form);
  if (request instanceof Reply) return request;
  const { redirectUri, state } = request;
  const person = world.state.people.find(({ userName }) => userName === form.get('person'));
  // Cancel sends a person that matches nobody, and so does a form without one: both end as
  // access_denied.
  if (!person) return redirect(redirectUri, { error: 'access_denied', state });
  return redirect(redirectUri, { code: world.signIns.grantCode(person, request), state });
}

/** A request from a stranger, or for another address, must never be answered with a redirect. */
function readRequest(world: World, parameters: URLSearchParams): AuthorizationRequest | Reply {
  const get = (name: string) => parameters.get(name) ?? '';
  const redirectUri = get('redirect_uri');
  const client = clientOf(world, get('client_id'));
  if (!client) throw new Refusal(400, 'Unknown client_id');
  // This check and the one before it must stay above the redirects below, which send their answers
  // to this very address.
  if (client.redirectUri !== redirectUri) throw new Refusal(400, "redirect_uri isn't the client's");

  const state = get('state');
  if (get('response_type') !== 'code')
    return redirect(redirectUri, { error: 'unsupported_response_type', state });
  // An S256 challenge is a SHA-256 hash in base64url without padding: 32 bytes are 256 bits, at 6
  // bits a character that makes 43 characters.
  if (get('code_challenge_method') !== 'S256' || !/^[\w-]{43}$/.test(get('code_challenge'))) {
    return redirect(redirectUri, {
      error: 'invalid_request',
      error_description: 'PKCE with S256 is needed',
      state,
    });
  }
  // The grant keeps this object, and exchangeCode compares its clientId and redirectUri with what
  // the token request says. A missing nonce stays undefined, so that the ID token leaves the claim
  // out.
  return {
    clientId: client.clientId,
    redirectUri,
    scope: get('scope'),
    state,
    nonce: parameters.get('nonce') ?? undefined,
    codeChallenge: get('code_challenge'),
  };
}

function clientOf(world: World, clientId: string) {
  return world.state.authConfigs.find(({ oauth2Config }) => oauth2Config?.clientId === clientId)
    ?.oauth2Config;
}

function redirect(address: string, parameters: Record<string, string>): Reply {
  // After a POST, status 303 makes the browser go on with a GET, so the form isn't sent on to the
  // client.
  return new Reply(303, '', { location: `${address}?${new URLSearchParams(parameters)}` });
}

async function exchangeCode(world: World, call: Call): Promise<Reply> {
  const form = call.form();
  const get = (name: string) => form.get(name) ?? '';
  const failed = (error: string) => Reply.json({ error }, 400);
  if (get('grant_type') !== 'authorization_code') return failed('unsupported_grant_type');
  const grant = world.signIns.redeem(get('code'), get('code_verifier'));
  const request = grant?.request;
  // Without a grant the left side is undefined and differs from any text, so this refuses that
  // case too, and the code below can rely on the grant.
  if (request?.clientId !== get('client_id') || request.redirectUri !== get('redirect_uri')) {
    return failed('invalid_grant');
  }

  const { person } = grant!;
  // Claims count time in whole seconds: 1700000000999 milliseconds become 1700000000.
  const now = Math.floor(Date.now() / 1000);
  const claims = {
    iss: `${world.address}/idp`,
    aud: request.clientId,
    iat: now,
    exp: now + TOKEN_LIFE_SEC,
    ...(request.nonce && { nonce: request.nonce }),
    ...claimsOf(person),
  };
  // Whole words are compared, in any case: "OpenID profile" asks for an ID token, "openid2"
  // doesn't.
  const isOpenId = request.scope.toLowerCase().split(' ').includes('openid');
  return Reply.json({
    access_token: world.signIns.grantToken(person),
    token_type: 'Bearer',
    expires_in: TOKEN_LIFE_SEC,
    scope: request.scope,
    ...(isOpenId && { id_token: await world.signIns.signToken(claims) }),
  });
}

function describePerson(world: World, call: Call): object {
  const person = world.signIns.personOf(call.authorization.replace(/^Bearer /i, ''));
  if (!person) throw new Refusal(401, 'The access token is unknown or has expired');
  return claimsOf(person);
}

/**
 * The ID token and userinfo both take their claims from here, so that sub is the same in both, as
 * clients of OpenID Connect expect.
 */
function claimsOf({ id, userName, name, email }: Person): Record<string, string | undefined> {
  return { sub: id, preferred_username: userName, name, email };
}
