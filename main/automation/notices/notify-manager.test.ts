/*
 * Checks the notice store from three sides: which notices stay or go, how their actions run, and
 * what the operating system shows. The tests share one store, which is emptied before each of
 * them, while a recording desktop and a mocked surface collect what would reach the user. Most
 * tests put notices in, change the certificates, profiles or requests around them, let the
 * periodic sweep run and compare the ids that are left.
 */
import { beforeEach, describe, expect, it, vi } from 'vitest';
import type { CertProfileRecord, HksEnrollRecord } from '../../../common/cert-profile';
import { ActionType, CertStatus, EnrollStatus, NoticeType } from '../../../common/enums';
import { Action, Notice } from '../../../common/notice';
import type { Result } from '../../../common/result';
import { useDesktop } from '../../../platform/desktop';
import { RecordingDesktop } from '../../../platform/desktop/fixture/recording';
import { keepProof } from '../../certops/operations/renewal-proofs';
import type { Cached } from '../../core/cache';
import { program } from '../../core/program';
import { startTranslator } from '../../locales';
import { Certificate } from '../../pki/certificate';
import { connectCertificateRegistry } from '../../server/records/certificate-registry';
import { deletedCerts } from '../../server/records/deleted-certs';
import { type HksCert, HksCertManager } from '../../server/records/hks-cert-manager';
import { HksEnrollManager } from '../../server/records/hks-enroll-manager';
import { ProfileManager } from '../../server/records/profile-manager';
import type { BaseToken } from '../../token/base-token';
import { ActionFactory } from '../actions/action-factory';
import { ActionManager } from './action-manager';
import { surface } from './notice-surface.fixture';
import { NotifyManager } from './notify-manager';

/** What the running action answers, in the tests that run one. */
const execute = vi.fn<() => Promise<Result>>();
/**
 * All instances share the one mock, so a test can set the answer and count the runs without
 * knowing which object the factory has made.
 */
class TestAction extends Action {
  execute = execute;
}
// Names that are not registered stay unknown to the factory, which a test below relies on. The
// makers return an action without data; its id and parameters have to come from the stored notice.
for (const name of [
  ActionType.EnrollCertAction,
  ActionType.RunScriptsAction,
  ActionType.DLInstructionAction,
]) {
  ActionFactory.register(name, () => new TestAction());
}

const store = NotifyManager.getInstance();
let desktop: RecordingDesktop;

beforeEach(async () => {
  // On this platform notifications carry plain options. The test of the Windows document switches
  // over for itself.
  vi.stubEnv('HKW_PLATFORM', 'mac');
  vi.stubEnv('NODE_ENV', 'development');
  desktop = new RecordingDesktop();
  useDesktop(desktop);
  startTranslator('en');
  await store.clearAll();
  // Comes after clearAll, so that messages sent while emptying the store are not counted in the
  // test. Clearing keeps implementations, hence the default answer is set anew below.
  vi.clearAllMocks();
  execute.mockResolvedValue({ success: true, error: '' });
});

/**
 * In both makers the given members are applied last and win over the defaults. An action asks for
 * a notification of the operating system through os; a plain notice does so only if the test sets
 * it.
 */
const notice = (members: Partial<Notice>) => Object.assign(Notice.create({}), members);
const action = (members: Partial<Action> = {}) =>
  Object.assign(
    new Action(),
    { actionName: 'EnrollCertAction', actionTitleId: 'action.actionTitle.enroll-cert', os: true },
    members,
  );
const ids = async () => (await store.getAll()).map(({ id }) => id);
/**
 * For effects that no promise reports, such as those of an emitted click. It looks every 5 ms and
 * gives up after 10 seconds.
 */
const eventually = (check: () => unknown) => vi.waitFor(check, { timeout: 10_000, interval: 5 });

