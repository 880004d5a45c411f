import type { NativeWindow, Surface, SurfaceOptions } from '../surface';
import type { DesktopNotification, NotificationOptions, Tray } from '../types';
import { ToastNotifications } from './notifications';
import { SystemThread } from './system-thread';
import type { ThreadEvent } from './thread-messages';
import { WindowsTray } from './tray';

export class WindowsSurface implements Surface {
  private readonly notifications: ToastNotifications;
  private thread: SystemThread | undefined;
  private tray: WindowsTray | undefined;

  constructor(private readonly options: SurfaceOptions) {
    this.notifications = new ToastNotifications(options.name, options.appId, async (title, body) =>
      Boolean(await this.startThread().ask({ kind: 'balloon', title, body })),
    );
  }

  createTray(imagePath: string): Tray {
    const { log, quit } = this.options;
    this.tray = new WindowsTray(this.startThread(), { imagePath, log, quit });
    return this.tray;
  }

  createNotification(options: NotificationOptions): DesktopNotification {
    return this.notifications.create(options);
  }

  /** The program's images on Windows suit light and dark colours. */
  async watchTheme(): Promise<void> {}

  setOverlayIcon(window: NativeWindow, imagePath: string | undefined, description: string): void {
    this.startThread()
      .ask({ kind: 'overlay', ...window, imagePath, description })
      .catch((error) => this.options.log.debug(`The taskbar shows no badge: ${error.message}`));
  }

  /** Windows lets no program to the front with which the user isn't working, but its windows may lie above the others. */
  async keepAbove(window: NativeWindow, isAbove: boolean): Promise<boolean> {
    return Boolean(await this.startThread().ask({ kind: 'above', ...window, isAbove }));
  }

  async close(): Promise<void> {
    await this.notifications.close();
    this.thread?.close();
  }

  private startThread(): SystemThread {
    const { name, appId, log, systemThread } = this.options;
    this.thread ??= new SystemThread({
      name,
      appId,
      log,
      script: systemThread,
      onEvent: (event) => this.onEvent(event),
    });
    return this.thread;
  }

  private onEvent(event: ThreadEvent): void {
    switch (event) {
      case 'click':
        this.tray?.emit('click');
        break;
      case 'context-menu':
        this.tray?.popUpContextMenu();
        break;
      case 'balloon-click':
        this.notifications.clickBalloon();
        break;
      case 'taskbar':
        this.tray?.update();
        break;
      case 'session-end':
        this.options.quit();
    }
  }
}
