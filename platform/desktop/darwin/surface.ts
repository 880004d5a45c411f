import { type ChildProcess, spawn } from 'node:child_process';
import type { Surface, SurfaceOptions } from '../surface';
import type { DesktopNotification, NotificationOptions, Tray } from '../types';
import { MacDock } from './dock';
import { MacNotifications } from './notifications';
import { ScreenProcess } from './screen-process';
import boxScript from './show-box.js?raw';
import { StatusItemTray } from './tray';

/** macOS is reached through one process of its own JavaScript for Automation. */
export class MacSurface implements Surface {
  readonly dock: MacDock;
  private readonly screen: ScreenProcess;
  private readonly notifications: MacNotifications;
  private box: ChildProcess | undefined;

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

  /** In a process of its own: the other one would leave the icon's clicks unanswered until the user closes the box. */
  showBox({ title, body }: Pick<NotificationOptions, 'title' | 'body'>): void {
    // Whatever wants a window next would bring one more.
    if (this.box) return;
    const box = spawn('osascript', ['-l', 'JavaScript', '-e', boxScript, title, body], {
      stdio: 'ignore',
      // At a failed start the program ends before the user has read it.
      detached: true,
    });
    this.box = box;
    box.on('error', (error) => this.options.log.warn(`macOS shows no box: ${error.message}`));
    box.on('close', () => {
      this.box = undefined;
    });
    box.unref();
  }

  async watchTheme(onChange: (isDark: boolean) => void): Promise<void> {
    this.screen.on('colours', onChange);
    this.screen.keep('watchColours', {});
  }

  close(): void {
    this.box?.kill();
    this.screen.close();
  }
}
