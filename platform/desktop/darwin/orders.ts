import type { MenuEntry } from '../menu-entries';

/** What the program and ./screen.js tell each other: on each line a JSON list of a name and what belongs to it. */

/** These hold until the next one of the same name. */
export interface StandingOrders {
  showTray: { imagePath: string; toolTip: string };
  showDock: { isVisible: boolean; imagePath?: string; badge: string; entries: MenuEntry[] };
  watchColours: object;
}

export interface SingleOrders {
  openTrayMenu: { entries: MenuEntry[] };
  showNotice: { id: string; title: string; body: string; action?: string; isSilent: boolean };
  removeNotice: { id: string };
}

export interface ScreenEvents {
  /** The first one. */
  ready: [];
  trayClick: [];
  trayEntry: [id: number];
  dockEntry: [id: number];
  /** A click on the program's icon in the dock. */
  activate: [];
  noticeClick: [id: string];
  noticeAction: [id: string];
  /** At once and at each change. */
  colours: [isDark: boolean];
  failure: [order: string, reason: string, noticeId: string | null];
}

export type ScreenEvent = {
  [Name in keyof ScreenEvents]: [name: Name, ...details: ScreenEvents[Name]];
}[keyof ScreenEvents];
