import type { Surface, SurfaceOptions } from '../surface';
import type { DesktopNotification, NotificationOptions, Tray } from '../types';
import { MacDock } from './dock';
import { MacNotifications } from './notifications';
import { ScreenProcess } from './screen-process';
import { StatusItemTray } from './tray';

/** macOS is reached through one process of its own JavaScript for Automation. */
export class MacSurface implements Surface {
  readonly dock: MacDock;
  private readonly screen: ScreenProcess;
  private readonly notifications: MacNotifications;

  constructor(private readonly options: Pick<SurfaceOptions, 'log' | 'quit' | 'activate'>) {
    this.screen = new ScreenProcess(options);
    this.screen.on('activate', options.activate);
    this.dock = new MacDock(this.screen, options.quit);
    this.notifications = new MacNotifications(this.screen);
  }

  createTray(imagePath: string): Tray {
    return new StatusItemTray(this.screen, imagePath, this.options.quit);
  }

  createNotification(options: NotificationOptions): DesktopNotification {
    return this.notifications.create(options);
  }

  async watchTheme(onChange: (isDark: boolean) => void): Promise<void> {
    this.screen.on('colours', onChange);
    this.screen.keep('watchColours', {});
  }

  close(): void {
    this.screen.close();
  }
}
