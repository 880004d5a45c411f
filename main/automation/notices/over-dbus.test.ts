import dbus, { type MessageBus } from 'dbus-next';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { ActionType } from '../../../common/enums';
import { Notice } from '../../../common/notice';
import { useDesktop } from '../../../platform/desktop';
import { BusNotifications } from '../../../platform/desktop/dbus/notifications';
import { SessionBus } from '../../../platform/desktop/dbus/session-bus';
import { type Machine, startMachine } from '../../../platform/desktop/fixture/machine';
import { RecordingDesktop } from '../../../platform/desktop/fixture/recording';
import type { DesktopNotification, NotificationOptions } from '../../../platform/desktop/types';
import { NOTIFICATIONS, NotificationService } from '../../../testbed/world/notification-service';
import { registerActions } from '../actions';
import { ActionFactory } from '../actions/action-factory';
import { JobManager } from '../job-manager';
import { surface } from './notice-surface.fixture';
import { NotifyManager } from './notify-manager';

/** A notice on its way to the user and back, with the desktop's own notifications. */

const service = new NotificationService(NOTIFICATIONS);
const bus = new SessionBus();
const { openDashboard } = surface;
const store = NotifyManager.getInstance();
/**
 * Signals cross the bus asynchronously, so an expectation is tried again every 20 ms and fails
 * only after 10 seconds.
 */
const eventually = (check: () => unknown) => vi.waitFor(check, { timeout: 10_000, interval: 20 });
let machine: Machine;
let system: MessageBus;

beforeAll(async () => {
  machine = await startMachine();
  system = dbus.sessionBus();
  // An `error` event without a listener would be thrown and end the test process.
  system.on('error', () => undefined);
  // Exported before the name is requested, so whoever finds the name on the bus also finds the
  // object.
  system.export('/org/freedesktop/Notifications', service);
  await system.requestName(NOTIFICATIONS, 0);
  vi.stubEnv('NODE_ENV', 'development');
  vi.stubEnv('HKW_PLATFORM', 'mac');
  const onBus = new BusNotifications(bus, 'Test program');
  useDesktop(
    Object.assign(new RecordingDesktop(), {
      createNotification: (options: NotificationOptions): DesktopNotification => onBus.create(options),
    }),
  );
  registerActions();
});

afterAll(async () => {
  bus.close();
  system.disconnect();
  await machine.stop();
});

it('arrives with its button, which does what it says, once', async () => {
  const check = vi.fn(async () => {});
  JobManager.getInstance().register('RenewCheck', check);
  // Without `os` no notification would be sent, nor would an answer to it be heeded.
  const action = Object.assign(ActionFactory.create(ActionType.RetryJobAction), {
    messageParm: { job: 'RenewCheck', interval: 300 },
    actionParm: { jobName: 'RenewCheck' },
    os: true,
  });
  await store.notify(action);
  await eventually(() => expect(service.shown).toHaveLength(1));
  expect(service.shown[0]).toMatchObject({
    title: 'Retry failed job',
    body: expect.stringContaining('RenewCheck job failed. The system will retry in 300 seconds.'),
    actions: ['default', '', 'action', 'Retry job'],
  });

  // A click on the notification itself opens the dashboard and closes it, but the job has run 0
  // times and the 1 notice stays.
  service.ActionInvoked(1, 'default');
  await eventually(() => expect(service.visible).toEqual([]));
  expect(openDashboard).toHaveBeenCalledOnce();
  expect([check.mock.calls.length, (await store.getAll()).length]).toEqual([0, 1]);

  await store.notify(action);
  await eventually(() => expect(service.shown).toHaveLength(2));
  service.ActionInvoked(2, 'action');
  // A second press runs nothing: during the first it finds the action under way, afterwards it
  // finds no notification shown for the notice.
  service.ActionInvoked(2, 'action');
  await eventually(() => expect(service.visible).toEqual([]));
  expect(await store.getAll()).toEqual([]);

  // The click on a later notification is heard after all those on the settled one.
  await store.notify(Notice.create({ os: true }));
  await eventually(() => expect(service.shown).toHaveLength(3));
  service.ActionInvoked(3, 'default');
  await eventually(() => expect(service.visible).toEqual([]));
  expect(check).toHaveBeenCalledOnce();
});
