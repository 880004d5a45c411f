/*
 * Tests the PIN windows together with the real TokenManager and a card reader of the test harness.
 * A login without a PIN opens a window on the recording desktop, the test answers as the PIN pad
 * would, and the promise of the login tells the outcome. Each test starts with an empty list of
 * windows and a reader of its own, in which Card A lies. Intervals and performance.now stand still
 * until a test moves them on, so what depends on them must be advanced by hand.
 */
import { setTimeout } from 'node:timers/promises';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { UserType } from '../../common/enums';
import { CKR } from '../../platform/cryptoki/constants';
import { Pkcs11Error } from '../../platform/cryptoki/error';
import { runCall } from '../../platform/cryptoki/running-calls';
import { useDesktop } from '../../platform/desktop';
import { RecordingDesktop, RecordingWindow } from '../../platform/desktop/fixture/recording';
import { type CardReader, makeReader } from '../../testbed/harness/card-reader';
import { configure, keyStore } from '../../testbed/harness/key-stores';
import { PIN, SO_PIN } from '../../testbed/harness/tokens';
import { certOpsHooks } from '../certops/certops-hooks';
import { type Caller, runFor } from '../core/caller';
import { TokenManager } from '../token/token-manager';
import { AppContext } from './app-context';
import { connectCertificateOperations } from './connect-certops';
import { connectTokens } from './connect-tokens';
import { PINDialog } from './pin-dialog';

// Vitest lifts this call above the imports, so the harness is imported inside the factory, where
// no import of the file is ready yet.
vi.mock(import('../../platform/cryptoki/load'), async (original) =>
  (await import('../../testbed/harness/load-from-sources')).loadFromSources(original),
);
vi.stubEnv('NODE_ENV', 'development');
vi.stubEnv('HKW_PLATFORM', 'mac');

const desktop = new RecordingDesktop();
useDesktop(desktop);
connectTokens();
connectCertificateOperations();
const manager = TokenManager.getInstance();

const HOUR_MS = 3_600_000;
/**
 * Also the result for a page that has gone, not just for a user who closes the window.
 */
const CANCELED = { success: false, error: 'User canceled the login operation.' };
const UNANSWERED = { success: false, error: 'Nobody has entered the PIN of "Card A".' };

let reader: CardReader;

beforeEach(async ({ task }) => {
  // Emptied in place, because the desktop goes on adding to this same list.
  desktop.windows.length = 0;
  // The task's id in the name keeps the readers of different tests apart.
  reader = makeReader(`reader-${task.id}`, ['Card A', 'Card B']);
  reader.insert('Card A');
  configure(keyStore('ETOKEN', reader.library));
  await manager.start();
  // The clock of the watch over the windows; everything else goes on by itself.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval', 'performance'] });
  // Vitest runs a returned function after the test, so each manager is stopped before the next one
  // starts.
  return () => manager.stop();
});
afterEach(() => void vi.useRealTimers());

/** Asks for the PIN of the card in the reader. */
const ask = (caller: Caller) => runFor(caller, () => manager.login('ETOKEN-0', UserType.USER, ''));
const nextWindow = async (): Promise<RecordingWindow> => {
  // Insists on exactly one open window. Tests with several at a time look into the desktop's lists
  // themselves.
  await vi.waitFor(() => expect(desktop.openWindows).toHaveLength(1));
  return desktop.openWindows[0]!;
};
/**
 * Names the window as the sender, so that with several open ones the PIN reaches the right login.
 */
const type = (window: RecordingWindow, pin: string) =>
  desktop.receive(
    'pin',
    { from: 'PinPad', event: 'authentication', parameter: { type: 'Pin', pin } },
    window,
  );

describe('The PIN window', () => {
  it.each<{ name: string; caller: Caller; happen(): void; error: string }>([
    {
      name: 'another card lies in the reader',
      caller: { kind: 'user' },
      happen() {
        // The new card takes the place of Card A in the same reader. Two seconds are enough for
        // the watch to notice.
        reader.insert('Card B');
        vi.advanceTimersByTime(2000);
      },
      error: 'Another token has taken its place. Nothing was changed.',
    },
    {
      name: 'the card is pulled out',
      caller: { kind: 'user' },
      happen() {
        reader.eject();
        vi.advanceTimersByTime(2000);
      },
      error: 'The token was removed. Insert it again and retry.',
    },
    {
      name: 'nobody answers',
      caller: { kind: 'schedule' },
      happen: () => vi.advanceTimersByTime(HOUR_MS),
      error: UNANSWERED.error,
    },
  ])('closes by itself when $name', async ({ caller, happen, error }) => {
    const login = ask(caller);
    const window = await nextWindow();
    // A minute without any event must leave the window open. This shows that what closes it
    // afterwards is the event of the row and not mere time.
    vi.advanceTimersByTime(60_000);
    expect(window.isDestroyed).toBe(false);
    happen();
    expect(await login).toEqual({ success: false, error });
    expect(desktop.openWindows).toEqual([]);
  });
});