describe('The store', () => {
  it('withdraws the offer to recover a certificate once it is here again with its key', async () => {
    const publicKeyId = 'public';
    const keyStoreType = 'Platform';
    // A certificate counts as back if it has a publicKeyId, and in the Platform store only if
    // privateKey is set as well. So the first two offers go, while the copy without its key, the
    // keyless one and the one not found at all keep theirs.
    const found = new Map<string, Certificate>([
      ['here', Object.assign(new Certificate(), { publicKeyId })],
      [
        'here in the system',
        Object.assign(new Certificate(), { publicKeyId, privateKey: true, keyStoreType }),
      ],
      ['copied to the system', Object.assign(new Certificate(), { publicKeyId, keyStoreType })],
      ['keyless', new Certificate()],
    ]);
    const records = [...found.keys(), 'lost'].map((id) => ({ id, thumbprintSha256: id }) as HksCert);
    vi.spyOn(HksCertManager.getInstance(), 'getAll').mockResolvedValue(records);
    connectCertificateRegistry({ getCertByThumbPrintSha256: (thumbprint) => found.get(thumbprint) });
    for (const { id } of records) {
      const uniqueId = `RecoverKeyAction-${id}`;
      await store.notify(action({ id, uniqueId, actionParm: { hksCertId: id } }));
    }
    // It has the prefix of an offer but is a plain notice, so the sweep has to leave it.
    await store.notify(notice({ id: 'done', uniqueId: 'RecoverKeyAction-here too' }));
    await store.periodic();
    expect((await ids()).sort()).toEqual(['copied to the system', 'done', 'keyless', 'lost']);
  });

  it('asks for no certificate, nor to wait for one, once a recovery or a backup has brought it', async () => {
    // One string serves as certificate id, thumbprint and profile id, so `EnrollCertAction-here`
    // names the profile whose certificate is present.
    const records = ['here', 'lost', 'copied to the system'].map((id) => {
      return { id, thumbprintSha256: id, certProfileId: id, status: CertStatus.VALID } as HksCert;
    });
    vi.spyOn(HksCertManager.getInstance(), 'getAll').mockResolvedValue(records);
    const withKey = { publicKeyId: 'public' };
    const found = new Map([
      ['here', Object.assign(new Certificate(), withKey)],
      ['copied to the system', Object.assign(new Certificate(), withKey, { keyStoreType: 'Platform' })],
    ]);
    connectCertificateRegistry({ getCertByThumbPrintSha256: (thumbprint) => found.get(thumbprint) });
    // Three ways to speak of a missing certificate: the offer to enroll, the wait for approval,
    // and the retry for one that was issued but did not arrive. The unique ids repeat, so each
    // round replaces the two notices left by the round before.
    const makers = [
      action,
      () => notice({ messageId: 'notice.msg.auto-enroll-waits-for-approval' }),
      () => action({ actionName: 'RetryJobAction', messageId: 'action.msg.issued-not-arrived' }),
    ];
    for (const make of makers) {
      for (const { id } of records) {
        await store.notify(Object.assign(make(), { id, uniqueId: `EnrollCertAction-${id}` }));
      }
      await store.periodic();
      expect((await ids()).sort()).toEqual(['copied to the system', 'lost']);
    }
  });

  it('offers a certificate in place of a lost one while another card still has its own', async () => {
    const make = (id: string) => ({
      id,
      thumbprintSha256: id,
      certProfileId: 'p',
      status: CertStatus.VALID,
    });
    const records = ['lost', 'on another card'].map(make) as HksCert[];
    vi.spyOn(HksCertManager.getInstance(), 'getAll').mockResolvedValue(records);
    const here = new Set(['on another card']);
    const certificate = Object.assign(new Certificate(), { publicKeyId: 'public' });
    connectCertificateRegistry({
      getCertByThumbPrintSha256: (thumbprint) => (here.has(thumbprint) ? certificate : undefined),
    });
    for (const back of ['lost', 'new']) {
      // The offer lists the certificates of the profile that do not settle it. 'on another card'
      // is present throughout and has the right profile, yet the offer stays until a certificate
      // outside this list turns up.
      const actionParm = { profileId: 'p', otherCertIds: ['on another card'] };
      await store.notify(action({ id: back, uniqueId: 'EnrollCertAction-p', actionParm }));
      await store.periodic();
      expect(await ids()).toEqual([back]);
      // 'lost' has a record from the start and only has to reappear, whereas 'new' needs a record
      // first. The mock returns this very array, so the sweep sees the addition.
      if (back === 'new') records.push(make('new') as HksCert);
      here.add(back);
      await store.periodic();
      expect(await ids()).toEqual([]);
      // Takes the certificate away again, so that the second round also starts without one that
      // would settle the offer.
      here.delete(back);
    }
  });

  it('offers nothing for a profile that is no longer his', async () => {
    const getProfiles = vi.spyOn(ProfileManager.getInstance(), 'getAll');
    vi.spyOn(HksCertManager.getInstance(), 'getAll').mockResolvedValue([]);
    for (const id of ['kept', 'gone']) {
      await store.notify(action({ id, uniqueId: `EnrollCertAction-${id}`, actionParm: { profileId: id } }));
    }
    const messageId = 'notice.msg.auto-enroll-waits-for-approval';
    // With no actionParm, this notice names its profile only in the uniqueId.
    await store.notify(notice({ id: 'waits', uniqueId: 'EnrollCertAction-gone too', messageId }));
    // An empty list of profiles withdraws nothing. Once the list has an entry, whatever belongs to
    // a profile outside it goes: 'gone' and 'waits', but not 'kept'.
    getProfiles.mockResolvedValue([]);
    await store.periodic();
    expect((await ids()).sort()).toEqual(['gone', 'kept', 'waits']);
    getProfiles.mockResolvedValue([{ id: 'kept' } as Cached<CertProfileRecord>]);
    await store.periodic();
    expect(await ids()).toEqual(['kept']);
    getProfiles.mockRestore();
  });

  it('withdraws what is said about the renewal of a certificate once that is over, but for a success', async () => {
    const titleId = 'action.title.renew-cert';
    // Each id tells the state of its certificate; status defaults to VALID and the notice to an
    // action. Absence alone ends nothing, so 'unplugged' stays. Deletion counts only if no copy is
    // present, while revoked and renewed count even if one is. Of the two plain notices about a
    // renewed certificate, the one with the success title stays.
    const rows = [
      { id: 'due', isHere: true },
      { id: 'unplugged' },
      { id: 'deleted', isDeleted: true },
      { id: 'deleted on one token of two', isDeleted: true, isHere: true },
      { id: 'revoked', status: CertStatus.REVOKED, isHere: true },
      { id: 'renewed', isRenewed: true, isHere: true },
      { id: 'waiting, and renewed by now', isRenewed: true, notice: notice({ titleId }) },
      { id: 'told', isRenewed: true, notice: notice({ titleId: 'notice.title.auto-renew-success' }) },
    ];
    const records = rows.map(({ id, status = CertStatus.VALID, isRenewed }) => {
      return { id, thumbprintSha256: id, status, isRenewed } as HksCert;
    });
    vi.spyOn(HksCertManager.getInstance(), 'getAll').mockResolvedValue(records);
    const here = new Map(rows.filter(({ isHere }) => isHere).map(({ id }) => [id, new Certificate()]));
    connectCertificateRegistry({ getCertByThumbPrintSha256: (thumbprint) => here.get(thumbprint) });
    // The default is evaluated for each row, so no two rows share an action object.
    for (const { id, isDeleted, notice = action() } of rows) {
      if (isDeleted) deletedCerts.add(id);
      await store.notify(Object.assign(notice, { id, uniqueId: `RenewCertAction-${id}` }));
    }
    await store.periodic();
    expect((await ids()).sort()).toEqual(['deleted on one token of two', 'due', 'told', 'unplugged']);
  });

  it('gives each matter one notice, and lists the newest first', async () => {
    // This id is the beginning of the next one. Ids have to be compared whole, or removing
    // 'EnrollCertAction-1' below would take 'late' along.
    await store.notify(notice({ id: 'other', uniqueId: 'EnrollCertAction-1', createdAt: 1 }));
    await store.notify(notice({ id: 'early', uniqueId: 'EnrollCertAction-12', createdAt: 2 }));
    await store.notify(notice({ id: 'late', uniqueId: 'EnrollCertAction-12', createdAt: 3 }));
    // Two notices without a uniqueId do not displace each other, whereas 'late' has taken the
    // place of 'early'.
    await store.notify(notice({ id: 'free', createdAt: 4 }));
    await store.notify(notice({ id: 'free too', createdAt: 5 }));
    expect(await ids()).toEqual(['free too', 'free', 'late', 'other']);
    store.removeUnique('EnrollCertAction-1');
    expect(await ids()).toEqual(['free too', 'free', 'late']);
  });

  it('speaks of the renewal also after the old certificate has ended, as long as somebody may approve it', async () => {
    // The status doubles as the id of the request, the old certificate and the notice, so each of
    // the three expired certificates has one request of its own.
    const requests = [EnrollStatus.PENDING, EnrollStatus.READY, EnrollStatus.REJECTED].map((status) => {
      return { id: status, certProfileId: 'p', status } as Cached<HksEnrollRecord>;
    });
    const records = requests.map(({ id }) => ({ id, status: CertStatus.EXPIRED }) as HksCert);
    vi.spyOn(HksCertManager.getInstance(), 'getAll').mockResolvedValue(records);
    const read = vi.spyOn(HksEnrollManager.getInstance(), '_getAll').mockResolvedValue(requests);
    for (const { id } of requests) {
      const proof = { toBeSignedString: '', signatureBase64: '' };
      // The kept proof links the certificate to its request. Through it the sweep can find that
      // PENDING and READY are still open although the certificate has expired, and that REJECTED
      // is over.
      keepProof(id, { hash: 't' } as BaseToken, proof, { enrollmentId: id, csr: '', keyId: '' });
      await store.notify(action({ id, uniqueId: `RenewCertAction-${id}` }));
    }
    await store.periodic();
    // Restored ahead of the expectation, so that a failure there does not leave the mock in place
    // for later tests.
    read.mockRestore();
    expect((await ids()).sort()).toEqual(['PENDING', 'READY']);
  });

  it('withdraws notices that stand under the former name of their action', async () => {
    await store.notify(notice({ uniqueId: 'RerunPostScriptAction-key' }));
    // The lookup finds nothing under the present name, while the removal below covers the former
    // name as well.
    expect(store.getByUniqueId('RunScriptsAction-key')).toBeUndefined();
    store.removeUnique('RunScriptsAction-key');
    expect(await ids()).toEqual([]);
  });

  it('takes back what one user was asked to do', async () => {
    await store.notify(notice({ id: 'told', userId: 'u1' }));
    await store.notify(action({ id: 'asked', userId: 'u1' }));
    await store.notify(action({ id: 'asked another', userId: 'u2' }));
    await store.removeByUserId('u1', NoticeType.ActionRequired);
    expect((await ids()).sort()).toEqual(['asked another', 'told']);
    // Only the two actions had a notification, so the first entry is that of 'asked', now closed,
    // and the second that of the other user.
    expect(desktop.notifications.map(({ isOpen }) => isOpen)).toEqual([false, true]);
  });

  it('tells the windows once what a turn has changed, in the language of the moment', async () => {
    const old = notice({ uniqueId: 'a' });
    await store.notify(old);
    surface.sendToWindows.mockClear();
    // The language changes after the first notice was stored; the title expected below has German
    // quotation marks, and the ampersand of the profile name unescaped.
    startTranslator('de');
    const titleParm = { version: '2', profname: 'A & B' };
    const other = notice({ titleId: 'notice.msg.auto-enroll-unsup-prof-vers', titleParm, uniqueId: 'a' });
    // Both calls start before either is awaited, so their changes share one message. The first
    // takes over the uniqueId 'a', which puts the id of the old notice among the removed.
    await Promise.all([store.notify(other), store.notify(notice({ id: 'b' }))]);
    expect(surface.sendToWindows.mock.calls).toMatchObject([
      [
        {
          parameter: {
            notices: [{ title: expect.stringMatching(/„A & B“/) }, { id: 'b' }],
            removed: [old.id],
          },
        },
      ],
    ]);
  });

  it('takes a notice that has expired from the windows too', async () => {
    await store.notify(action({ id: 'old' }));
    surface.sendToWindows.mockClear();
    // 15 days ahead, one more than the default lifetime of 1_209_600 seconds, which is 14 days.
    const now = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 15 * 86_400_000);
    await store.periodic();
    now.mockRestore();
    await eventually(() =>
      expect(surface.sendToWindows.mock.calls).toMatchObject([[{ parameter: { removed: ['old'] } }]]),
    );
    expect(desktop.notifications).toMatchObject([{ isOpen: false }]);
  });

  it('does what it is told at once while an action runs, and brings back nothing that was withdrawn', async () => {
    let finish = (_result: Result) => {};
    // The action stays in progress until finish is called, so everything in between happens during
    // its run.
    execute.mockImplementationOnce(() => new Promise((resolve) => (finish = resolve)));
    await store.notify(action({ id: 'a', createdAt: 1 }));
    await store.notify(notice({ id: 'b' }));
    const running = store.execute('a');
    store.setRead([{ id: 'b', isRead: true }]);
    // Not awaited on purpose: the removal on the next line has to win over a notice that is still
    // on its way in.
    void store.notify(notice({ id: 'c', uniqueId: 'late' }));
    store.removeUnique('late');
    expect(await store.getAll()).toMatchObject([
      { id: 'b', isRead: true },
      { id: 'a', isRead: false },
    ]);
    // A second action can start and end while the first is still open.
    await store.notify(action({ id: 'd' }));
    expect(await store.execute('d')).toMatchObject({ success: true });
    finish({ success: true, error: '' });
    await running;
    // Both actions succeeded and are gone. The notice marked as read in the meantime is still
    // there, and 'late' has not come back.
    expect(await ids()).toEqual(['b']);
  });
});

