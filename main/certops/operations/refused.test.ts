/*
 * Checks what is left behind when a request fails: which calls were sent, how many keys remain on
 * the token, and whether the next try makes a new request. Failures are staged by setting
 * world.overrides for single paths of the web service, or by deciding on requests as an approver
 * would. Most checks count keys before and after, so they hold whatever the token contained at the
 * start.
 */
import { describe, expect, it, vi } from 'vitest';
import { EnrollStatus } from '../../../common/enums';
import { PIN, typePins } from '../../../testbed/harness/tokens';
import { decide } from '../../../testbed/world/control';
import type { Override } from '../../../testbed/world/world';
import { checkLoginSessions } from '../../token/polling';
import { TokenManager } from '../../token/token-manager';
import {
  enroll,
  logIn,
  profileNamed,
  registry,
  signInOnce,
  token,
  withPolicy,
  world,
} from './computer.fixture';

signInOnce('tomas');

const KEPT_BY_SERVICE = 'Email encryption';
/**
 * Only POST calls count, so reading from the web service is free to go on.
 */
const calls = () => world.calls.filter(({ method }) => method === 'POST').map(({ path }) => path);

describe('Who refuses the PIN', () => {
  it('loses neither a certificate nor a key that the web service keeps', async () => {
    await logIn();
    const { certId } = await enroll(KEPT_BY_SERVICE);
    // Removes it from the token, so that there is something to recover. The web service still has
    // its record.
    await token.deleteCert(certId);
    await token.logout();
    typePins();
    // Taken after the first enrollment, whose own calls would otherwise be counted.
    const before = calls();
    const choice = { tokenId: token.id, profileId: profileNamed(KEPT_BY_SERVICE).id };
    const hksCertId = world.state.certificates[0]!.record.id;
    expect(await registry.recover({ ...choice, hksCertId })).toMatchObject({ success: false });
    expect(await enroll(KEPT_BY_SERVICE)).toMatchObject({ success: false });
    // Equal lists mean that neither the recovery nor the new request sent a POST: the PIN has to
    // come before them.
    expect(calls()).toEqual(before);
  });

  it('is asked only once, however long the web service takes', async () => {
    await logIn();
    await token.logout();
    const { userTypes } = typePins(PIN);
    const { loginSessionValidity } = token;
    // With a validity of 0 the session counts as run out at once, so the check below would end it
    // if nothing held it open.
    token.loginSessionValidity = 0;
    world.overrides = [{ path: '/api/v1/cert/issuance', delayMs: 300 }];
    const enrolling = enroll('Elliptic curve');
    // The request has arrived but its certificate is held back for 300 ms, which puts the session
    // check in the middle of the operation.
    await vi.waitFor(() => expect(world.state.enrollments).toHaveLength(1), { timeout: 30_000 });
    await checkLoginSessions(TokenManager.getInstance());
    expect(await enrolling).toMatchObject({ success: true, error: '' });
    expect(userTypes).toHaveLength(1);
    token.loginSessionValidity = loginSessionValidity;
  });
});

