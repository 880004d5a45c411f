/*
 * Renews certificates against a simulated web service and simulated key stores, then looks at what
 * is left: the records in `world`, the certificates held here, the notices in `posted` and the
 * requests sent. Most cases enroll a certificate, move the clock with `enterWindow` and run the
 * renewal check; others call `registry.renew` themselves to see its result. `world`, `registry`,
 * `posted` and the usual `token` come from the fixture and are shared. So a case that plugs in a
 * further token takes it out again, and a changed profile is put back. Failures are brought about
 * through `world.overrides`, which are matched by the beginning of the path.
 */
import { afterEach, describe, expect, it, vi } from 'vitest';
import { KeyStoreIds, UserType } from '../../../common/enums';
import { getSignFormatFromKeyType } from '../../../common/key-family';
import type { PostActionOutcome } from '../../../common/post-action';
import { createCryptoki } from '../../../companions/hvswkeystore';
import { makeDevice } from '../../../testbed/harness/key-stores';
import { loadToken, makeToken, openModule, PIN, typePins } from '../../../testbed/harness/tokens';
import { decide, setCertificateStatus } from '../../../testbed/world/control';
import type { Override } from '../../../testbed/world/world';
import { plugInYubiKey } from '../../../testbed/yubikey/plug-in';
import { DEFAULT_PIN } from '../../../testbed/yubikey/ykman';
import type { Certificate } from '../../pki/certificate';
import type { BaseToken } from '../../token/base-token';
import { store } from '../../token/ops/certificates.fixture';
import { TokenManager } from '../../token/token-manager';
import { CertMgmtService } from '../cert-mgmt-service';
import { certOpsHooks } from '../certops-hooks';
import {
  enroll,
  foreignCertificate,
  holdings,
  logIn,
  plugIn,
  posted,
  profileNamed,
  registry,
  signInOnce,
  token,
  withPolicy,
  world,
} from './computer.fixture';

signInOnce('tomas');
afterEach(() => {
  // `enterWindow` adds 340 days to the current time. With a clock left fake, the next call would
  // land 680 days ahead, outside the window of a certificate enrolled today.
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/** Certificates of a year can be renewed in their last 30 days. */
const enterWindow = () => vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 340 * 86_400_000 });
const check = () => CertMgmtService.getInstance().renewCheck();

/**
 * The user's decision travels through `onClosed`. The returned true is the same for both answers,
 * so it says nothing about acceptance.
 */
function answerTerms(isAccepted: boolean): void {
  vi.spyOn(certOpsHooks.terms, 'openDialog').mockImplementation(async (_id, _type, onClosed) => {
    onClosed?.(isAccepted);
    return true;
  });
}

/** Signs with the certificate's key, and checks the signature by the certificate. */
async function sign(certId: string, holder = token): Promise<string> {
  const { keyType } = registry.get(certId, holder.id)!;
  // RSA and ECDSA keys need an algorithm name that includes the hash. A key type that is missing
  // here, such as ML-DSA, serves as its own algorithm name through the fallback below.
  const algorithms: Record<string, string> = { RSA: 'sha256WithRSAEncryption', ECDSA: 'ecdsaWithSha256' };
  const { error } = await holder.sign({
    certId,
    sigAlgo: algorithms[keyType] ?? keyType,
    format: getSignFormatFromKeyType(keyType),
    datab64: Buffer.from('Hello').toString('base64'),
  });
  // The empty string means that the key has signed; the cases compare with it instead of a success
  // flag.
  return error;
}

/**
 * Gives two times undefined when nothing was posted, so a comparison with `SUCCESS` also fails if
 * a check stays silent.
 */
const lastNotice = () => [posted.at(-1)?.titleId, posted.at(-1)?.messageParm?.error];
const SUCCESS = ['notice.title.auto-renew-success', undefined];

