/*
 * Runs the certificate check and the user's own requests against a recording desktop, a simulated
 * card and the web service state in `world`, and looks at what happens while a window waits for an
 * answer. `check` stops at the open PIN window, and `enrollBeside` adds a request of the user's
 * before it answers that window. A check can't end until its window is answered, closed or given
 * up, so tests deal with the window before they await the check. The desktop is shared by the
 * tests, so window counts are compared with a length taken earlier.
 */
import { beforeEach, describe, expect, it, vi } from 'vitest';
import { KeyStoreIds, PolicyKSType, UserType } from '../../../common/enums';
import { createCryptoki } from '../../../companions/hvswkeystore';
import { useDesktop } from '../../../platform/desktop';
import { RecordingDesktop, type RecordingWindow } from '../../../platform/desktop/fixture/recording';
import { makeDevice } from '../../../testbed/harness/key-stores';
import { loadToken, openModule, PIN } from '../../../testbed/harness/tokens';
import { CertificateAction } from '../../automation/actions/certificate-action';
import { JobManager } from '../../automation/job-manager';
import { runFor } from '../../core/caller';
import { Misc } from '../../core/misc';
import { program } from '../../core/program';
import { registerEvents } from '../../shell/events';
import { PINDialog } from '../../shell/pin-dialog';
import type { BaseToken } from '../../token/base-token';
import { tokenHooks } from '../../token/token-hooks';
import { TokenManager } from '../../token/token-manager';
import { CertMgmtService } from '../cert-mgmt-service';
import {
  enroll,
  LOST_ANSWER,
  logIn,
  noticesAbout,
  plugIn,
  profileNamed,
  registry,
  signInOnce,
  withPolicy,
  world,
} from './computer.fixture';

signInOnce('mara');

const HOUR_MS = 3_600_000;

const desktop = new RecordingDesktop();
useDesktop(desktop);
registerEvents();
/**
 * Ties a profile to the key store id that `beforeEach` opens the card with, so its enrollment
 * needs the card's PIN.
 */
const onCard = { allowedKeyStores: [KeyStoreIds.ETOKEN] };
let card: BaseToken;

beforeEach(async ({ task }) => {
  // Each test gets a device of its own, so a login or a locked PIN doesn't carry over to the next.
  const device = makeDevice(`card-${task.id}`, ['Card']);
  device.plug('Card');
  const module = openModule(createCryptoki(device.library), { id: KeyStoreIds.ETOKEN, removable: true });
  card = await plugIn(await loadToken(module, 0));
  await logIn();
  program.isEnding = false;
  tokenHooks.pinPad = PINDialog;
});

it('a PIN window that nobody answers keeps no other certificate from coming', async () => {
  // Only intervals and `performance` are faked. `setTimeout` and `Date` keep their real pace, so
  // work that rests on them goes on.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval', 'performance'] });
  await withPolicy('Sign-in', onCard, () =>
    withPolicy('Email encryption', { autoEnroll: true }, async () => {
      const check = runFor({ kind: 'schedule' }, () => CertMgmtService.getInstance().enrollCheck());
      await vi.waitFor(() => expect(desktop.openWindows).toHaveLength(1), { timeout: 30_000 });
      // Nobody closes the window here, so the check can end only if the window gives up by itself
      // within this hour.
      vi.advanceTimersByTime(HOUR_MS);
      // Real time has to be back before the check is awaited, or an interval started from now on
      // would stand still.
      vi.useRealTimers();
      await check;
    }),
  );
  const titles = (name: string) => noticesAbout(name).map(({ titleId }) => titleId);
  // The unanswered profile fails, and the same check still goes on to the other one.
  expect(titles('Sign-in')).toEqual(['action.title.auto-enroll-failure']);
  expect(titles('Email encryption')).toEqual(['notice.title.auto-enroll-success']);
});

it('a PIN window comes to the front when the user begins what has to wait for it, or asks for it once more', async () => {
  await withPolicy('Sign-in', onCard, async () => {
    const service = CertMgmtService.getInstance();
    // Waits until the first open window has the focus, lets `before` work with it and then closes
    // it. The focus check sits inside `waitFor`, so it is tried again until it holds.
    const closeNext = async (before?: (window: RecordingWindow) => unknown) => {
      const window = await vi.waitFor(() => {
        const [open] = desktop.openWindows;
        expect(open?.isFocused).toBe(true);
        return open!;
      }, 30_000);
      await before?.(window);
      window.close();
    };
    const check = runFor({ kind: 'schedule' }, () => service.enrollCheck());
    let own: Promise<unknown> | undefined;
    await closeNext((window) => {
      // Another window has taken the focus meanwhile.
      window.isFocused = false;
      const { id: profileId } = profileNamed('Sign-in');
      own = service.enroll({ operation: 'enroll', profileId, tokenId: card.id, nvp: new Map() });
      // Nothing is awaited since the call, so `enroll` has to bring the window forward at once,
      // not when its turn comes.
      expect(window.isFocused).toBe(true);
      window.isFocused = false;
      new CertificateAction('enroll', '', service).show();
      expect(window.isFocused).toBe(true);
    });
    // Closing the first window lets the user's waiting enrollment take its turn, which brings up a
    // window of its own.
    await closeNext();
    await Promise.all([check, own]);
  });
});

