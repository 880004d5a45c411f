/*
 * Checks that a certificate still reaches its key when its enrollment, renewal or recovery was
 * interrupted. Most tests follow one path: they set faults in `world.overrides`, the simulated web
 * service, start an operation, clear the faults and run `check`. `arrivals` then compares what the
 * service has issued with what the token holds, and `posted` shows what the user was told. The
 * token, the registry and the world are shared by the tests, so mocks and extra tokens have to be
 * taken away again.
 */
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { EnrollStatus, KeyStoreIds, PolicyKSType } from '../../../common/enums';
import { Notice } from '../../../common/notice';
import { CKR } from '../../../platform/cryptoki/constants';
import { Pkcs11Error } from '../../../platform/cryptoki/error';
import { makeToken, PIN, SO_PIN, typePins } from '../../../testbed/harness/tokens';
import { decide, setCertificateStatus } from '../../../testbed/world/control';
import { issueFor } from '../../../testbed/world/service/issuing';
import { Certificate } from '../../pki/certificate';
import { tokenHooks } from '../../token/token-hooks';
import { TokenManager } from '../../token/token-manager';
import { TokenMgmtService } from '../../token/token-mgmt-service';
import { CertMgmtService } from '../cert-mgmt-service';
import { certOpsHooks } from '../certops-hooks';
import { offerLost } from '../service/lost-certs';
import {
  enroll,
  holdings,
  LOST_ANSWER,
  logIn,
  noticesAbout,
  plugIn,
  posted,
  profileNamed,
  registry,
  reloadToken,
  signInOnce,
  token,
  withPolicy,
  world,
} from './computer.fixture';

signInOnce('tomas');

const BY_HAND = 'Elliptic curve';
const service = CertMgmtService.getInstance();
/**
 * The same automatic pass that the program runs. Several tests call it twice to show that the
 * second run neither requests nor announces anything again.
 */
const check = () => service.enrollCheck();
const noticesOf = (name: string) => noticesAbout(name).map(({ messageId }) => messageId);
const ARRIVED = 'notice.msg.auto-enroll-success';
const DELAYED = 'action.msg.issued-not-arrived';

const ofProfile = <T extends { certProfileId: string }>(records: T[]) =>
  records.filter(({ certProfileId }) => certProfileId === profileNamed(BY_HAND).id);
/**
 * A function, because the list grows during a test. The order is that of issuance, which `[0]` and
 * `at(-1)` rely on further down.
 */
const issued = () => ofProfile(world.state.certificates.map(({ record }) => record));
/** Of each certificate that the web service has issued, whether it is on the token with its key. */
const arrivals = () => issued().map(({ thumbprintSha256 }) => holdings().get(thumbprintSha256) ?? false);

beforeEach(logIn);
// One test makes the shared token removable, and many put spies on shared objects; both would
// otherwise leak into the next test.
afterEach(() => {
  token.removable = false;
  vi.restoreAllMocks();
});

/** The connection breaks once the web service has issued the certificate. */
async function loseAnswer(): Promise<void> {
  world.overrides = LOST_ANSWER;
  expect(await enroll(BY_HAND)).toMatchObject({ success: false });
  world.overrides = [];
  // Makes sure of the starting point: `[false]` means one certificate issued and not on the token.
  // An empty list would mean that the service had issued nothing.
  expect(arrivals()).toEqual([false]);
}

/**
 * Despite its name this asks nothing: it makes the token fail as if its memory were used up. It
 * returns the spy, so that a test can make room again with `mockRestore`.
 */
const isFull = () =>
  vi.spyOn(token.crypto!.session, 'create').mockImplementation(() => {
    throw new Pkcs11Error(CKR.DEVICE_MEMORY, 'C_CreateObject');
  });

const POST = 'POST';
/**
 * In the order that `resetPIN` takes them. `as const` keeps the tuple type, without which the
 * spread into the call wouldn't type-check.
 */
const resetArguments = () => [token.id, SO_PIN, PIN, token.label] as const;

