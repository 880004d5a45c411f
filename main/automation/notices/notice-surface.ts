import type { WindowMessage } from '../../../common/ipc-message';

/** Where notices and actions reach the user. */
export interface NoticeSurface {
  sendToWindows(message: WindowMessage): Promise<void>;
  /** Opens the dashboard if needed and brings it to the front. Fails when no window opens. */
  openDashboard(): Promise<void>;
  /** The tray icon and the badge follow the number of unread notices. */
  updateTrayIcon(): Promise<void>;
  updateBadge(): Promise<void>;
  /** The folder of the images, with a separator at its end. */
  imageFolder: string;
  /** The image in message boxes. */
  iconPath: string;
  /** The version of a component that ships with the program. */
  getPackagedVersion(component: string): Promise<string>;
}

export let noticeSurface: NoticeSurface;

/** Called once at start. */
export function connectNoticeSurface(surface: NoticeSurface): void {
  noticeSurface = surface;
}
