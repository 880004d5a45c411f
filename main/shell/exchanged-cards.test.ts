/*
 * Runs requests against cards in simulated readers and exchanges the cards at awkward moments.
 * Reader `ETOKEN` takes Card A or Card B, and `OTHER` holds Card C. Most requests go through
 * `IPCClient.invk` like those of a window, carrying the serial number of Card A. A refusal must
 * give the `EXCHANGED` text, and Card B must read the same as before the test.
 */
import { beforeEach, describe, expect, it, vi } from 'vitest';
import { UserType } from '../../common/enums';
import { useDesktop } from '../../platform/desktop';
import { RecordingDesktop } from '../../platform/desktop/fixture/recording';
import { type CardReader, makeReader } from '../../testbed/harness/card-reader';
import { configure, keyStore } from '../../testbed/harness/key-stores';
import { PIN, SO_PIN } from '../../testbed/harness/tokens';
import { TokenManager } from '../token/token-manager';
import { connectTokens } from './connect-tokens';
import { IPCClient } from './ipc-client';
import { PINDialog } from './pin-dialog';
import { registerRequests } from './requests';

/** People exchange the cards in their reader whenever they like, also while a dialog is open or a request waits. */

vi.mock(import('../../platform/cryptoki/load'), async (original) =>
  (await import('../../testbed/harness/load-from-sources')).loadFromSources(original),
);
vi.stubEnv('NODE_ENV', 'development');
vi.stubEnv('HKW_PLATFORM', 'mac');

const desktop = new RecordingDesktop();
// The recording desktop is put in place before the connections are made, so they find it rather
// than a real one.
useDesktop(desktop);
// Brings in `PINDialog` as the PIN pad, which the last test needs, while `registerRequests` lets
// `invk` find the classes that answer.
connectTokens();
registerRequests();
const manager = TokenManager.getInstance();

const NEW_PIN = '1122334455';
const EXCHANGED = 'Another token has taken its place. Nothing was changed.';

let reader: CardReader;
let other: CardReader;
let before: string[];

// The id of the task in the reader names keeps the tests apart. The function returned at the end
// is run by vitest after each test, so the next one starts with a stopped manager.
beforeEach(async ({ task }) => {
  reader = makeReader(`reader-${task.id}`, ['Card A', 'Card B']);
  other = makeReader(`other-${task.id}`, ['Card C']);
  reader.insert('Card A');
  other.insert('Card C');
  configure(keyStore('ETOKEN', reader.library), keyStore('OTHER', other.library));
  await manager.start();
  // What Card B holds while it is still outside the reader. Comparing with it later shows that a
  // request has written nothing.
  before = reader.read('Card B');
  return () => manager.stop();
});

/** What a dialog asks that was opened for card A. */
const askForCardA = (parameter: { type: string } & Record<string, unknown>) =>
  IPCClient.invk({ from: 'Dashboard', card: { tokenId: 'ETOKEN-0', serialNumber: 'Card A' }, parameter });
const command = (name: string, parameter: object) => ({
  type: 'Command',
  command: JSON.stringify({ command: `/api/v1/${name}`, parameter: { tokenId: 'ETOKEN-0', ...parameter } }),
});
const reset = () => command('resetpin', { sopin: SO_PIN, pin: NEW_PIN, label: 'Card A' });
/**
 * Commands answer with JSON text inside `data.result`, which is unpacked here. Replies without
 * data, and failed ones, are cut down to `success` and `error`, so both kinds can be compared
 * alike.
 */
const result = async (reply: ReturnType<typeof askForCardA>) => {
  const { success, error, data } = await reply;
  return success && data ? JSON.parse((data as { result: string }).result) : { success, error };
};