// The rows follow the course of an enrollment, each breaking it one stage later than the row
// before. Whatever the stage, the outcome must be the same.
it.each<{ step: string; cut: () => unknown }>([
  {
    step: 'after its key is made',
    cut: () => (world.overrides = [{ path: '/api/v1/cert/enrollment', method: POST, isDown: true }]),
  },
  {
    step: 'after the request is sent',
    cut: () => (world.overrides = [{ path: '/api/v1/cert/enrollment', method: POST, isCut: true }]),
  },
  {
    step: 'after the certificate is issued',
    cut: () => (world.overrides = LOST_ANSWER),
  },
  { step: 'during the import', cut: isFull },
])('an enrollment that ends $step brings one certificate with the next check', async ({ cut }) => {
  const name = 'Sign-in';
  cut();
  expect(await enroll(name)).toMatchObject({ success: false });
  // Ends the effect of `isFull` in the last row; `afterEach` would come too late for the checks
  // below.
  vi.restoreAllMocks();
  world.overrides = [];
  await reloadToken();
  await check();
  await check();
  const records = world.state.certificates.map(({ record }) => record);
  // Proves two things at once: there is one certificate in the whole world, not a second from a
  // repeated request, and the token holds it with its key.
  expect(records.map(({ thumbprintSha256 }) => holdings().get(thumbprintSha256))).toEqual([true]);
  expect(noticesOf(name)).toEqual([ARRIVED]);
  // A certificate that came late must be as good as any other, so it has to be renewable as well.
  const choice = { tokenId: token.id, profileId: profileNamed(name).id, hksCertId: records[0]!.id };
  expect(await registry.renew(choice)).toMatchObject({ success: true, error: '' });
});

describe('A certificate whose issuance has lost its answer', () => {
  it.each(['Elliptic curve', 'Email encryption'])(
    'comes all the same from "%s", also when renewed',
    async (name) => {
      // The entry without a fault has to stand before that for `/renewal`: the path of the request
      // begins in the same way and would otherwise be cut too.
      world.overrides = [
        { path: '/api/v1/cert/issuance', isCut: true },
        { path: '/api/v1/cert/renewal-enrollment' },
        { path: '/api/v1/cert/renewal', isCut: true },
      ];
      // No `check` runs in this test: the operation itself has to get hold of the certificate
      // although the answer was cut.
      expect(await enroll(name)).toMatchObject({ success: true, error: '' });
      const { id: hksCertId, certProfileId: profileId } = world.state.certificates[0]!.record;
      const renewed = await registry.renew({ tokenId: token.id, profileId, hksCertId });
      expect(renewed).toMatchObject({ success: true, error: '' });
      const thumbprints = world.state.certificates.map(({ record }) => record.thumbprintSha256);
      expect(thumbprints.map((each) => holdings().get(each))).toEqual([true, true]);
    },
  );

  it('is the one that comes when the user tries again', async () => {
    await loseAnswer();
    expect(await enroll(BY_HAND)).toMatchObject({ success: true, error: '' });
    // Still one entry: the second attempt fetched the waiting certificate and had no other one
    // issued.
    expect(arrivals()).toEqual([true]);
    // Who wants another one after that gets it.
    expect(await enroll(BY_HAND)).toMatchObject({ success: true, error: '' });
    expect(arrivals()).toEqual([true, true]);
  });

  it('comes also when the web service is still at work on it while the user asks for another one', async () => {
    // The answer is an error, and no certificate exists yet, which sets this apart from a lost
    // answer.
    world.overrides = [{ path: '/api/v1/cert/issuance', status: 504 }];
    expect(await enroll(BY_HAND)).toMatchObject({ success: false });
    world.overrides = [];
    const choice = {
      tokenId: token.id,
      profileId: profileNamed(BY_HAND).id,
      nvp: new Map([['note', 'new']]),
    };
    expect(await registry.enroll(choice)).toMatchObject({ success: true, error: '' });
    // Issues for the first request only now, when the second one has already been served. The
    // check must still match this late certificate to its own key.
    await issueFor(world, world.state.enrollments[0]!);
    await check();
    expect(arrivals()).toEqual([true, true]);
  });

  it('is not waited for when the web service says nothing more', async () => {
    world.overrides = [
      { path: '/api/v1/cert/issuance', isCut: true },
      { path: '/api/v1/cert', method: 'GET', delayMs: 600_000 },
    ];
    // Each timeout signal has already fired, so the test needn't sit through the delay of 600,000
    // ms, which is ten minutes.
    vi.spyOn(AbortSignal, 'timeout').mockReturnValue(AbortSignal.abort());
    const before = world.calls.length;
    expect(await enroll(BY_HAND)).toMatchObject({ success: false });
    // Only calls made since `before` count. The issuance is the last one on record, so the program
    // didn't go on asking.
    expect(world.calls.slice(before).at(-1)?.path).toBe('/api/v1/cert/issuance');
  });
});