it.each([
  { holder: 'the page, after a double click there', hasQuestion: false, comesUp: true },
  { holder: 'another dialog', hasQuestion: true, comesUp: false },
])('The PIN window comes up a second time: $comesUp, while $holder has the keyboard', async (row) => {
  // The second coming up hangs on a timeout, which the setup leaves on the real clock.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const login = ask({ kind: 'client' });
  const window = await nextWindow();
  await vi.waitFor(() => expect(window.isFocused).toBe(true));
  // Takes the keyboard away right after the window got it, as a second click in the page would.
  window.isFocused = false;
  // A focused dialog of the program itself holds the window back, for there the user is busy with
  // another question.
  if (row.hasQuestion) desktop.openWindow({ title: '', width: 1, height: 1, dialog: true }).focus();
  vi.advanceTimersByTime(700);
  expect(window.isFocused).toBe(row.comesUp);

  // And never again: the user may have gone on.
  window.isFocused = false;
  vi.advanceTimersByTime(60_000);
  expect(window.isFocused).toBe(false);
  type(window, PIN);
  expect(await login).toEqual({ success: true, error: '' });
});

it('The PIN window comes up once only for a page that asks again after a refusal', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const page: Caller = { kind: 'client', origin: 'https://again.example' };
  const refused = ask(page);
  // Closing is the refusal. The second request of the same page still gets its window, but that
  // one takes the keyboard a single time.
  (await nextWindow()).close();
  expect(await refused).toEqual(CANCELED);
  const login = ask(page);
  const window = await nextWindow();
  await vi.waitFor(() => expect(window.isFocused).toBe(true));
  window.isFocused = false;
  // The same 700 ms after which a first window has come up again in the test above.
  vi.advanceTimersByTime(700);
  expect(window.isFocused).toBe(false);
  type(window, PIN);
  expect(await login).toEqual({ success: true, error: '' });
});

describe('The PIN window of a page that has gone', () => {
  const GONE = expect.stringMatching(/no longer waits/);
  // Leads to the state that these tests start from: the login has ended, but its window still
  // stands and says that nobody waits for it.
  const leave = async () => {
    const page = new AbortController();
    const login = ask({ kind: 'client', gone: page.signal });
    const window = await nextWindow();
    page.abort();
    // The token is free at once.
    expect(await login).toEqual(CANCELED);
    await vi.waitFor(() => expect(window.loads.at(-1)).toMatchObject({ lockedMsg: GONE }));
    return window;
  };

  it('keeps the keyboard, takes no PIN, and goes once the next one has the keyboard', async () => {
    const window = await leave();
    // Nothing may reach the card from here: the token stays without a login.
    type(window, PIN);
    // Half of the minute after which such a window goes by itself.
    vi.advanceTimersByTime(30_000);
    expect(manager.getToken('ETOKEN-0').loginUser).toBe(UserType.UNKNOWN);
    expect(window.isDestroyed).toBe(false);

    // The page was only loaded anew.
    const login = ask({ kind: 'client' });
    // The old window stays until the new one has the keyboard, and is gone 200 ms later. At no
    // time in between is there no window to type into.
    await vi.waitFor(() => expect(desktop.windows[1]?.isFocused).toBe(true));
    vi.advanceTimersByTime(200);
    expect(desktop.openWindows).toEqual([desktop.windows[1]]);
    type(desktop.windows[1]!, PIN);
    expect(await login).toEqual({ success: true, error: '' });
  });

  it.each<{ name: string; happen(window: RecordingWindow): void }>([
    { name: 'when the user closes it', happen: (window) => type(window, '') },
    { name: 'after a minute', happen: () => vi.advanceTimersByTime(62_000) },
    {
      name: 'once the user has gone on in another program, but not below a dialog that the page can close',
      happen(window) {
        const question = desktop.openWindow({ title: '', width: 1, height: 1, dialog: true });
        question.focus();
        window.isFocused = false;
        // Ten seconds without the keyboard don't close it as long as another dialog of the program
        // has it.
        vi.advanceTimersByTime(10_000);
        expect(window.isDestroyed).toBe(false);
        question.close();
        // With the dialog closed, no window of the program has the keyboard. One second of this
        // isn't enough, three in all are.
        vi.advanceTimersByTime(1000);
        expect(window.isDestroyed).toBe(false);
        vi.advanceTimersByTime(2000);
      },
    },
  ])('goes $name', async ({ happen }) => {
    happen(await leave());
    expect(desktop.openWindows).toEqual([]);
  });

  it('never comes when it has not been in sight yet', async () => {
    const page = new AbortController();
    const login = ask({ kind: 'client', gone: page.signal });
    // The first load stays pending for good, so the window exists but hasn't been shown. Then
    // there is nothing to explain to the user, and it closes at once instead of staying with a
    // message.
    vi.spyOn(RecordingWindow.prototype, 'load').mockReturnValueOnce(new Promise(() => {}));
    await nextWindow();
    page.abort();
    expect(await login).toEqual(CANCELED);
    expect(desktop.openWindows).toEqual([]);
  });
});

