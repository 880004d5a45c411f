/*
 * Runs the shared surface contract against BusSurface on a played desktop. The fixture machine
 * starts first, then a panel that stands in for the person at the tray, and a notification service
 * exported on the session bus, whose visible notices the contract reads back.
 */
import dbus from 'dbus-next';
import { vi } from 'vitest';
import { NOTIFICATIONS, NotificationService } from '../../../testbed/world/notification-service';
import { startPanel } from '../../../testbed/world/tray-panel';
import { startMachine } from '../fixture/machine';
import { testSurface } from '../fixture/surface-contract';
import { BusSurface } from './surface';

/** Linux desktops, as the test plays one. */
const log = { error: vi.fn(), warn: vi.fn(), info: vi.fn(), debug: vi.fn() };

testSurface(async (quit) => {
  const machine = await startMachine();
  const panel = await startPanel();
  const system = dbus.sessionBus();
  const service = new NotificationService(NOTIFICATIONS);
  system.export('/org/freedesktop/Notifications', service);
  // The name is held before the surface exists, so its first notification already finds a service.
  await system.requestName(NOTIFICATIONS, 0);
  const options = { name: 'Test program', appId: '', systemThread: '', log, quit, activate: vi.fn() };
  const surface = new BusSurface(options);
  return {
    surface,
    person: {
      readMenu: panel.read,
      choose: panel.choose,
      readNotices: async () => service.visible,
    },
    async close() {
      surface.close();
      panel.close();
      system.disconnect();
      await machine.stop();
    },
  };
});
