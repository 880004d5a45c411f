import type { DesktopLog, DesktopNotification, Dock, NotificationOptions, Tray } from './types';

/** The places where the system itself shows something of the program. Each system has a form of its own. */
export interface Surface {
  createTray(imagePath: string): Tray;
  createNotification(options: NotificationOptions): DesktopNotification;
  /** Tells at once and at each change whether the system uses dark colours. */
  watchTheme(onChange: (isDark: boolean) => void): Promise<void>;
  readonly dock?: Dock;
  close(): void;
}

export interface SurfaceOptions {
  /** The product's name. */
  name: string;
  log: DesktopLog;
  /** The user has chosen the menu's last entry, or the system ends the session. */
  quit(): void;
}