describe('The action of a notice', () => {
  // `left` holds the isRead of each notice that remains. After a success, enrolling leaves none,
  // while the scripts and the download instruction keep theirs unread. After a failure the notice
  // stays and counts as read.
  it.each([
    { name: 'EnrollCertAction', result: { success: true, error: '' }, left: [] },
    { name: 'RunScriptsAction', result: { success: true, error: '' }, left: [false] },
    { name: 'DLInstructionAction', result: { success: true, error: '' }, left: [false] },
    { name: 'EnrollCertAction', result: { success: false, error: 'No network' }, left: [true] },
  ])('$name leaves after $result notices that are read: $left', async ({ name, result, left }) => {
    await store.notify(action({ id: 'a', actionName: name, actionParm: { profileId: 'p' } }));
    execute.mockResolvedValueOnce(result);
    expect(await ActionManager.getInstance().execute('a')).toEqual(result);
    expect((await store.getAll()).map(({ isRead }) => isRead)).toEqual(left);
    for (const kept of await ActionManager.getInstance().getAll()) {
      expect(kept).toMatchObject({ id: 'a', actionParm: { profileId: 'p' } });
    }
  });

  it('tells why it threw', async () => {
    await store.notify(action({ id: 'a' }));
    execute.mockRejectedValueOnce(new Error('broken'));
    // The store turns the exception into a result itself, so the reason survives. Had it reached
    // ActionManager, the error would be empty.
    expect(await store.execute('a')).toEqual({ success: false, error: 'broken' });
  });

  it('runs once, however often it is clicked, and stays gone when it was settled meanwhile', async () => {
    await store.notify(action({ id: 'a', uniqueId: 'EnrollCertAction-p' }));
    // Both calls are made before the first has ended. The second is turned down without reaching
    // the action, hence the single run.
    const answers = await Promise.all([store.execute('a'), store.execute('a')]);
    expect(answers).toMatchObject([{ success: true }, { error: expect.stringContaining('in progress') }]);
    expect(execute).toHaveBeenCalledTimes(1);

    await store.notify(action({ id: 'b', uniqueId: 'EnrollCertAction-p' }));
    execute.mockImplementationOnce(async () => {
      // The matter is settled during the run. A failure would otherwise keep the notice, but here
      // it must not put back what has been removed.
      store.removeUnique('EnrollCertAction-p');
      return { success: false, error: 'cancelled' };
    });
    await store.execute('b');
    expect(await ids()).toEqual([]);
  });

  it('is refused while another one needs the same sign-in, whose page comes back', async () => {
    const show = vi.fn();
    for (const name of [ActionType.SignInAction, ActionType.ReauthenticateAction]) {
      // Both kinds share one show, so the count below covers the two together: the refused call
      // brings up the page once.
      ActionFactory.register(name, () => Object.assign(new TestAction(), { show }));
      await store.notify(action({ id: name, actionName: name }));
    }
    const answers = await Promise.all([store.execute('SignInAction'), store.execute('ReauthenticateAction')]);
    expect(answers.map(({ success }) => success)).toEqual([true, false]);
    expect(show).toHaveBeenCalledOnce();
    // A refusal is not a failed run: the notice stays unread and can be tried again.
    expect(await store.getAll()).toMatchObject([{ id: 'ReauthenticateAction', isRead: false }]);
  });

  it('can replace its own notice', async () => {
    await store.notify(action({ uniqueId: 'a' }));
    execute.mockImplementationOnce(async () => {
      // The new notice has the same uniqueId and arrives while the old one is running. The failure
      // that follows must neither bring back the old notice nor mark the new one as read.
      NotifyManager.notifyMessage({ titleId: 'notice.title.prov-reg-failed', uniqueId: 'a' });
      return { success: false, error: 'no' };
    });
    await store.execute(store.getByUniqueId('a')!.id);
    // Nothing returns the promise of notifyMessage to the test, so the new notice has to be waited
    // for.
    await eventually(() =>
      expect(store.getByUniqueId('a')).toMatchObject({ type: 'Notification', isRead: false }),
    );
    expect(await ids()).toHaveLength(1);
  });

  it('is refused for plain notices, unknown ids and kinds that this version lacks', async () => {
    await store.notify(notice({ id: 'plain' }));
    await store.notify(action({ id: 'new', actionName: 'ActionOfTomorrow' }));
    const actions = ActionManager.getInstance();
    for (const id of ['plain', 'unknown', 'new']) {
      expect(await actions.execute(id)).toEqual({ success: false, error: '' });
      expect(await actions.get(id)).toBeUndefined();
    }
    // Asked directly, the store rejects. The empty error above is the fallback of ActionManager,
    // and neither refusal removes a notice.
    await expect(store.execute('new')).rejects.toThrow('Unknown action ActionOfTomorrow');
    expect(await ids()).toHaveLength(2);
  });
});