describe('A page that opens PIN windows in vain', () => {
  const openWindow = async (caller: Caller, end: (window: RecordingWindow) => void) => {
    // Counted before the request, since the list also keeps closed windows: the new one is then at
    // this index.
    const { length } = desktop.windows;
    const login = ask(caller);
    await vi.waitFor(() => expect(desktop.windows).toHaveLength(length + 1));
    end(desktop.windows[length]!);
    expect(await login).toEqual(CANCELED);
  };
  const refuse = (caller: Caller) => openWindow(caller, (window) => type(window, ''));

  it('may open five in a minute, closed by the user or loaded anew, with its whole domain and nobody else', async () => {
    const page: Caller = { kind: 'client', origin: 'https://a.portal.example' };
    const loaded = new AbortController();
    await refuse(page);
    vi.advanceTimersByTime(30_000);
    await openWindow({ ...page, gone: loaded.signal }, () => loaded.abort());
    for (let times = 3; times <= 5; times++) await refuse(page);
    for (const origin of [page.origin, 'https://b.portal.example:444']) {
      const error = expect.stringContaining('too often');
      expect(await ask({ kind: 'client', origin })).toEqual({ success: false, error });
    }
    // A caller without an origin is neither counted nor held back, so it can be refused six times
    // in a row and still get a window each time.
    const program: Caller = { kind: 'client' };
    const others = [...Array(6).fill(program), { ...program, origin: 'https://other.example' }];
    for (const caller of others) await refuse(caller);
    vi.advanceTimersByTime(31_000);
    await refuse(page);
  });

  it('begins anew once the user has logged in for it', async () => {
    const page: Caller = { kind: 'client', origin: 'https://signing.example' };
    for (let documents = 1; documents <= 2; documents++) {
      for (let times = 1; times <= 4; times++) await refuse(page);
      const login = ask(page);
      type(await nextWindow(), PIN);
      expect(await login).toEqual({ success: true, error: '' });
      await manager.logout('ETOKEN-0', UserType.USER);
    }
  });
});

it('A PIN window that the user closes while his PIN is checked has done its work', async () => {
  const login = ask({ kind: 'user' });
  const window = await nextWindow();
  type(window, PIN);
  // The typing isn't awaited, so the window closes while the check is still under way. The right
  // PIN wins over the closing.
  window.close();
  expect(await login).toEqual({ success: true, error: '' });
});

it.each([
  { name: 'of a YubiKey after a wrong PIN', endsLogin: true },
  { name: 'of a YubiKey where nothing was typed', pins: [], endsLogin: false },
  { name: 'of a YubiKey that waits for a certificate', loginHolders: 1, endsLogin: false },
  { name: 'of another card', maker: 'Other', endsLogin: false },
])('A closed PIN window for one use of a key $name ends the login: $endsLogin', async (row) => {
  // A row names just what differs from the first one: one wrong PIN, nobody who holds the login,
  // and the maker for which the login ends.
  const { pins = ['wrong-5678'], loginHolders = 0, maker = 'Yubico', endsLogin } = row;
  const token = manager.getToken('ETOKEN-0');
  // The token is logged in before the window opens, so the last line can tell whether closing has
  // ended that login.
  await token.login(UserType.USER, PIN);
  token.loginHolders = loginHolders;
  token.slotInfo.manufacturerID = maker;
  // Made anew, because the slot info has just been changed.
  token.hash = token.calcHash();
  const { crypto, tokenInfo, id } = token;
  const refusal = new Pkcs11Error(CKR.PIN_INCORRECT, 'C_Login');
  // Refuses whatever is typed, so the test doesn't use up tries of the card.
  vi.spyOn(crypto!, 'contexSpecificLogin').mockRejectedValue(refusal);
  const use = PINDialog.loginPinPad(crypto!.session, UserType.CONTEXT_SPECIFIC, tokenInfo, id);
  const window = await nextWindow();
  for (const pin of pins) type(window, pin);
  // Waits for one answer per PIN. Otherwise the window would close during a check, which is
  // another case.
  await vi.waitFor(() => expect(window.sent).toHaveLength(pins.length));
  window.close();
  // True in all rows, so the return value doesn't tell whether the login has ended. That shows in
  // loginUser.
  expect(await use).toBe(true);
  expect(token.loginUser).toBe(endsLogin ? UserType.UNKNOWN : UserType.USER);
});

