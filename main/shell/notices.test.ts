/*
 * Drives one notice store from its outer ends: tray image and dock badge, the requests of a
 * window, addresses of the own scheme and the local API. A recording desktop keeps what would have
 * been shown, so that the tests can read it back. Store, context and desktop live as long as the
 * file does. The store and the replaced execute are reset before each test, but the desktop's
 * record isn't, so a new test that shows system notifications would upset the count of one below.
 */
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, it, vi } from 'vitest';
import { ActionType } from '../../common/enums';
import { Notice } from '../../common/notice';
import type { Result } from '../../common/result';
import { useDesktop } from '../../platform/desktop';
import { RecordingDesktop, RecordingDock } from '../../platform/desktop/fixture/recording';
import { ActionFactory } from '../automation/actions/action-factory';
import { RetryJobAction } from '../automation/actions/retry-job-action';
import { NotifyManager } from '../automation/notices/notify-manager';
import { verifierOf } from '../automation/notices/toast';
import { CACHE_DIR } from '../core/context-utils';
import { notices } from '../core/notices';
import { APIHandler } from '../localapi/api-handler';
import { AppContext } from './app-context';
import { connectNoticeStore } from './connect-notices';
import { customUriCall } from './custom-uri';
import { IPCHandleNotice } from './requests/notice';

/** How notices reach the tray, the windows and the system, and how the user answers there. */

vi.stubEnv('NODE_ENV', 'development');
vi.stubEnv('HKW_PLATFORM', 'mac');
const desktop = new RecordingDesktop();
desktop.dock = new RecordingDock();
// The recording desktop has to be in place before the tests create the tray and post notices, for
// they look for the results there.
useDesktop(desktop);
connectNoticeStore();
AppContext.getInstance().activated = true;

const store = NotifyManager.getInstance();
const context = AppContext.getInstance();
/**
 * For effects that no promise reports: it looks every 5 ms and gives up after 10 seconds.
 */
const eventually = (check: () => unknown) => vi.waitFor(check, { timeout: 10_000, interval: 5 });
const execute = vi.fn<() => Promise<Result>>();
// A real action whose own execute hides that of its class, so that a test decides the outcome and
// no job is run.
ActionFactory.register(ActionType.RetryJobAction, () => Object.assign(new RetryJobAction(), { execute }));

beforeEach(async () => {
  await store.clearAll();
  // The reset also drops a result that a test has queued but not used. Without a new default,
  // execute would return undefined.
  execute.mockReset().mockResolvedValue({ success: true, error: '' });
});

const add = (id: string, createdAt: number) =>
  store.notify(Object.assign(Notice.create({}), { id, createdAt }));
/**
 * Runs the handler of the request directly, with no window and no message between processes.
 */
const ask = (parameter: object) =>
  new IPCHandleNotice({ from: 'Dashboard', parameter: { type: 'Notice', ...parameter } }).execute();

it('the tray icon and the dock tell of unread ones', async () => {
  context.createTray(() => []);
  const image = () => desktop.trays[0]!.image.split('/').at(-1);
  // Called by hand, so that the test needn't wait for the next turn of the clock.
  await store.periodic();
  expect([image(), desktop.dock!.badgeCount]).toEqual(['IconTemplate.png', 0]);
  await add('a', 1);
  await add('b', 2);
  await store.periodic();
  expect([image(), desktop.dock!.badgeCount]).toEqual(['IconWithBadgeBlack.png', 2]);
  desktop.isDark = true;
  // The change of theme alone must renew the image, without a call of periodic.
  desktop.emit('theme-changed');
  await eventually(() => expect(image()).toBe('IconWithBadgeWhite.png'));
  // Without a list, it marks all notices as read.
  await ask({ event: 'SetRead' });
  await store.periodic();
  expect([image(), desktop.dock!.badgeCount]).toEqual(['IconTemplate.png', 0]);
});