describe('A certificate that was issued comes with the next check', () => {
  it('when the token is no longer full', async () => {
    const full = isFull();
    expect(await enroll(BY_HAND)).toMatchObject({ success: false });
    await check();
    // While the token is full the user is told of a delay, not of a failure, and gets that notice
    // once.
    expect([arrivals(), noticesOf(BY_HAND)]).toEqual([[false], [DELAYED]]);
    full.mockRestore();
    await check();
    expect(arrivals()).toEqual([true]);
  });

  it('when its key store is switched on again', async () => {
    await loseAnswer();
    // Takes the key store away without touching what is on it, so the key is there again after
    // `plugIn`.
    TokenManager.getInstance().tokens.delete(token.id);
    await check();
    expect(noticesOf(BY_HAND)).not.toContain(ARRIVED);
    await plugIn(token);
    await check();
    expect(arrivals()).toEqual([true]);
  });

  it('when the user no longer refuses the PIN', async () => {
    await loseAnswer();
    await token.logout();
    // Without an argument no PIN is typed, which stands for a user who refuses. The logout before
    // it is needed, or nobody would be asked.
    typePins();
    await check();
    expect([arrivals(), noticesOf(BY_HAND)]).toEqual([[false], [DELAYED]]);
    typePins(PIN);
    await check();
    expect(arrivals()).toEqual([true]);
  });

  it('when somebody has approved it, and nobody is told of a failure until then', async () => {
    await withPolicy(BY_HAND, { manualApproval: true, autoEnroll: true }, async () => {
      await check();
      await check();
      // Two checks, one notice: the second must see that a request is already waiting. The empty
      // `others` below shows the same for the requests.
      expect(noticesOf(BY_HAND)).toEqual(['notice.msg.auto-enroll-waits-for-approval']);
      const [enrollment, ...others] = ofProfile(world.state.enrollments);
      expect(others).toEqual([]);
      await decide(world, enrollment!.id, 'ISSUED');
      await check();
    });
    expect([arrivals(), issued()[0]!.needResume]).toEqual([[true], false]);
  });

  it.each([
    { name: 'fails at first', status: 500 },
    { name: 'lies behind a gateway that limits calls', status: 429 },
  ])('when somebody has approved it, and the web service, which $name, has yet to issue it', async (row) => {
    await withPolicy(BY_HAND, { manualApproval: true }, async () => {
      await enroll(BY_HAND);
      // Set by hand and not through `decide`, because the request has to be approved while no
      // certificate exists for it yet.
      ofProfile(world.state.enrollments)[0]!.status = EnrollStatus.READY;
      world.overrides = [{ path: '/api/v1/cert/issuance', status: row.status }];
      await check();
      world.overrides = [];
      // Empties the shared array in place, so that only notices from the two checks after the
      // fault are compared.
      posted.length = 0;
      await check();
      await check();
    });
    // The count of 1 is the point: the approved request has to be used, not replaced by a new one.
    expect([arrivals(), ofProfile(world.state.enrollments).length]).toEqual([[true], 1]);
    expect(noticesOf(BY_HAND)).toEqual([ARRIVED]);
  });

  it('when somebody has approved it, and the user asked again while the requests could not be listed', async () => {
    await withPolicy(BY_HAND, { manualApproval: true }, async () => {
      await enroll(BY_HAND);
      ofProfile(world.state.enrollments)[0]!.status = EnrollStatus.READY;
      // With the list out of reach the program can't tell that an approved request exists.
      // Enrolling has to fail with a message here, since sending another request would leave two.
      world.overrides = [{ path: '/api/v1/cert/enrollment', method: 'GET', isDown: true }];
      expect(await enroll(BY_HAND)).toMatchObject({ success: false, error: expect.stringMatching(/./) });
      world.overrides = [];
      await check();
    });
    expect([arrivals(), ofProfile(world.state.enrollments).length]).toEqual([[true], 1]);
  });

  it('when somebody has approved it, although the answer to its request got lost', async () => {
    await withPolicy(BY_HAND, { manualApproval: true }, async () => {
      world.overrides = [{ path: '/api/v1/cert/enrollment', method: 'POST', isCut: true }];
      // The service has kept the request, as the approval below shows, but its id never reached
      // the program. The check has to find it without that id.
      expect(await enroll(BY_HAND)).toMatchObject({ success: false, enrollmentId: '' });
      world.overrides = [];
      await decide(world, ofProfile(world.state.enrollments)[0]!.id, 'ISSUED');
      await check();
    });
    expect(arrivals()).toEqual([true]);
  });

  it('when it is a renewal, and can be renewed itself', async () => {
    await enroll(BY_HAND);
    const renew = async () => {
      // Takes the newest certificate each time. The first call therefore renews the original, and
      // the second one renews the renewal.
      const hksCertId = issued().at(-1)!.id;
      return registry.renew({ tokenId: token.id, profileId: profileNamed(BY_HAND).id, hksCertId });
    };
    world.overrides = [{ path: '/api/v1/cert/renewal', method: 'POST', isCut: true }, ...LOST_ANSWER];
    // The request for it is a call of its own, whose path begins in the same way.
    world.overrides.unshift({ path: '/api/v1/cert/renewal-enrollment', delayMs: 1 });
    expect(await renew()).toMatchObject({ success: false });
    world.overrides = [];
    expect(arrivals()).toEqual([true, false]);
    await check();
    expect(arrivals()).toEqual([true, true]);
    expect(await renew()).toMatchObject({ success: true, error: '' });
  });
});