it('PIN windows of several tokens come to the front together, and close together', async () => {
  const other = makeReader('other', ['Card C']);
  other.insert('Card C');
  // Two libraries, and so two tokens whose windows can be open at the same time.
  configure(keyStore('ETOKEN', reader.library), keyStore('OTHER', other.library));
  await manager.start();
  const logins = ['ETOKEN-0', 'OTHER-0'].map((id) => manager.getToken(id).login(UserType.USER, ''));
  const areFocused = () => desktop.openWindows.map(({ isFocused }) => isFocused);
  await vi.waitFor(() => expect(areFocused()).toEqual([true, true]));
  // Takes the focus from both, so that the next check proves the work of the hook and not the
  // state from opening.
  for (const window of desktop.openWindows) window.isFocused = false;
  certOpsHooks.showPinWindows();
  expect(areFocused()).toEqual([true, true]);
  for (const closeWindow of AppContext.getInstance().windowsToClose) closeWindow();
  expect(desktop.openWindows).toEqual([]);
  // How these logins end isn't the point here. They are just awaited, so that none runs on into
  // the next test.
  await Promise.allSettled(logins);
});

describe('No PIN window opens', () => {
  it('before the call that runs on the card has ended', async () => {
    const { lib } = manager.getToken('ETOKEN-0');
    const events: string[] = [];
    const makeKey = async () => {
      // The promise version from Node, imported above in place of the global function. It holds
      // the card's library for 200 ms.
      await setTimeout(200);
      events.push('made');
    };
    const making = runCall(lib, makeKey);
    // Asked while the call is running, so the window has to wait. Opened too early, it would put
    // 'opened' first in the list.
    const login = ask({ kind: 'client' });
    const window = await nextWindow();
    events.push('opened');
    window.close();
    await Promise.all([making, login]);
    expect(events).toEqual(['made', 'opened']);
  });

  it('for a page that is closed by the time of its turn', async () => {
    const page = new AbortController();
    const first = ask({ kind: 'client' });
    // Waits behind the first login, whose window is open. Its page goes before its turn comes.
    const second = ask({ kind: 'client', gone: page.signal });
    const window = await nextWindow();
    page.abort();
    type(window, PIN);
    expect((await first).success).toBe(true);
    // Without this logout the token would still be logged in, and the next request would need no
    // window anyway.
    await manager.logout('ETOKEN-0', UserType.USER);
    expect(await ask({ kind: 'client', gone: page.signal })).toEqual(CANCELED);
    // The wording is left open here. What counts is that it fails and that the number of windows
    // stays at one.
    expect(await second).toMatchObject({ success: false });
    expect(desktop.windows).toHaveLength(1);
  });

  it('for what had asked before the user refused, but for a later request and for what he asks himself', async () => {
    // Five requests of clients and one of the user wait together. The first refusal answers all
    // five, while the user's own request still opens a window: two windows for six requests.
    const waiting = Array.from({ length: 5 }, () => ask({ kind: 'client' }));
    const own = ask({ kind: 'user' });
    (await nextWindow()).close();
    expect(await Promise.all(waiting)).toEqual(Array(5).fill(CANCELED));
    (await nextWindow()).close();
    expect(await own).toEqual(CANCELED);
    expect(desktop.windows).toHaveLength(2);

    // The refusal covers what was waiting at that moment. A request made after it gets a window
    // again.
    const later = ask({ kind: 'client' });
    type(await nextWindow(), PIN);
    expect(await later).toEqual({ success: true, error: '' });
  });

  it.each([
    { name: 'one refusal', end: (window: RecordingWindow) => type(window, ''), outcome: CANCELED },
    { name: 'nobody', end: () => vi.advanceTimersByTime(HOUR_MS), outcome: UNANSWERED },
  ])('a second time in a check that has met $name', async ({ end, outcome }) => {
    // The three logins share one run of the check, which remembers how the first window ended. The
    // second and third get the same outcome without a window.
    const check = runFor({ kind: 'schedule' }, async () => {
      const results = [];
      for (let lost = 0; lost < 3; lost++) results.push(await manager.login('ETOKEN-0', UserType.USER, ''));
      return results;
    });
    end(await nextWindow());
    expect(await check).toEqual(Array(3).fill(outcome));
    expect(desktop.windows).toHaveLength(1);
  });
});

