import type { MenuEntry } from '../menu-entries';

/** What the program and the thread that stands in Windows' message loop tell each other. */

export type ThreadRequest =
  /** Puts the icon into the tray, or changes it. */
  | { kind: 'tray'; imagePath: string; toolTip: string }
  /** Shows a notice beside the icon in the tray. The answer is 0 when there is no such icon. */
  | { kind: 'balloon'; title: string; body: string }
  /** Opens a menu at the mouse. The answer is the number of the chosen entry, 0 when none was. */
  | { kind: 'menu'; entries: MenuEntry[] }
  /** Puts a small image on the taskbar button of another process's window, or removes it. */
  | { kind: 'overlay'; processId: number; title: string; imagePath?: string; description: string }
  /** Keeps another process's window above all others, or no longer. The answer is 0 when there is no such window. */
  | { kind: 'above'; processId: number; title: string; isAbove: boolean };

export type ThreadMessage =
  | { kind: 'answer'; id: number; value: number }
  | { kind: 'failure'; id: number; error: string }
  | { kind: 'event'; name: ThreadEvent };

/** On the tray icon, and by the system. A new taskbar knows nothing of the icons of the one before. */
export type ThreadEvent = 'click' | 'context-menu' | 'balloon-click' | 'taskbar' | 'session-end';

/**
 * Memory that both share, as 64-bit numbers: the thread's window once it has one, whether the thread is to end, and
 * whether it hears no more of the system. A process whose thread still does can't end.
 */
export const WINDOW = 0;
export const CLOSING = 1;
export const CLOSED = 2;
export const createState = () => new BigInt64Array(new SharedArrayBuffer(24));

export interface ThreadData {
  /** The product's name, and the program's identity towards Windows. */
  name: string;
  appId: string;
  state: BigInt64Array;
}

/** The window message that tells the thread of a new request. */
export const WM_REQUEST = 0x8001;
/** The one that ends the thread. */
export const WM_CLOSE = 0x0010;
