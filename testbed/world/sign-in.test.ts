/*
 * Tests signing in and registering against one running world, which starts in a fresh temporary
 * folder. The first block follows a code from the browser to its tokens and tries the ways in
 * which that can be refused. The second block works on registrations, and its tests share the
 * computer that beforeAll registers for tomas. Their order matters: one test reissues and
 * invalidates that registration, and the next brings it back.
 */
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import { signInThroughBrowser } from '../harness/browser-sign-in';
import { Computer, VERIFIER } from './computer.fixture';
import { type RunningWorld, startWorld } from './index';

let world: RunningWorld;
/**
 * Gets a function instead of the world itself, which has no value until beforeAll has run.
 */
const computer = new Computer(() => world);

beforeAll(async () => {
  world = await startWorld({ folder: mkdtempSync(join(tmpdir(), 'world-')) });
  await computer.register({ accessToken: await computer.getToken('tomas') });
});
afterAll(() => world.stop());

describe('signing in', () => {
  it('gives tokens for a code, and the tokens name the person', async () => {
    const { access_token: token, id_token: idToken } = (await computer.redeem('tomas')).body;
    const headers = { authorization: `Bearer ${token}` };
    const info = await (await fetch(`${world.address}/idp/userinfo`, { headers })).json();
    expect(info).toMatchObject({ name: 'Tomas Okafor' });
    // An ID token is header.claims.signature, so index 1 holds the claims. Comparing their sub
    // with that of userinfo shows that both answers mean the same person.
    const claims = JSON.parse(Buffer.from(idToken.split('.')[1], 'base64url').toString());
    expect(claims).toMatchObject({ iss: `${world.address}/idp`, aud: 'keyward', sub: info.sub });
  });

  it.each([
    ['another verifier', { code_verifier: `${VERIFIER}!` }],
    ['another redirect address', { redirect_uri: 'hvkeyward:/elsewhere' }],
    ['another client', { client_id: 'stranger' }],
    ['a code that nobody was given', { code: 'guess' }],
  ])('refuses %s', async (_name, changes) => {
    // Each case changes one field of a good request, and all share this answer, so it doesn't tell
    // which field was wrong.
    const refused = { status: 400, body: { error: 'invalid_grant' } };
    expect(await computer.redeem('tomas', changes)).toEqual(refused);
  });

  it('takes a code once', async () => {
    // Fetched once and passed to both calls. SignIns.redeem deletes a code when it looks it up, so
    // the second call finds nothing.
    const code = await computer.getCode('tomas');
    expect(await computer.redeem('tomas', { code })).toMatchObject({ status: 200 });
    expect(await computer.redeem('tomas', { code })).toMatchObject({ status: 400 });
  });

  it('sends nobody to an address that belongs to somebody else', async () => {
    const address = computer.authorizationUrl({ redirect_uri: 'https://example.org/' });
    // The refusal has to appear in the browser itself; a redirect that carried the error would
    // already go to the foreign address.
    await expect(signInThroughBrowser(address, 'tomas')).rejects.toThrow("redirect_uri isn't the client's");
  });

  it.each([
    ['a person cancels', {}, '', 'access_denied'],
    ['PKCE is missing', { code_challenge: '' }, 'tomas', 'invalid_request'],
  ])('tells the program when %s', async (_name, changes, userName, error) => {
    const callback = new URL(await signInThroughBrowser(computer.authorizationUrl(changes), userName));
    expect(Object.fromEntries(callback.searchParams)).toMatchObject({ error, state: 'state-1' });
  });
});

describe('registrations', () => {
  it('redeems the code itself for a hybrid sign-in, and only with its state', async () => {
    // Gets a new code for each attempt. SignIns.prove redeems the code before it compares the
    // state, so an attempt with the wrong state uses the code up as well.
    const hybrid = async (state: string) => ({
      oauth2HybridRequest: {
        authorizationCode: await computer.getCode('mara'),
        state,
        codeVerifier: VERIFIER,
      },
    });
    // A second computer, so that the shared one stays registered for tomas in the tests below.
    const other = new Computer(() => world);
    expect(await other.register(await hybrid('state-2'))).toMatchObject({ status: 401 });
    expect(await other.register(await hybrid('state-1'))).toMatchObject({ status: 200 });
    expect(await other.ask('GET', '/user')).toMatchObject({ userName: 'mara' });
  });

  it('opens the other calls to its certificate alone, until it ends', async () => {
    const unauthorized = { status: 401, body: '' };
    expect(await computer.callPlainly('GET', '/user')).toEqual(unauthorized);
    // Kept before the reissue, which puts a new registration with another id in its place.
    const first = computer.registration!.id;
    await computer.reissue();
    const { id } = computer.registration!;
    expect(id).not.toBe(first);

    // This route is open, so it still answers after the invalidation, when closed routes give the
    // same computer 401.
    const isToBeDropped = async () => (await computer.callPlainly('GET', `/device/valid/${id}`)).body;
    expect(await isToBeDropped()).toBe(false);
    await computer.ask('POST', `/device/${id}/invalidate`, ' ');
    expect(await isToBeDropped()).toBe(true);
    expect(await computer.call('GET', '/user')).toEqual(unauthorized);
  });

  it('brings back an earlier registration when it is told to', async () => {
    // The test above has left this registration invalid. Without the setting below, registering
    // again would not have to give the same id.
    const { id } = computer.registration!;
    world.state.settings.revivesDevices = true;
    const accessToken = await computer.getToken('tomas');
    await computer.register({ accessToken, existingDeviceIds: [id] });
    expect(computer.registration!.id).toBe(id);
  });
});