it('A PIN window logs in for the work that waits, whoever else has logged in meanwhile', async () => {
  const work = manager.getToken('ETOKEN-0').loginByPinPad('enroll');
  const window = await nextWindow();
  // With the PIN given, this login goes past the open window and changes who is logged in while
  // the work still waits.
  expect(await manager.login('ETOKEN-0', UserType.SO, SO_PIN)).toMatchObject({ success: true });
  await type(window, PIN);
  expect(await work).toEqual({ success: true, error: '' });
  // The user has taken the place of the SO, because the work was waiting for a login of the user.
  expect(manager.getToken('ETOKEN-0').loginUser).toBe(UserType.USER);
});

it('PIN windows of the same token ask for one login', async () => {
  const works = [manager.getToken('ETOKEN-0').loginByPinPad('enroll'), ask({ kind: 'client' })];
  // The two ways of asking don't share a window, but one PIN typed into the second serves both and
  // closes both.
  await vi.waitFor(() => expect(desktop.openWindows).toHaveLength(2));
  type(desktop.openWindows[1]!, PIN);
  expect(await Promise.all(works)).toEqual(Array(2).fill({ success: true, error: '' }));
  expect(desktop.openWindows).toEqual([]);
});

it('A locked PIN opens no window for a check, and everybody learns what helps', async () => {
  // The tenth wrong PIN locks it.
  for (let tries = 1; tries <= 10; tries++) await manager.login('ETOKEN-0', UserType.USER, 'wrong-5678');
  const locked = {
    success: false,
    error: expect.stringMatching(/^The PIN of "Card A" is locked\. .*"Reset PIN"\.$/),
  };
  // A scheduled check gets the advice as its error at once, since nobody may be there to read a
  // window.
  expect(await ask({ kind: 'schedule' })).toEqual(locked);
  expect(desktop.windows).toEqual([]);
  const login = ask({ kind: 'client' });
  const window = await nextWindow();
  // One load, which already carries the message: the window never asks for a PIN. The login then
  // fails with the same text instead of the one for a cancelled login.
  await vi.waitFor(() => expect(window.loads).toMatchObject([{ lockedMsg: locked.error }]));
  window.close();
  expect(await login).toEqual(locked);
});

it('The last try of a PIN belongs to windows that the user opens himself, and the others say so', async () => {
  const wrong = 'wrong-5678';
  // Seven wrong ones here, the eighth in the window and the ninth beside it leave one of ten.
  for (let tries = 1; tries <= 7; tries++) await manager.login('ETOKEN-0', UserType.USER, wrong);
  const lastTry = expect.stringMatching(/^Only one try is left for the PIN of "Card A"\. .*"Login token"\.$/);
  const logins = [ask({ kind: 'client' }), ask({ kind: 'client' })];
  const window = await nextWindow();
  type(window, wrong);
  await vi.waitFor(() => expect(window.sent).toHaveLength(1));
  // Another call of the page tries one beside the window.
  await manager
    .getToken('ETOKEN-0')
    .login(UserType.USER, wrong)
    .catch(() => undefined);
  // None of these may reach the card, or the tenth wrong PIN would lock it. Each time the window
  // loads its message again, so the count of loads goes 2, 3, 4.
  for (let word = 0; word < 3; word++) {
    type(window, wrong);
    await vi.waitFor(() => expect(window.loads).toHaveLength(word + 2));
    expect(window.loads.at(-1)).toMatchObject({ lockedMsg: lastTry });
  }
  window.close();
  expect(await logins[0]).toEqual({ success: false, error: lastTry });
  expect((await logins[1])!.success).toBe(false);
  expect(await ask({ kind: 'schedule' })).toEqual({ success: false, error: lastTry });

  // The user's own window may use the last try. That it succeeds also proves that the three words
  // above have cost none.
  const own = ask({ kind: 'user' });
  type(await nextWindow(), PIN);
  expect(await own).toEqual({ success: true, error: '' });
});