it('a certificate that was issued before waits for the PIN window that is open', async () => {
  await withPolicy('Sign-in', onCard, async () => {
    await issueBefore();
    const { length } = desktop.windows;
    // Holds the card's lock while its PIN window is open, which is what the resume has to wait
    // for.
    const other = card.withLock(() => card.loginByPinPad('test'));
    await vi.waitFor(() => expect(desktop.openWindows).toHaveLength(1), { timeout: 30_000 });
    const login = vi.spyOn(card, 'loginByPinPad');
    const lock = vi.spyOn(card, 'withLock');
    const { id: hksCertId, certProfileId: profileId } = world.state.certificates[0]!.record;
    const resumed = registry.resume({ tokenId: card.id, profileId, hksCertId });
    // The spies were set after the other login had begun, so the one call they count is the resume
    // reaching the card. Typing the PIN earlier could let the resume find the login done and never
    // wait.
    await vi.waitFor(() => expect(login.mock.calls.length + lock.mock.calls.length).toBe(1), 30_000);
    const parameter = { type: 'Pin', pin: PIN };
    desktop.receive('pin', { from: 'PinPad', event: 'authentication', parameter }, desktop.openWindows[0]!);
    await other;
    expect(await resumed).toMatchObject({ success: true, error: '' });
    // One window more than before: the resume went on under the login the other work obtained, and
    // asked for no second PIN.
    expect(desktop.windows).toHaveLength(length + 1);
  });
});

it('an announcement that nobody reads keeps no other certificate from coming', async () => {
  const device = makeDevice('keychain', ['Keychain']);
  device.plug('Keychain');
  const keychain = await plugIn(
    await loadToken(openModule(createCryptoki(device.library), { id: KeyStoreIds.MACOS }), 0),
  );
  // Answers are queued beforehand, so this one is ready when the announcement comes up.
  desktop.answers.push(-1);
  await withPolicy('Sign-in', { allowedKeyStores: [PolicyKSType.OSKS] }, () =>
    withPolicy('Email encryption', { autoEnroll: true }, async () => {
      await runFor({ kind: 'schedule' }, () => CertMgmtService.getInstance().enrollCheck());
    }),
  );
  // The token manager is shared by the tests, so later ones would still find this token. It goes
  // before the expectations, so that a failing one can't leave it behind.
  TokenManager.getInstance().tokens.delete(keychain.id);
  const titles = (name: string) => noticesAbout(name).map(({ titleId }) => titleId);
  expect(titles('Sign-in')).toEqual(['action.title.auto-enroll-failure']);
  expect(titles('Email encryption')).toEqual(['notice.title.auto-enroll-success']);
});

/** Until it asks for the PIN. */
async function check(): Promise<{ window: RecordingWindow; ended: Promise<unknown> }> {
  const ended = runFor({ kind: 'schedule' }, () => CertMgmtService.getInstance().enrollCheck());
  const window = await vi.waitFor(() => {
    expect(desktop.openWindows).toHaveLength(1);
    return desktop.openWindows[0]!;
  }, 30_000);
  // The promise is wrapped in an object because an async function that returned it directly would
  // wait for the check to end, and the check itself waits for this window.
  return { window, ended };
}

/** By hand, beside the window that asks for the PIN, which is typed then. */
function enrollBeside(window: RecordingWindow, name: string, typed: readonly [string, string][] = []) {
  const parameter = { profileId: profileNamed(name).id, tokenId: card.id, nvp: new Map(typed) };
  // Begun before the PIN is sent, while the check still stands at its window, so that the two
  // requests overlap.
  const asked = CertMgmtService.getInstance().enroll({ operation: 'enroll', ...parameter });
  const answer = { type: 'Pin', pin: PIN };
  desktop.receive('pin', { from: 'PinPad', event: 'authentication', parameter: answer }, window);
  return asked;
}

/** The answer with the certificate gets lost. */
async function issueBefore(): Promise<void> {
  // With the login done here, this enrollment needs no PIN window.
  await card.login(UserType.USER, PIN);
  world.overrides = LOST_ANSWER;
  expect(await enroll('Sign-in', card.id)).toMatchObject({ success: false, status: 'READY' });
  world.overrides = [];
  // The check that follows has to ask for the PIN again, or there would be no window to wait at.
  await card.logout(UserType.USER);
}

