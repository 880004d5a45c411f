/*
 * Gives the program its tray, notifications and theme over one shared session bus, and reaches
 * windows through an external program instead. Construction connects nothing: the first tray,
 * shown notification or theme watch opens the bus.
 */
import { spawn } from 'node:child_process';
import type { NativeWindow, Surface, SurfaceOptions } from '../surface';
import type { DesktopNotification, NotificationOptions, Tray } from '../types';
import { BusNotifications } from './notifications';
import { SessionBus } from './session-bus';
import { watchTheme } from './theme';
import { StatusNotifierTray } from './tray';

/** Linux desktops are reached over the user's D-Bus. */
export class BusSurface implements Surface {
  private readonly bus = new SessionBus();
  private readonly notifications: BusNotifications;

  constructor(private readonly options: SurfaceOptions) {
    this.notifications = new BusNotifications(this.bus, options.name);
  }

  createTray(imagePath: string): Tray {
    const { name, log, quit } = this.options;
    return new StatusNotifierTray(this.bus, log, { id: name, imagePath, quit });
  }

  createNotification(options: NotificationOptions): DesktopNotification {
    return this.notifications.create(options);
  }

  watchTheme(onChange: (isDark: boolean) => void): Promise<void> {
    return watchTheme(this.bus, onChange);
  }

  /** Many X11 desktops do it through this program. */
  keepAbove({ title }: NativeWindow, isAbove: boolean): Promise<boolean> {
    // The -F makes wmctrl compare the whole title exactly, so a window that merely contains it
    // stays as it is. Exit code 0 gives true, code 1 gives false.
    return new Promise((resolve) => {
      spawn('wmctrl', ['-F', '-r', title, '-b', isAbove ? 'add,above' : 'remove,above'], { stdio: 'ignore' })
        // Without it no other try helps either.
        .on('error', () => resolve(true))
        .on('exit', (code) => resolve(code === 0));
    });
  }

  close(): void {
    // SessionBus forgets the connection before it ends, so its loss listeners stay silent and no
    // tray starts to come back.
    this.bus.close();
  }
}