it('a window reads them and marks them as read', async () => {
  // The index serves as the time of creation, so c with 2 is the newest and comes first in the
  // full list.
  for (const [index, id] of ['a', 'b', 'c'].entries()) await add(id, index);
  const read = async (parameter = {}) =>
    ((await ask({ event: 'Get', ...parameter })).data as Notice[]).map(({ id, isRead }) => `${id} ${isRead}`);
  expect(await read()).toEqual(['c false', 'b false', 'a false']);
  // A mark without isRead means read, and the unknown x is passed over without failing the rest.
  // The next request shows that a mark can also be taken back.
  await ask({ event: 'SetRead', notices: [{ id: 'a' }, { id: 'x' }, { id: 'b', isRead: true }] });
  await ask({ event: 'SetRead', notices: [{ id: 'b', isRead: false }] });
  // With a list, the answer follows the order of the request, not the age, and leaves out x.
  expect(await read({ notices: [{ id: 'a' }, { id: 'x' }, { id: 'b' }] })).toEqual(['a true', 'b false']);
  // No list at all, an entry that is null, and an id that is a number: each yields a failed result
  // instead of an exception.
  for (const marks of [5, [null], [{ id: 5 }]]) {
    expect(await ask({ event: 'SetRead', notices: marks })).toMatchObject({ success: false });
  }
  await ask({ event: 'SetRead' });
  expect(await read()).toEqual(['c true', 'b true', 'a true']);
  await expect(ask({ event: 'Updated' })).rejects.toThrow("Event type 'Updated' is only used");
});

it('an address of the own scheme runs an action only with the proof that the program made it', async () => {
  notices.post(Object.assign(notices.createAction(ActionType.RetryJobAction), { id: 'a', os: true }));
  await eventually(() => expect(desktop.notifications).toHaveLength(1));
  const call = (verifier: string, event: string) =>
    customUriCall(`hvkeyward:/notification/?actionVerifier=${verifier}&id=a&event=${event}`);
  // Three calls that must not run the action: one without proof, one with the proof for another
  // id, and one with the right proof but an unknown event.
  await customUriCall('hvkeyward:/notification/?id=a&event=action');
  await call(verifierOf('b'), 'action');
  await call(verifierOf('a'), 'other');
  expect(execute).not.toHaveBeenCalled();
  await call(verifierOf('a'), 'action');
  // The same address a second time finds the action done, so execute stays at one call.
  await call(verifierOf('a'), 'action');
  expect(execute).toHaveBeenCalledOnce();
  expect(desktop.notifications[0]!.isOpen).toBe(false);
});

it('the proof outlives a restart, and no other user can make it', async () => {
  const proofAfterStart = async () => {
    // A fresh import has none of the module's memory, as after a start of the program. An equal
    // proof must therefore come from what lies on the disk.
    vi.resetModules();
    return (await import('../automation/notices/toast')).verifierOf('a');
  };
  expect(await proofAfterStart()).toBe(verifierOf('a'));
  // Without this file the next start has to yield another proof for the same id.
  rmSync(join(CACHE_DIR, 'noticeSecret'));
  expect(await proofAfterStart()).not.toBe(verifierOf('a'));
});

it('the command set lists and runs their actions', async () => {
  const run = (parameter?: object) => APIHandler.getInstance().handle('/api/v1/action', parameter);
  expect(await run()).toMatchObject({ success: false, error: 'Action not found' });
  // A notice without an action isn't found here, although the store holds it.
  await add('plain', 1);
  expect(await run({ id: 'plain' })).toMatchObject({ success: false, error: 'Action not found' });
  notices.post(Object.assign(notices.createAction(ActionType.RetryJobAction), { id: 'a' }));
  expect(await run()).toMatchObject({
    success: true,
    actions: [{ id: 'a', titleId: 'action.title.retry-job' }],
  });
  // An action that fails stays and can be run again. The success after it takes it away, so the
  // third call finds nothing.
  execute.mockResolvedValueOnce({ success: false, error: 'No network' });
  expect(await run({ id: 'a' })).toMatchObject({ success: false, error: 'No network' });
  expect(await run({ id: 'a' })).toMatchObject({ success: true });
  expect(await run({ id: 'a' })).toMatchObject({ success: false, error: 'Action not found' });
});