describe('A certificate whose key the web service keeps comes with the next check', () => {
  const MAIL = 'Email encryption';
  // Hides the outer function of the same name, which looks at another profile; `arrivals` below
  // does likewise.
  const issued = () => {
    const records = world.state.certificates.map(({ record }) => record);
    return records.filter(({ certProfileId }) => certProfileId === profileNamed(MAIL).id);
  };
  const arrivals = () => issued().map(({ thumbprintSha256 }) => holdings().get(thumbprintSha256) ?? false);

  it('when the answers with it got lost, also that of its renewal', async () => {
    world.overrides = LOST_ANSWER;
    expect(await enroll(MAIL)).toMatchObject({ success: false });
    world.overrides = [];
    await check();
    expect(arrivals()).toEqual([true]);

    const { id: hksCertId, certProfileId: profileId } = issued()[0]!;
    // The renewal's answer and the ways of fetching it afterwards both fail, so that the
    // certificate is left for the next check.
    world.overrides = [
      { path: '/api/v1/cert/renewal-enrollment' },
      { path: '/api/v1/cert/renewal', isCut: true },
      ...LOST_ANSWER,
    ];
    expect(await registry.renew({ tokenId: token.id, profileId, hksCertId })).toMatchObject({
      success: false,
    });
    world.overrides = [];
    expect(arrivals()).toEqual([true, false]);
    await check();
    expect(arrivals()).toEqual([true, true]);
  });

  it('when somebody has approved it, however late', async () => {
    await withPolicy(MAIL, { manualApproval: true }, async () => {
      const { enrollmentId } = await enroll(MAIL);
      await check();
      // Moves the date 300 days ahead (300 × 86,400,000 ms). Only `Date` is faked: with faked
      // timers as well, waits in the code under test would hang.
      vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 300 * 86_400_000 });
      // `restoreAllMocks` doesn't bring the real clock back, so this test has to do it.
      onTestFinished(() => void vi.useRealTimers());
      await decide(world, enrollmentId, 'ISSUED');
      expect(arrivals()).toEqual([false]);
      await check();
    });
    expect(arrivals()).toEqual([true]);
  });

  // In the second row a key that is handed out and then not stored is gone for good, so the order
  // of login and issuance matters most there.
  it.each([
    { name: 'gives it back to who has lost it', changes: {} },
    { name: 'never gives it a second time', changes: { hkwRecover: undefined } },
  ])(
    'when somebody has approved it, and the web service leaves the issuance to the program and $name',
    async ({ changes }) => {
      await withPolicy(MAIL, { manualApproval: true, ...changes }, async () => {
        const { enrollmentId } = await enroll(MAIL);
        world.state.enrollments.find(({ id }) => id === enrollmentId)!.status = EnrollStatus.READY;
        await token.logout();
        typePins();
        await check();
        // As long as the token can't be opened, the program must not trigger the issuance: nothing
        // may be issued before the key has a place to go.
        expect(issued()).toEqual([]);
        typePins(PIN);
        await check();
        await check();
      });
      expect(arrivals()).toEqual([true]);
    },
  );

  it('and is not asked after any more once its request was rejected', async () => {
    await withPolicy(MAIL, { manualApproval: true }, async () => {
      const { enrollmentId } = await enroll(MAIL);
      await decide(world, enrollmentId, 'REJECTED');
      await check();
      token.removable = true;
      // Remembers how many calls there were, so that only those of `autoRenewPending` are
      // compared. A rejected request must cause none.
      const { length } = world.calls;
      await service.autoRenewPending();
      expect(world.calls.slice(length)).toEqual([]);
    });
  });

  it('and keeps no other from who asks once the profile leaves the key to the computer', async () => {
    await withPolicy(MAIL, { manualApproval: true }, async () => {
      const { enrollmentId } = await enroll(MAIL);
      await decide(world, enrollmentId, 'ISSUED');
    });
    await withPolicy(MAIL, { keyEscrowed: false, hkwRecover: undefined }, async () => {
      expect(await enroll(MAIL)).toMatchObject({ success: true, error: '' });
    });
    // The first certificate, whose key the service kept, stays away. It must not stop the second
    // one, whose key is made on the computer.
    expect(arrivals()).toEqual([false, true]);
  });

  it('only where the profile allows it: no notice promises it elsewhere', async () => {
    const policy = { manualApproval: true, autoEnroll: true, hkwRecover: undefined };
    await withPolicy(MAIL, policy, async () => {
      await check();
      const { id: profileId } = profileNamed(MAIL);
      const sent = world.state.enrollments.find(({ certProfileId }) => certProfileId === profileId)!;
      await decide(world, sent.id, 'ISSUED');
      // Its key is lost. Who asks for a certificate gets another one.
      expect(await enroll(MAIL)).toMatchObject({ error: '', status: 'PENDING' });
    });
    // This text differs from 'auto-enroll-waits-for-approval', which the test with a key on the
    // computer expects: here the certificate won't come by itself after the approval.
    expect(noticesOf(MAIL)).toEqual(['notice.msg.auto-enroll-needs-approval']);
  });
});