describe('A notification of the operating system', () => {
  it('runs its action, comes back when that fails, and goes when it succeeds', async () => {
    await store.notify(action({ title: 'Enroll', message: 'Now' }));
    const [shown] = desktop.notifications;
    expect(shown!.options).toMatchObject({
      title: 'Enroll',
      body: 'Now',
      action: 'Enroll for certificate',
      silent: false,
    });
    // Holds for one run only; the next one gets the success set in beforeEach.
    execute.mockResolvedValueOnce({ success: false, error: 'cancelled' });
    shown!.emit('action');
    await eventually(() => expect(shown!.shown).toBe(2));
    // Two clicks in a row must lead to one run.
    shown!.emit('action');
    shown!.emit('action');
    await eventually(() => expect(shown!.isOpen).toBe(false));
    // One failed and one successful run make 2. The notification was shown at first and again
    // after the failure, also 2, and the success has removed the notice.
    expect([execute.mock.calls.length, shown!.shown, await ids()]).toEqual([2, 2, []]);
  });

  it('opens the dashboard on a click, and leaves the notice', async () => {
    await store.notify(action({ id: 'a' }));
    desktop.notifications[0]!.emit('click');
    await eventually(() => expect(desktop.notifications[0]!.isOpen).toBe(false));
    expect(surface.openDashboard).toHaveBeenCalledOnce();
    // A click on the body closes the notification but neither runs the action nor settles the
    // notice.
    expect([execute.mock.calls.length, await ids()]).toEqual([0, ['a']]);
  });

  it('is a document on Windows, whose addresses prove that they come from it', async () => {
    vi.stubEnv('HKW_PLATFORM', 'win');
    // Holds the characters that XML reserves, a control character that it does not allow, and a
    // line break. The first are escaped, the second is dropped and the third is kept.
    await store.notify(action({ id: 'a', title: 'R&D <"x">\u001b', message: "it's\nhere" }));
    await store.notify(notice({ id: 'b', os: true }));
    const [asking = '', telling] = desktop.notifications.map(({ options }) => options.toastXml);
    // The address stands inside an XML attribute, so its ampersands appear as `&amp;`.
    const verifier = /actionVerifier=([0-9a-f]{64})&amp;id=a&amp;/.exec(asking)![1]!;
    const address = `hvkeyward:/notification/?actionVerifier=${verifier}&amp;id=a&amp;event=`;
    // In the image path backslashes become slashes, and the space and the # are percent-encoded,
    // since a bare # would start a fragment. The ampersand may stand in an address and is escaped
    // only for XML.
    expect(asking).toBe(
      `<toast launch="${address}click" activationType="protocol"><visual><binding template="ToastGeneric">` +
        '<image placement="appLogoOverride" hint-crop="circle" src="file:///C:/Users/a%20&amp;%20b%231/win/hv-blue-256.png"/>' +
        '<text id="1">R&amp;D &lt;&quot;x&quot;&gt;</text><text id="2">it&apos;s\nhere</text></binding></visual>' +
        `<actions><action content="Enroll for certificate" activationType="protocol" arguments="${address}action"/></actions></toast>`,
    );
    // A plain notice has nothing to run and gets no button.
    expect(telling).not.toContain('<actions>');
    expect(store.verifyAction('a', verifier)).toBe(true);
    // A verifier holds for the one id it was made for, and its letter case counts.
    expect([store.verifyAction('b', verifier), store.verifyAction('a', verifier.toUpperCase())]).toEqual([
      false,
      false,
    ]);
  });

  it('stays away once the program ends, and the notice is there at the next start', async () => {
    program.isEnding = true;
    await store.notify(action({ id: 'late' }));
    // The flag belongs to the whole program. It is reset before the expectations, so that a
    // failing one cannot leave it set for the next test.
    program.isEnding = false;
    expect(desktop.notifications).toEqual([]);
    expect(await ids()).toEqual(['late']);
  });

  it('sums up once what is unread', async () => {
    // With nothing unread there is no summary, not even one that says zero.
    await store.sendUnreadOsNotice();
    expect(desktop.notifications).toEqual([]);
    // One error and two notifications make the 3 unread; the fourth notice is read and not
    // counted. None of them sets os, so the summary is the only notification expected.
    for (const type of [NoticeType.Error, NoticeType.Notification, NoticeType.Notification])
      await store.notify(notice({ type }));
    await store.notify(notice({ isRead: true }));
    await store.sendUnreadOsNotice();
    expect(desktop.notifications).toMatchObject([
      {
        options: {
          title: 'Halvern Keyward',
          body: 'You have 3 unread notifications in total with 2 notices 1 errors',
        },
      },
    ]);
  });
});