it.each(['Sign-in', 'Email encryption', 'Documents', 'Elliptic curve', 'ML-DSA', 'SLH-DSA'])(
  'renews a certificate of "%s" at the first check in its window, and leaves the old one its key',
  async (name) => {
    await logIn();
    answerTerms(true);
    await withPolicy(name, { autoEnroll: true }, async () => {
      const old = await enroll(name);
      expect(old.error).toBe('');
      // The certificate is new, so this check comes before its window and has to stay silent.
      // Without this step a renewal that ignores the window would pass.
      await check();
      expect(posted).toEqual([]);
      enterWindow();
      await check();
      expect(posted.map(({ titleId }) => titleId)).toEqual([SUCCESS[0]]);
      // Just two records may exist: the old one, now marked as renewed, and its successor. Any
      // further one lands in `others` and fails the case.
      const [before, after, ...others] = world.state.certificates.map(({ record }) => record);
      expect([before!.isRenewed, others]).toEqual([true, []]);
      expect(holdings().get(after!.thumbprintSha256)).toBe(true);
      // Both keys have to sign after the renewal: first the old one, which is still needed for
      // what was made with it, then the new one, found by the thumbprint in the web service's
      // record.
      expect(await sign(old.certId)).toBe('');
      expect(await sign(registry.getCertByThumbPrintSha256(after!.thumbprintSha256)!.id)).toBe('');
      // The clock still stands in the old certificate's window. Since that one has been renewed,
      // another check must not add a third certificate.
      await check();
      expect(world.state.certificates).toHaveLength(2);
    });
  },
);

describe('When', () => {
  /** Its path begins with that of the call for the certificate. */
  const requestPasses: Override = { path: '/api/v1/cert/renewal-enrollment' };

  // The answers are functions because one of them has to wait for a certificate to be made. They
  // are called inside the case, after the enrollment, so that they don't disturb it.
  it.each<{ name: string; error: string | RegExp; answers: () => Override[] | Promise<Override[]> }>([
    {
      name: 'the web service is down',
      error: /^Cannot connect to server http:..localhost/,
      answers: () => [{ path: '/api/v1/health', isDown: true }],
    },
    {
      name: 'it goes down before the request',
      error: /^Connection reset by server/,
      // By now the old key has signed its proof and the new key exists, but `enrollForRenewal`
      // gets no answer. So no enrollment id is kept, and the next try has no request to go on
      // with.
      answers: () => [{ ...requestPasses, isDown: true }],
    },
    {
      name: 'it goes down before the certificate',
      error: /^Connection reset by server/,
      // The order matters. '/api/v1/cert/renewal' is also the beginning of
      // '/api/v1/cert/renewal-enrollment', so `requestPasses` stands first to let the request
      // through while the call for the certificate fails.
      answers: () => [requestPasses, { path: '/api/v1/cert/renewal', isDown: true }],
    },
    {
      name: 'it sends one for another key',
      error: /^Certificate renewed but failed to import certificate because 'Failed to find private key.'/,
      answers: async () => [
        requestPasses,
        { path: '/api/v1/cert/renewal', body: await foreignCertificate() },
      ],
    },
  ])('$name, the old certificate stays in use and the next check renews it', async ({ error, answers }) => {
    await logIn();
    await withPolicy('Elliptic curve', { autoEnroll: true }, async () => {
      const { certId } = await enroll('Elliptic curve');
      const before = holdings();
      world.overrides = await answers();
      const { id: profileId } = profileNamed('Elliptic curve');
      const { id: hksCertId } = world.state.certificates[0]!.record;
      const result = await registry.renew({ tokenId: token.id, profileId, hksCertId });
      expect(result).toMatchObject({ success: false, error: expect.stringMatching(error) });
      // Loads the certificates again before the comparison, so that something the failed try left
      // on the token would show as well.
      await registry.load();
      expect(holdings()).toEqual(before);
      expect(await sign(certId)).toBe('');

      // The second try meets a web service that works. Where the first one got an answer to its
      // request, `keepProof` has stored the CSR, key and enrollment id, and `findApproved` can
      // take them up if the status is READY. Otherwise a new key is ordered.
      world.overrides = [];
      enterWindow();
      await check();
      expect(lastNotice()).toEqual(SUCCESS);
    });
  });

  it('the user declines the terms or gives up at the PIN window, the notice says so and no request goes out', async () => {
    await logIn();
    await withPolicy('Documents', { autoEnroll: true }, async () => {
      await enroll('Documents');
      // Taken after the enrollment, so that any request sent by one of the two failing checks
      // would make the list longer.
      const { length } = world.state.enrollments;
      enterWindow();
      answerTerms(false);
      await check();
      expect(lastNotice()).toEqual(['action.title.auto-renew-failure', 'Terms and conditions declined']);
      answerTerms(true);
      // Without the logout the token would still be open and no PIN window would come up.
      // `typePins` without a PIN then plays the user who cancels, as the expected error shows.
      await token.logout();
      typePins();
      await check();
      expect(lastNotice()).toEqual(['action.title.auto-renew-failure', 'User canceled the login operation.']);
      // Neither try gets as far as `enrollForRenewal`: `renew` throws on the declined terms before
      // it looks for the old certificate, and it needs the old key's proof before it orders a new
      // key.
      expect(world.state.enrollments).toHaveLength(length);
    });
  });

  it('the profile asks for another kind of key by now, the old key still proves itself', async () => {
    await logIn();
    await withPolicy('Elliptic curve', { autoEnroll: true }, async () => {
      await enroll('Elliptic curve');
      const profile = profileNamed('Elliptic curve');
      const { x509 } = profile;
      // The values of "Sign-in" make the profile ask for an RSA key, while the certificate in use
      // has an elliptic curve key. `prove` therefore has to choose its algorithm by the old
      // certificate's key type, not by the profile alone.
      const { signature, subjectPublicKeyInfo } = profileNamed('Sign-in').x509;
      // Assigns a new object instead of changing the old one, so that the saved `x509` can be put
      // back as it was.
      profile.x509 = { ...x509, signature, subjectPublicKeyInfo };
      enterWindow();
      await check();
      // Comes before the expectations: if one of them failed first, the later cases would find a
      // profile that asks for the wrong key.
      profile.x509 = x509;
      expect(lastNotice()).toEqual(SUCCESS);
      const { thumbprintSha256 } = world.state.certificates[1]!.record;
      expect(registry.getCertByThumbPrintSha256(thumbprintSha256)?.keyType).toBe('RSA');
    });
  });
});