it('shows a certificate that has come, also when the web service can no longer be told', async () => {
  await loseAnswer();
  const { id: hksCertId, certProfileId: profileId } = issued()[0]!;
  // Only the report to the service fails. The import comes before it, so the operation counts as
  // failed although the certificate is on the token.
  world.overrides = [{ path: `/api/v1/cert/${hksCertId}/resumed`, isDown: true }];
  const choice = { tokenId: token.id, profileId, hksCertId };
  expect(await registry.resume(choice)).toMatchObject({ success: false });
  expect(arrivals()).toEqual([true]);
});

it('does not bring back what the user has deleted, although its key is left', async () => {
  const { certId } = await enroll(BY_HAND);
  // With the key left behind, the certificate would look like one that never arrived. The record
  // of the deletion is what keeps the check from fetching it again.
  vi.spyOn(token.crypto!.keyStorage, 'removeItem').mockRejectedValue(new Error('The key stays'));
  expect(await service.delete(certId)).toMatchObject({ success: true });
  await check();
  expect(arrivals()).toEqual([false]);
});

it('forgets a renewal that waits for its token once the certificate is revoked', async () => {
  await enroll(BY_HAND);
  const { id } = issued()[0]!;
  certOpsHooks.pendingRenewals.add(id);
  setCertificateStatus(world, id, 'REVOKED');
  await service.autoRenewPending();
  // The revoked certificate's id is dropped from the waiting renewals, and the user hears nothing
  // about it.
  expect([await certOpsHooks.pendingRenewals.getIds(), posted]).toEqual([[], []]);
});