// `count` is the number of certificates in the end when the user types something new. For a new
// certificate, the check's request and the user's then differ, which makes 2. One that was issued
// before is only brought to its key and serves the user too, which leaves 1.
describe.each([
  { name: 'a new certificate', count: 2, prepare: async () => {} },
  { name: 'one that was issued before', count: 1, prepare: issueBefore },
  {
    name: 'one that was issued before, and the web service cannot be told that it has come',
    count: 1,
    async prepare() {
      await issueBefore();
      const { id } = world.state.certificates[0]!.record;
      // Only the report that the certificate has come fails, after the import, so the user must
      // still end up with that certificate.
      world.overrides = [{ path: `/api/v1/cert/${id}/resumed`, isDown: true }];
    },
  },
])('while a PIN window waits for $name', ({ prepare, count }) => {
  it('the check offers what the user enrolls by hand', () =>
    withPolicy('Sign-in', onCard, async () => {
      await prepare();
      const { window, ended } = await check();
      // Looked at while the window is still open: the offer must not wait for the PIN.
      expect(noticesAbout('Email encryption')).toHaveLength(1);
      window.close();
      await ended;
    }));

  it.each([
    { name: 'asks for the same', typed: [], expected: 1 },
    {
      name: 'types what the program could not know',
      typed: [['note', 'new'] as [string, string]],
      expected: count,
    },
  ])('the user who $name has $expected in the end', ({ typed, expected }) =>
    withPolicy('Sign-in', onCard, async () => {
      await prepare();
      const { window, ended } = await check();
      const { success, result } = await enrollBeside(window, 'Sign-in', typed);
      await ended;
      const certificates = world.state.certificates.map(({ record }) => record.thumbprintSha256);
      expect([success, certificates.length]).toEqual([true, expected]);
      // The user gets the certificate issued last: the second of 2, or the single one he shares
      // with the check.
      expect(certificates.at(-1)).toBe(result?.cert?.thumbprintSha256);
    }),
  );
});

it('the user who asks for a certificate whose key is on its way to him sends no other request', () =>
  withPolicy('Email encryption', onCard, async () => {
    await card.login(UserType.USER, PIN);
    world.overrides = LOST_ANSWER;
    expect(await enroll('Email encryption', card.id)).toMatchObject({ success: false });
    world.overrides = [];
    await card.logout(UserType.USER);
    const { window, ended } = await check();
    expect(await enrollBeside(window, 'Email encryption')).toMatchObject({ success: true });
    await ended;
    const { id } = profileNamed('Email encryption');
    // Counts requests, not certificates: taking up the earlier one leaves 1, while a fresh request
    // would make 2.
    expect(world.state.enrollments.filter(({ certProfileId }) => certProfileId === id)).toHaveLength(1);
  }));

it('a locked PIN brings up no window, but a notice that leads to what helps', async () => {
  // Wrong PINs until the card locks. The failed logins are expected, so their errors are dropped.
  for (let tries = 1; tries <= 10; tries++) await card.login(UserType.USER, 'wrong-5678').catch(() => {});
  const { length } = desktop.windows;
  await withPolicy('Sign-in', onCard, async () => {
    await runFor({ kind: 'schedule' }, () => CertMgmtService.getInstance().enrollCheck());
  });
  expect(desktop.windows).toHaveLength(length);
  expect(noticesAbout('Sign-in')).toMatchObject([
    { messageParm: { error: expect.stringContaining('"PIN management" -> "Reset PIN"') } },
  ]);
});

it.each([
  {
    name: 'the program closes its windows',
    end(window: RecordingWindow) {
      desktop.emit('before-quit');
      window.close();
    },
  },
  {
    name: 'the system ends the browser before the program',
    end(window: RecordingWindow) {
      // The window closes first here, and `before-quit` comes only once the program sleeps. It
      // must therefore wait a moment before it takes the closed window for a refusal.
      vi.spyOn(Misc, 'sleep').mockImplementation(async () => void desktop.emit('before-quit'));
      window.close();
    },
  },
])(
  'who logs out of his desktop at a PIN window is asked again at the next start, where $name',
  async ({ end }) => {
    const check = vi.fn(() => CertMgmtService.getInstance().enrollCheck());
    await withPolicy('Sign-in', onCard, async () => {
      for (const start of ['first', 'next']) {
        program.isEnding = false;
        const jobs = new JobManager();
        jobs.register('EnrollCheck', check);
        // The interval is 86,400 seconds, one day, and the last run is remembered. A window in the
        // second round thus shows that the interrupted check didn't count as done.
        jobs.execute({
          name: 'EnrollCheck',
          enable: true,
          intervalSec: 86_400,
          rememberLast: true,
          randomSec: 0,
        });
        await vi.waitFor(() => expect(desktop.openWindows, start).toHaveLength(1), { timeout: 30_000 });
        end(desktop.openWindows[0]!);
        await check.mock.results.at(-1)!.value;
        // Lets the job manager's own follow-up to the ended check run before the jobs are stopped.
        await new Promise(setImmediate);
        jobs.stopAll();
        // Takes the mock off `Misc.sleep`, or the next start could be told to quit by its first
        // sleep.
        vi.restoreAllMocks();
        // A window closed by the end of the program is no failure, so no notice may tell of one.
        expect(noticesAbout('Sign-in')).toEqual([]);
      }
    });
  },
);