describe('A request that somebody has to approve', () => {
  // Counts the token's stored keys, also those of a request that still waits for its certificate.
  // So a key left behind by a refused request shows as a difference.
  const keys = async () => (await token.crypto!.keyStorage.keys()).length;

  // `requests` includes the first enrollment. With approval there are 2: that one and the renewal.
  // After a refusal there are 3, since the next check sends another renewal.
  it.each([
    { name: 'brings the certificate to its key once he has', answer: 'ISSUED', end: SUCCESS[0], requests: 2 },
    {
      name: 'makes room for another one when he refuses',
      answer: 'REJECTED',
      end: 'action.title.renew-cert',
      requests: 3,
    },
  ])('is sent once, and $name', async ({ answer, end, requests }) => {
    await logIn();
    await enroll('Elliptic curve');
    const { id: profileId } = profileNamed('Elliptic curve');
    const sent = () => world.state.enrollments.filter(({ certProfileId }) => certProfileId === profileId);
    const checkEnrollments = () => CertMgmtService.getInstance().enrollCheck();
    await checkEnrollments();
    // Emptied in place, because an imported binding can't be assigned and the fixture goes on
    // adding to this same array.
    posted.length = 0;
    enterWindow();
    await withPolicy('Elliptic curve', { autoEnroll: true, manualApproval: true }, async () => {
      await check();
      const before = await keys();
      const waits = 'notice.msg.auto-enroll-waits-for-approval';
      expect(posted.map(({ messageId }) => messageId)).toContain(waits);
      // With the token logged out and a PIN at hand, a login would leave a trace in `userTypes`.
      // It has to stay empty: while the earlier request waits, `renew` returns its status before
      // it uses the old key.
      await token.logout();
      const { userTypes } = typePins(PIN);
      await check();
      const { id: hksCertId } = world.state.certificates[0]!.record;
      const byHand = await registry.renew({ tokenId: token.id, profileId, hksCertId });
      // Waiting is neither a success nor a fault: the error stays empty, and the status is that of
      // the request sent before.
      expect(byHand).toMatchObject({ success: false, error: '', status: 'PENDING' });
      // Two checks and one try by hand have led to a single renewal request; the other of the 2 is
      // the first enrollment.
      expect([sent().length, userTypes]).toEqual([2, []]);

      await decide(world, sent()[1]!.id, answer);
      await checkEnrollments();
      await check();
      expect(lastNotice()).toEqual([end, undefined]);
      // `before` already includes the key of the waiting request. On approval that key stays in
      // use. On refusal `findApproved` discards it and the new request brings another, so the
      // number is the same in both rows.
      expect([sent().length, await keys()]).toEqual([requests, before]);
      // The newest certificate of the profile is the new one after an approval. After a refusal it
      // is still the old one, whose key must work as before.
      const { record } = world.state.certificates.findLast(
        (each) => each.record.certProfileId === profileId,
      )!;
      expect(await sign(registry.getCertByThumbPrintSha256(record.thumbprintSha256)!.id)).toBe('');
    });
  });

  // `arrivals` has an entry for each certificate issued for the profile, the oldest first, and
  // true where it is held here. One entry means that the renewal brought none and the third
  // request still waits.
  it.each([
    { name: 'has ended brings the new one', refusal: [], requests: 2, arrivals: [true, true] },
    {
      name: 'has ended makes room for a new request once the web service refuses it',
      refusal: [{ path: '/api/v1/cert/renewal', status: 409 }],
      requests: 3,
      arrivals: [true],
    },
    {
      name: 'was revoked makes room for a new request',
      isRevoked: true,
      refusal: [],
      requests: 3,
      arrivals: [true],
    },
  ])(
    'and approves only after the old certificate $name',
    async ({ isRevoked, refusal, requests, arrivals }) => {
      await logIn();
      const { id: profileId } = profileNamed('Elliptic curve');
      const sent = () => world.state.enrollments.filter(({ certProfileId }) => certProfileId === profileId);
      // Runs the two checks in a fixed order, so that the renewal check comes after the enrollment
      // check has dealt with what was decided.
      const checkAll = async () => {
        await CertMgmtService.getInstance().enrollCheck();
        await check();
      };
      await withPolicy('Elliptic curve', { autoEnroll: true, manualApproval: true }, async () => {
        await enroll('Elliptic curve');
        // The policy asks for approval from the start, so the first certificate has to be approved
        // and fetched too before there is anything to renew.
        await decide(world, sent()[0]!.id, 'ISSUED');
        await checkAll();
        enterWindow();
        await checkAll();
        const issued = () =>
          world.state.certificates.filter(({ record }) => record.certProfileId === profileId);
        const { record: old } = issued()[0]!;
        // Either way the old certificate is out of use while its renewal still waits. The end is
        // set one millisecond before the moved clock's time, so it has passed already.
        if (isRevoked) setCertificateStatus(world, old.id, 'REVOKED');
        else old.notAfter = new Date(Date.now() - 1).toISOString();
        await checkAll();
        // The waiting request must outlive the old certificate: no second one is sent beside it.
        expect(sent().map(({ status }) => status)).toEqual(['ISSUED', 'PENDING']);

        await decide(world, sent()[1]!.id, 'ISSUED');
        // Set only now, so that the steps before it have met a web service that works.
        world.overrides = refusal;
        // Several rounds, because a refusal and the request that follows it need not fall into the
        // same one. The exact count below also shows that further rounds add no request.
        await checkAll();
        await checkAll();
        await checkAll();
        expect(sent()).toHaveLength(requests);
        expect(issued().map(({ record }) => holdings().get(record.thumbprintSha256))).toEqual(arrivals);
      });
    },
  );
});

