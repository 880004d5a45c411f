import type { DesktopNotification, DesktopOptions, Dock, NotificationOptions, Tray } from './types';

/** The places where the system itself shows something of the program. Each system has a form of its own. */
export interface Surface {
  createTray(imagePath: string): Tray;
  createNotification(options: NotificationOptions): DesktopNotification;
  /** Only where people see no notice before they have allowed them. It needs no browser. */
  showBox?(text: Pick<NotificationOptions, 'title' | 'body'>): void;
  /** Tells at once and at each change whether the system uses dark colours. */
  watchTheme(onChange: (isDark: boolean) => void): Promise<void>;
  readonly dock?: Dock;
  /** Windows: a small image on the taskbar button of a browser's window. */
  setOverlayIcon?(window: NativeWindow, imagePath: string | undefined, description: string): void;
  /** Keeps a browser's window above all others, or no longer. False while the system knows of no such window. */
  keepAbove?(window: NativeWindow, isAbove: boolean): Promise<boolean>;
  /** Resolves when nothing of the program is left on the screen. */
  close(): void | Promise<void>;
}

/** A window as the system knows it. */
export interface NativeWindow {
  processId: number;
  title: string;
}

export interface SurfaceOptions extends Pick<DesktopOptions, 'name' | 'appId' | 'systemThread' | 'log'> {
  /** The user has chosen the menu's last entry, or the system ends the session. */
  quit(): void;
  /** The user has clicked on the program's icon in the dock. */
  activate(): void;
}