it.each([
  { name: '"Reset PIN"', replaceKeys: () => TokenMgmtService.getInstance().resetPIN(...resetArguments()) },
  {
    name: 'the restore of an older backup',
    replaceKeys: () => {
      const manager = TokenManager.getInstance();
      // Resetting the token has the effect that matters here: the keys are gone, as after
      // restoring a backup made before they existed.
      vi.spyOn(manager, 'restoreToken').mockImplementation(() => manager.resetPIN(...resetArguments()));
      return TokenMgmtService.getInstance().restoreToken(token.id, {
        base64: '',
        sopin: SO_PIN,
        pin: PIN,
        pswd: 'password',
        archive: false,
      });
    },
  },
])('offers at once what $name has destroyed, and gives it to who asks', async ({ replaceKeys }) => {
  // The order decides which record is which below: this check brings the sign-in certificate, so
  // that is `certificates[0]`, and the mail certificate comes next.
  await check();
  await enroll('Email encryption');
  await withPolicy(BY_HAND, { manualApproval: true }, async () => {
    expect(await enroll(BY_HAND)).toMatchObject({ status: 'PENDING' });
  });
  posted.length = 0;
  // An older offer to renew a certificate that is about to be lost. It has to disappear, as the
  // three expected ids don't include it.
  posted.push(Notice.create({ uniqueId: `RenewCertAction-${world.state.certificates[0]!.record.id}` }));
  // As the store of Windows lists it.
  const copy = Object.assign(Certificate.parsePEM(world.state.certificates[0]!.record.cert), {
    keyStoreType: 'Platform',
  });
  const manager = TokenManager.getInstance();
  manager.keystores.set(token.keyStoreId, token.module!.keyStore);
  vi.spyOn(manager, 'load').mockImplementation(async () => {
    await reloadToken();
    await registry.load();
    // Added after the registry has loaded. The copy has no key behind it and must not make the
    // lost certificate seem present.
    registry.certificates.set('copy', copy);
  });
  tokenHooks.offerLost = async (...lost) => void (await offerLost(registry, ...lost));
  expect((await replaceKeys()).error).toBe('');
  // The offers may still be under way when the replacement of the keys returns, hence the wait.
  await vi.waitFor(() => expect(posted).toHaveLength(3), { timeout: 30_000 });
  const [signIn, mail] = world.state.certificates.map(({ record }) => record);
  // What can be done differs: the request awaiting approval and the sign-in certificate need a new
  // enrollment, while the mail key is kept by the service and can be recovered.
  expect(posted.map(({ uniqueId }) => uniqueId)).toEqual([
    `EnrollCertAction-${profileNamed(BY_HAND).id}`,
    `EnrollCertAction-${signIn!.certProfileId}`,
    `RecoverKeyAction-${mail!.id}`,
  ]);
  const due = { renewalWindowDays: 400, allowedKeyStores: [KeyStoreIds.HVSWKS, PolicyKSType.ANY_HARDWARE] };
  await withPolicy('Sign-in', due, async () => void (await service.renewCheck()));
  // Still three: even with a wide renewal window, the check must not offer to renew the lost
  // certificate on the strength of its copy.
  expect(posted).toHaveLength(3);
  expect(await enroll('Sign-in')).toMatchObject({ success: true, error: '' });
});

it('brings a certificate whose key a restored backup holds, and offers no other one', async () => {
  const { certId, cert } = await enroll(BY_HAND);
  const system = await plugIn(await makeToken(undefined, { id: KeyStoreIds.MACOS, type: 'Platform' }));
  const manager = TokenManager.getInstance();
  onTestFinished(() => void manager.tokens.delete(system.id));
  // Puts the certificate without its key into the system's store. The check must not take this
  // copy for the arrival on the token.
  await system.importCert({ format: 'X509', datab64: cert!.pem });
  // Made while the request waited for approval: the key is there, and the certificate isn't.
  vi.spyOn(manager, 'restoreToken').mockImplementation(async () => {
    // Lets `deleteCert` remove the certificate while the key stays; the spy is restored right
    // after, so that later removals work.
    const removal = vi.spyOn(token.crypto!.keyStorage, 'removeItem').mockResolvedValue();
    await token.deleteCert(certId);
    removal.mockRestore();
    await reloadToken();
    await registry.load();
    return { success: true, error: '', tokenId: token.id };
  });
  const offer = vi.fn(async (...lost: Parameters<typeof tokenHooks.offerLost>) => {
    // Runs a check only if `offerLost` reports that there is something to fetch. Here the key is
    // present, so that is the way the certificate returns.
    if (await offerLost(registry, ...lost)) await check();
  });
  tokenHooks.offerLost = offer;
  posted.length = 0;
  await TokenMgmtService.getInstance().restoreToken(token.id, {
    base64: '',
    sopin: SO_PIN,
    pin: PIN,
    pswd: 'password',
    archive: false,
  });
  // The hook's promise is taken from the mock, because the restore needn't have waited for it.
  await offer.mock.results[0]!.value;
  const back = registry.getCertByThumbPrintSha256(cert!.thumbprintSha256, token.hash);
  // Searching with the token's hash rules out the system's copy. The single notice shows that no
  // replacement was offered.
  expect([back?.tokenId, noticesOf(BY_HAND)]).toEqual([token.id, [ARRIVED]]);
});