describe('A certificate on a token that can be pulled out', () => {
  const waiting = () => certOpsHooks.pendingRenewals.getIds();
  const HARDWARE = 'Hardware token';
  const device = makeDevice('card', ['Card']);
  // Device and module are made once for this block. The cases that use the card therefore have to
  // leave it pulled out.
  device.plug('Card');
  const module = openModule(createCryptoki(device.library), { id: KeyStoreIds.ETOKEN, removable: true });

  // Returns the token as loaded by this plugging, so a case that has pulled the card has to go on
  // with the new return value. The certificates are loaded by the token's hash, which stays the
  // same when the card comes back.
  async function plugCard(): Promise<BaseToken> {
    device.plug('Card');
    const card = await plugIn(await loadToken(module, 0));
    await registry.loadByTokenHash(card.hash);
    return card;
  }

  function pullCard(card: BaseToken): void {
    // Without a name nothing is in the reader any more.
    device.plug();
    // Asking for the slots that hold a token lets the module notice that the card has gone. The
    // token manager and the registry keep entries of their own, which are removed after it.
    module.lib.C_GetSlotList(true);
    TokenManager.getInstance().tokens.delete(card.id);
    registry.deleteByTokenHash(card.hash);
  }

  /** Which keeps it while the card is elsewhere. */
  async function copyToSystemStore({ pem }: Certificate, showsKey: boolean): Promise<BaseToken> {
    const system = await plugIn(await makeToken(undefined, { id: KeyStoreIds.MACOS, type: 'Platform' }));
    await system.login(UserType.USER, PIN);
    // Stores the certificate alone. Its key stays on the card, so this copy can't prove anything
    // to the web service.
    store(system, Buffer.from(pem, 'base64'));
    if (showsKey) {
      // Marks the copy as one with a private key although the store has none, as a system does
      // that remembers the key of an absent card.
      vi.spyOn(system, 'loadKey').mockImplementation(async (copy) => {
        copy.privateKey = true;
      });
    }
    return system;
  }

  it.each([
    { copy: 'alone', showsKey: false, notice: 'notice.msg.auto-renew-cert-not-found' },
    { copy: 'with its key', showsKey: true, notice: 'action.msg.auto-renew-token-not-found' },
  ])(
    'waits for its token while the system shows a copy $copy, and is renewed once that is there',
    async ({ showsKey, notice }) => {
      let card = await plugCard();
      await withPolicy(HARDWARE, { autoEnroll: true }, async () => {
        const { certId } = await enroll(HARDWARE, card.id);
        const system = await copyToSystemStore(registry.get(certId, card.id)!, showsKey);
        pullCard(card);
        enterWindow();
        await check();
        await check();
        const { id } = world.state.certificates[0]!.record;
        // Both checks post the same notice under the same id, which is made from the web service's
        // record and not from the copy found here.
        expect(posted.map(({ messageId, uniqueId }) => [messageId, uniqueId])).toEqual(
          Array(2).fill([notice, `RenewCertAction-${id}`]),
        );
        // The card is still out, so this attempt must neither use the copy nor give up: the id
        // stays in the list.
        await CertMgmtService.getInstance().autoRenewPending();
        expect(await waiting()).toEqual([id]);

        card = await plugCard();
        await CertMgmtService.getInstance().autoRenewPending();
        expect(lastNotice()).toEqual(SUCCESS);
        expect(await waiting()).toEqual([]);
        // The old certificate is still on the card beside its successor.
        expect(registry.get(certId, card.id)).toBeDefined();
        pullCard(card);
        TokenManager.getInstance().tokens.delete(system.id);
      });
    },
  );

  it('is renewed once its token is there, also when somebody approved that only after its end', async () => {
    let card = await plugCard();
    await enroll(HARDWARE, card.id);
    enterWindow();
    await withPolicy(HARDWARE, { autoEnroll: true, manualApproval: true }, async () => {
      await check();
      pullCard(card);
      // The request was sent while the card was in. Now the old certificate ends and the approval
      // follows, both without the card. `keepProof` has stored the token's hash with the request,
      // by which the card can be found again once it is back.
      world.state.certificates[0]!.record.notAfter = new Date(Date.now() - 1).toISOString();
      await decide(world, world.state.enrollments[1]!.id, 'ISSUED');
      await check();
      card = await plugCard();
      await CertMgmtService.getInstance().autoRenewPending();
      expect([lastNotice(), await waiting()]).toEqual([SUCCESS, []]);
    });
    pullCard(card);
  });

  it('stays on its token where the profile allows others too', async () => {
    const second = makeDevice('second', ['Second']);
    second.plug('Second');
    const readers = openModule(createCryptoki(second.library), { id: KeyStoreIds.ETOKEN, removable: true });
    const other = await loadToken(readers, 0);
    // Both tokens are loaded from slot 0 with the same key store id. `tokens` is keyed by the
    // token's id, so the second one needs an id of its own to stand beside the card.
    other.id = 'ETOKEN-1';
    const card = await plugCard();
    await plugIn(other);
    await withPolicy(HARDWARE, { autoEnroll: true, allowedKeyStores: ['HVSWKS', 'ETOKEN'] }, async () => {
      expect(await enroll(HARDWARE, card.id)).toMatchObject({ error: '' });
      enterWindow();
      await check();
    });
    expect(lastNotice()).toEqual(SUCCESS);
    const { thumbprintSha256 } = world.state.certificates[1]!.record;
    // Compares hashes, since both tokens are plugged in and allowed, and the renewal would succeed
    // on either.
    expect(registry.getCertByThumbPrintSha256(thumbprintSha256)?.tokenHash).toBe(card.hash);
    TokenManager.getInstance().tokens.delete(other.id);
    pullCard(card);
  });

  it('keeps its key when the token goes during the renewal, and the new one can be resumed', async () => {
    let card = await plugCard();
    const { certId } = await enroll(HARDWARE, card.id);
    const { id: profileId } = profileNamed(HARDWARE);
    const { id: hksCertId } = world.state.certificates[0]!.record;
    // The delay keeps the web service's answer back long enough to pull the card in the meantime.
    world.overrides = [{ path: '/api/v1/cert/renewal', delayMs: 500 }];
    const renewing = registry.renew({ tokenId: card.id, profileId, hksCertId });
    // The second enrollment shows that the request has arrived, so the new key has been made by
    // now. Pulling the card earlier would test a different failure.
    await vi.waitFor(() => expect(world.state.enrollments).toHaveLength(2), { timeout: 30_000 });
    pullCard(card);
    expect(await renewing).toMatchObject({
      success: false,
      error: expect.stringMatching(/^Certificate renewed but failed to import/),
    });
    card = await plugCard();
    expect(await sign(certId, card)).toBe('');
    const { id, thumbprintSha256 } = world.state.certificates[1]!.record;
    // Resuming takes the id of the new certificate, not of the old one: the web service has issued
    // it, and its key is already on the card.
    const resumed = await registry.resume({ tokenId: card.id, profileId, hksCertId: id });
    expect(resumed).toMatchObject({ success: true, error: '', cert: { thumbprintSha256 } });
    expect(await sign(resumed.certId, card)).toBe('');
    pullCard(card);
  });

  it('keeps its place on a YubiKey until the web service is sure to renew it', async () => {
    const { library } = plugInYubiKey();
    const yubiKeys = openModule(createCryptoki(library), { id: KeyStoreIds.YUBIKEY, removable: true });
    const yubiKey = await plugIn(await loadToken(yubiKeys, 0));
    typePins(DEFAULT_PIN);
    const { certId } = await enroll(HARDWARE, yubiKey.id);
    const { record } = world.state.certificates[0]!;
    const { id: profileId } = profileNamed(HARDWARE);
    const renew = () => registry.renew({ tokenId: yubiKey.id, profileId, hksCertId: record.id });

    // When the new key would take the old one's place, `renew` first reads the certificate's
    // record from the web service. This answer makes that call fail, before any key is generated.
    world.overrides = [{ path: '/api/v1/cert', status: 500, body: { message: 'Out of order' } }];
    expect((await renew()).error).toContain('Out of order');
    world.overrides = [];
    // As if the certificate had been renewed elsewhere. `renew` has to stop here too, and the
    // signature below shows that the old key is still in its place after both failures.
    record.isRenewed = true;
    expect((await renew()).error).toBe('Certificate has already been renewed.');
    expect(await sign(certId, yubiKey)).toBe('');

    record.isRenewed = false;
    const renewed = await renew();
    expect(renewed).toMatchObject({ success: true, error: '' });
    expect(await sign(renewed.certId, yubiKey)).toBe('');
    TokenManager.getInstance().tokens.delete(yubiKey.id);
    registry.deleteByTokenHash(yubiKey.hash);
  });

  it('has come also when its card is pulled out while the scripts for it run', async () => {
    const card = await plugCard();
    const scriptData = [{ id: 'a', name: 'A', enabled: true, platform: 'mac' } as never];
    // The card goes while the scripts run, which is after the certificate has been imported. The
    // renewal has to count as done all the same.
    vi.spyOn(certOpsHooks.scripts, 'runPostActions').mockImplementation(async () => {
      pullCard(card);
      return [{ success: false } as PostActionOutcome];
    });
    await withPolicy(HARDWARE, { autoEnroll: true, scriptData }, async () => {
      await enroll(HARDWARE, card.id);
      // The scripts run after the enrollment too, and the mock has pulled the card there, so it
      // goes in again for the renewal.
      await plugCard();
      enterWindow();
      await check();
    });
    expect(lastNotice()).toEqual(['notice.title.auto-renew-success-pp-failed', undefined]);
  });

  it('is left alone once the user has deleted it', async () => {
    const card = await plugCard();
    await withPolicy(HARDWARE, { autoEnroll: true }, async () => {
      const { certId } = await enroll(HARDWARE, card.id);
      // Deletes through the service, as the user does, and so differs from a certificate that is
      // merely missing on the token.
      expect(await CertMgmtService.getInstance().delete(certId, card.id)).toMatchObject({ success: true });
      enterWindow();
      await check();
      expect([posted, await waiting()]).toEqual([[], []]);
    });
    pullCard(card);
  });

  it('is left alone where only software tokens are allowed: it is on another computer', async () => {
    await logIn();
    await withPolicy('Elliptic curve', { autoEnroll: true }, async () => {
      const { certId } = await enroll('Elliptic curve');
      // Takes the certificate off the token directly, past the service, so that it is missing here
      // without the user having deleted it.
      await token.deleteCert(certId);
      enterWindow();
      await check();
      expect([posted, await waiting()]).toEqual([[], []]);
    });
  });
});

it('offers the renewal where the profile leaves it to the user, who can do it once', async () => {
  await logIn();
  await enroll('Elliptic curve');
  enterWindow();
  await check();
  const { id: hksCertId } = world.state.certificates[0]!.record;
  const { id: profileId } = profileNamed('Elliptic curve');
  // Without `autoEnroll` the check renews nothing itself. It posts an action with the two ids that
  // a renewal by hand needs.
  expect(posted).toMatchObject([
    {
      titleId: 'action.title.renew-cert',
      uniqueId: `RenewCertAction-${hksCertId}`,
      actionParm: { hksCertId, profileId },
    },
  ]);
  const renew = () =>
    CertMgmtService.getInstance().renew({ operation: 'renew', tokenId: token.id, profileId, hksCertId });
  expect(await renew()).toMatchObject({ success: true, result: { type: 'renew', hkwWebStatus: 'VALID' } });
  // The second try is refused by the record's `isRenewed`, so a user who clicks twice gets no
  // second certificate.
  expect(await renew()).toMatchObject({ success: false, error: 'Certificate has already been renewed.' });
});