describe('A dialog that was opened for one card', () => {
  const requests = [
    ['resets no PIN', reset()],
    [
      'changes no PIN',
      {
        type: 'TokenCommand',
        event: 'ChangePin',
        tokenId: 'ETOKEN-0',
        userType: 'User',
        userOldPin: PIN,
        userNewPin: NEW_PIN,
      },
    ],
    [
      'makes no key',
      command('generate', { format: 'PKCS10', keyType: 'ECDSA', keySize: '256', sigAlgo: 'SHA256withECDSA' }),
    ],
    ['logs nobody in', command('login', { userType: UserType.USER, pin: PIN })],
  ] as const;

  it.each(requests)('%s on another one that has taken its place', async (_, request) => {
    reader.insert('Card B');
    // Lets the manager notice the exchange. `ETOKEN-0` now means Card B, so the token id in the
    // request still fits and only the serial number gives the exchange away.
    await manager.checkRemovableTokens();
    expect(manager.getToken('ETOKEN-0').label).toBe('Card B');
    expect(await result(askForCardA(request))).toEqual({ success: false, error: EXCHANGED });
    expect(reader.read('Card B')).toEqual(before);
    // Proves that the refused login left nobody logged in on the new card.
    expect(manager.getToken('ETOKEN-0').loginUser).toBe(UserType.UNKNOWN);
  });

  it('erases no other one either that the program has not noticed yet', async () => {
    // No `checkRemovableTokens` follows, so the manager hasn't taken in the exchange when the
    // request arrives.
    reader.insert('Card B');
    expect(await result(askForCardA(reset()))).toMatchObject({ success: false, error: EXCHANGED });
    expect(reader.read('Card B')).toEqual(before);
  });

  it('finds none in its place that bears the same label', async () => {
    // This time the manager is called directly, with the label of the card now in the reader. A
    // fitting label isn't enough while the manager still has Card A in that place.
    reader.insert('Card B');
    const nothing = { success: false, error: EXCHANGED, tokenId: '' };
    expect(await manager.resetPIN('ETOKEN-0', SO_PIN, NEW_PIN, 'Card B')).toEqual(nothing);
  });

  it('erases no other one that looks the same, unless the program has taken it in', async () => {
    // The manager is stopped before the key stores are configured anew, and `before` is read again
    // because the cards belong to another reader now.
    await manager.stop();
    reader = makeReader('twins', ['Card A', 'Card B'], {}, false);
    reader.insert('Card A');
    configure(keyStore('ETOKEN', reader.library));
    await manager.start();
    before = reader.read('Card B');
    reader.insert('Card B');
    const resetCard = () => manager.resetPIN('ETOKEN-0', SO_PIN, NEW_PIN, 'Card B');
    expect(await resetCard()).toMatchObject({ success: false, error: EXCHANGED });
    expect(reader.read('Card B')).toEqual(before);
    // The same call is refused before this line and succeeds after it: once the manager has taken
    // the new card in, resetting it is what the caller asks for.
    await manager.checkRemovableTokens();
    expect(await resetCard()).toMatchObject({ success: true, error: '' });
  });

  // The counterpart to the refusals: the same request succeeds without an exchange, so it is the
  // exchange that stops it above. Verifying the new PIN shows that the reset really reached the
  // card.
  it('resets the PIN of that card while it is there', async () => {
    expect(await result(askForCardA(reset()))).toMatchObject({ success: true, error: '' });
    expect(await manager.verifyPIN('ETOKEN-0', NEW_PIN)).toEqual({ success: true, error: '' });
  });
});

// The order matters. The login on `OTHER-0` holds its PIN window open, and the poll and the reset
// are started behind it. Only then is Card B inserted, and closing the window lets them go on. The
// poll reports the change, and the reset must notice that its card has gone.
it('A request that waits behind the PIN window of another card leaves alone what has come meanwhile', async () => {
  const login = manager.login('OTHER-0', UserType.USER, '');
  // The window appears some time after `login` is called, so the test waits for it before starting
  // what is to queue behind it.
  await vi.waitFor(() => expect([...PINDialog.windows][0]).toBeDefined());
  const poll = manager.checkRemovableTokens();
  // Started before Card B is inserted, so `IPCClient.exec` notes the places of the tokens while
  // Card A is still there.
  const waiting = result(askForCardA(reset()));
  reader.insert('Card B');
  [...PINDialog.windows][0]!.close();
  expect([await login, await poll]).toMatchObject([{ success: false }, { update: true }]);
  expect(manager.getToken('ETOKEN-0').label).toBe('Card B');
  expect(await waiting).toMatchObject({ success: false, error: EXCHANGED });
  expect(reader.read('Card B')).toEqual(before);
});