it('leaves a certificate deleted whose key has stayed when a reset fails', async () => {
  const { certId } = await enroll(BY_HAND);
  vi.spyOn(token.crypto!.keyStorage, 'removeItem').mockRejectedValue(new Error('The key stays'));
  expect(await service.delete(certId)).toMatchObject({ success: true });
  const manager = TokenManager.getInstance();
  // The reset reports a failure and changes nothing, so key and deletion record both survive it.
  vi.spyOn(manager, 'resetPIN').mockResolvedValue({ success: false, error: 'Wrong PIN', tokenId: token.id });
  const offer = vi.fn((...lost: Parameters<typeof tokenHooks.offerLost>) => offerLost(registry, ...lost));
  // The hook returns nothing, while the inner spy keeps the promise of `offerLost`, which the test
  // awaits below.
  tokenHooks.offerLost = async (...lost) => void (await offer(...lost));
  await TokenMgmtService.getInstance().resetPIN(...resetArguments());
  await offer.mock.results[0]!.value;
  await check();
  expect(arrivals()).toEqual([false]);
});

it('offers a lost certificate as long as no other one of the profile is on the token, but on a card', async () => {
  const card = await plugIn(await makeToken());
  onTestFinished(() => void TokenManager.getInstance().tokens.delete(card.id));
  // Enrolled first, so that `issued()[0]` at the end is the certificate on the card.
  await enroll(BY_HAND, card.id);
  await enroll(BY_HAND);
  // A backup may bring it back.
  await service.delete((await enroll(BY_HAND)).certId);
  const { certId, cert } = await enroll(BY_HAND);
  await token.deleteCert(certId);
  await registry.load();
  await offerLost(registry, [cert as Certificate], token.hash, token);
  // An array has to match in length too, so this also proves that there is one notice and that it
  // names one other certificate.
  expect(posted).toMatchObject([{ actionParm: { otherCertIds: [issued()[0]!.id] } }]);
});

it("lets the user's own request go before those that a check has yet to send", async () => {
  const own = profileNamed(BY_HAND).id;
  // Slows each issuance down, so that the check is still busy with its first profile when the
  // user's request comes in.
  world.overrides = [{ path: '/api/v1/cert/issuance', delayMs: 200 }];
  await withPolicy('Short life', { autoEnroll: true }, () =>
    withPolicy('ML-DSA', { autoEnroll: true }, async () => {
      const checking = check();
      await vi.waitFor(() => expect(world.state.enrollments).toHaveLength(1), { timeout: 30_000 });
      const parameter = { operation: 'enroll', profileId: own, tokenId: token.id, nvp: new Map() };
      expect(await service.enroll(parameter)).toMatchObject({ success: true });
      await checking;
    }),
  );
  // Position 0 belongs to the request that the check had already sent. Position 1 means that the
  // user's own went ahead of the rest.
  expect(world.state.enrollments.map(({ certProfileId }) => certProfileId).indexOf(own)).toBe(1);
});

it('gets one certificate for who enrolls by hand while a check has yet to come to the same profile', async () => {
  world.overrides = [{ path: '/api/v1/cert/issuance', delayMs: 200 }];
  await withPolicy(BY_HAND, { autoEnroll: true }, async () => {
    const checking = check();
    await vi.waitFor(() => expect(world.state.enrollments).toHaveLength(1), { timeout: 30_000 });
    // The check is busy with another profile at this moment; otherwise the test wouldn't cover the
    // case it is about.
    expect(issued()).toEqual([]);
    const { id: profileId } = profileNamed(BY_HAND);
    const parameter = { operation: 'enroll', profileId, tokenId: token.id, nvp: new Map() };
    expect(await service.enroll(parameter)).toMatchObject({ success: true });
    await checking;
  });
  // One entry: when the check reaches this profile, it must see the certificate that the user has
  // just got, and not request another.
  expect(arrivals()).toEqual([true]);
});