describe('The new key of a request', () => {
  // A key pair counts as two, its private and its public key.
  const keys = async () => (await token.crypto!.keyStorage.keys()).length;

  // A key stays as long as a certificate for it may still come. A 500 from issuance is an answer,
  // so the key goes. With a 504 only the gateway has given up, and the web service may yet issue,
  // so it stays. A lost request matters only where somebody could approve it, and a 429 from the
  // gateway means that it never got through.
  it.each<{ name: string; overrides: Override[]; isApproved?: boolean; isLeft: boolean }>([
    { name: 'was refused', overrides: [{ path: '/api/v1/cert/enrollment', status: 400 }], isLeft: false },
    { name: 'never arrived', overrides: [{ path: '/api/v1/cert/enrollment', isDown: true }], isLeft: false },
    {
      name: 'somebody may approve, if it has arrived',
      overrides: [{ path: '/api/v1/cert/enrollment', isDown: true }],
      isApproved: true,
      isLeft: true,
    },
    { name: 'waits for approval', overrides: [], isApproved: true, isLeft: true },
    {
      name: 'got no certificate',
      overrides: [{ path: '/api/v1/cert/issuance', status: 500 }],
      isLeft: false,
    },
    {
      name: 'may get its certificate behind a gateway that has given up',
      overrides: [{ path: '/api/v1/cert/issuance', status: 504 }],
      isLeft: true,
    },
    {
      name: 'a gateway that limits calls has kept from the web service',
      overrides: [{ path: '/api/v1/cert/enrollment', method: 'POST', status: 429 }],
      isApproved: true,
      isLeft: false,
    },
  ])('that $name stays: $isLeft', async ({ overrides, isApproved: manualApproval = false, isLeft }) => {
    await logIn();
    const before = await keys();
    await withPolicy('Elliptic curve', { manualApproval }, async () => {
      world.overrides = overrides;
      // Waiting for approval isn't a success either, so this holds for all the cases.
      expect(await enroll('Elliptic curve')).toMatchObject({ success: false });
    });
    expect((await keys()) - before).toBe(isLeft ? 2 : 0);
  });

  // Unlike above, the failed tries follow one another. The count has to stay at 2 after each of
  // them: 2, 2, 2 and not 2, 4, 6.
  it.each<{ name: string; overrides: Override[]; manualApproval?: boolean }>([
    { name: 'got no certificate', overrides: [{ path: '/api/v1/cert/issuance', status: 503 }] },
    { name: 'was rejected', overrides: [], manualApproval: true },
  ])('that $name makes room for the next one', async ({ overrides, manualApproval = false }) => {
    await logIn();
    const before = await keys();
    await withPolicy('Elliptic curve', { manualApproval }, async () => {
      for (let tries = 0; tries < 3; tries++) {
        world.overrides = overrides;
        const { success, enrollmentId } = await enroll('Elliptic curve');
        expect([success, (await keys()) - before]).toEqual([false, 2]);
        // Rejected only after the count, so it is the next try that finds the rejected request and
        // has to clear its key away.
        if (manualApproval) await decide(world, enrollmentId, 'REJECTED');
      }
    });
  });

  it.each<{ name: string; refuse: (id: string) => unknown }>([
    { name: 'somebody has rejected', refuse: (id) => decide(world, id, 'REJECTED') },
    {
      name: 'somebody has approved and the web service refuses',
      // Sets the status directly, which leaves the request approved but without a certificate. The
      // next check then asks for it and gets a 403.
      refuse(id) {
        world.state.enrollments.find((each) => each.id === id)!.status = EnrollStatus.READY;
        world.overrides = [{ path: '/api/v1/cert/issuance', status: 403 }];
      },
    },
  ])('that $name is followed by one other', async ({ refuse }) => {
    await logIn();
    await withPolicy('Elliptic curve', { manualApproval: true, autoEnroll: true }, async () => {
      const { id } = profileNamed('Elliptic curve');
      // Limited to this profile, as a check may send requests for others as well.
      const requests = () => world.state.enrollments.filter(({ certProfileId }) => certProfileId === id);
      await registry.enrollCheck();
      await refuse(requests()[0]!.id);
      // The first of these may send a new request. That one is pending, so the other two must not
      // add a third.
      for (let checks = 0; checks < 3; checks++) await registry.enrollCheck();
      // The status of the first request depends on the case, so any will do. What matters is that
      // there are exactly two, and that the second waits.
      expect(requests().map(({ status }) => status)).toEqual([expect.any(String), 'PENDING']);
    });
  });

  it.each(['Elliptic curve', KEPT_BY_SERVICE])('of "%s" is another one after a refusal', async (name) => {
    await logIn();
    world.overrides = [{ path: '/api/v1/cert/issuance', status: 403 }];
    const { enrollmentId } = await enroll(name);
    world.overrides = [];
    const next = await enroll(name);
    // A different id shows that the refused request wasn't taken up again, which would only be
    // refused once more.
    expect([next.success, next.enrollmentId === enrollmentId]).toEqual([true, false]);
  });

  it('that got no certificate serves the next try of a renewal', async () => {
    await logIn();
    await enroll('Elliptic curve');
    // Counted after the enrollment, so the keys of the old certificate are included and only those
    // of the renewal add to it.
    const before = await keys();
    const { id: hksCertId, certProfileId: profileId } = world.state.certificates[0]!.record;
    const request = { path: '/api/v1/cert/renewal-enrollment' };
    for (let tries = 0; tries < 3; tries++) {
      world.overrides = [request, { path: '/api/v1/cert/renewal', status: 503 }];
      const { success } = await registry.renew({ tokenId: token.id, profileId, hksCertId });
      // Still one new pair after three failed tries, so no try leaves a further one behind.
      expect([success, (await keys()) - before]).toEqual([false, 2]);
    }
    world.overrides = [];
    const renewed = await registry.renew({ tokenId: token.id, profileId, hksCertId });
    expect(renewed).toMatchObject({ success: true, error: '' });
    // The count is the same after the success: the old pair is still there, and the renewal has
    // added just one.
    expect((await keys()) - before).toBe(2);
  });
});
