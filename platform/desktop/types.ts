import type { InvokeChannel, Pushes, ReceiveChannel, SendChannel } from '../../common/channels';

/**
 * What the program expects of a desktop: its own life as an application, windows, message boxes, tray,
 * notifications, its URI scheme and the system's browser. `desktop()` in ./index gives the one in use.
 */
export interface Desktop extends EventSource<ApplicationEvents> {
  readonly isReady: boolean;
  /** Ends the load sequence: fires "ready". From here on signals of the system quit the program in order. */
  start(): void;
  /**
   * True when this is the user's only running instance. Otherwise the running one has received this command
   * line as its "second-instance" event. A process that the system started for an address alone ends with that.
   */
  requestSingleInstanceLock(data?: unknown): Promise<boolean>;
  /** Fires "before-quit", closes the windows, waits (some seconds at most) for "will-quit", then fires "quit". */
  quit(): void;
  /** Ends the process at once. No window stays behind. */
  exit(code: number): never;

  /**
   * Has the system open these addresses and files with this program. False when the system, asked afterwards, names
   * another program for the addresses, or none.
   */
  registerOpener(opens: Openables): Promise<boolean>;
  /** Has the program started at each login of the user. */
  openAtLogin(): Promise<void>;

  /** The window appears with its first `load`. */
  openWindow(options: WindowOptions): DesktopWindow;
  /** The user's keys go to one of the program's dialogs. */
  readonly isDialogFocused: boolean;
  /** One-way messages of all windows on a channel. Returns the function that removes the listener. */
  listen(channel: SendChannel | 'netstat', listener: MessageListener): () => void;
  /** The one handler of a channel's invocations. What it throws fails the invocation with the error's message. */
  handle(channel: InvokeChannel, handler: InvocationHandler): void;

  /** Works before "ready" too. Resolves when the user has closed the box. */
  showErrorBox(title: string, text: string): Promise<void>;
  /** Resolves to the index of the button pressed; closing the box by its frame counts as its last button. */
  showMessageBox(options: MessageBoxOptions): Promise<number>;

  createTray(imagePath: string): Tray;
  createNotification(options: NotificationOptions): DesktopNotification;
  /** Opens an address in the user's default browser. Fails with a text when that can't be done. */
  openExternal(url: string): Promise<void>;
  /** The system uses dark colours. */
  readonly isDark: boolean;
  /** Only where the system has a dock that belongs to the program. */
  readonly dock?: Dock;
}

export interface Openables {
  /** Of the addresses, for instance "hvkeyward". */
  scheme: string;
  /** Of the files, for instance "smpb". */
  extension: string;
  /** macOS: what opens when the user starts the program's application himself. */
  startAddress: string;
}

export interface EventSource<Events extends EventMap<Events>> {
  /** Returns the function that removes the listener. */
  on<Name extends keyof Events>(name: Name, listener: (...args: Events[Name]) => unknown): () => void;
}

export type EventMap<Events> = { [Name in keyof Events]: unknown[] };

export interface ApplicationEvents {
  ready: [];
  activate: [];
  'window-all-closed': [];
  'before-quit': [];
  /** The quit waits for the promises that the listeners return. */
  'will-quit': [];
  quit: [];
  /** Never comes before "ready". */
  'second-instance': [argv: string[], workingFolder: string, data: unknown];
  'open-url': [url: string];
  'open-file': [path: string];
  'render-process-gone': [window: DesktopWindow, details: ProcessGoneDetails];
  'child-process-gone': [details: ProcessGoneDetails];
  /** `isDark` has changed. */
  'theme-changed': [];
}

export interface ProcessGoneDetails {
  reason: string;
}

export interface WindowOptions {
  /** Belongs to the program: a change by the page is put back. */
  title: string;
  /** The size it opens with is also its smallest. */
  width: number;
  height: number;
  /** Path of an image. */
  icon?: string;
  /** A fixed size, no minimising, and above the other windows where the system can do that. */
  dialog?: boolean;
  devTools?: boolean;
}

export interface WindowEvents {
  /** The user has gone there. The program's own `focus()` counts only where no dialog keeps the keyboard. */
  focus: [];
  /** The first page has loaded. */
  'ready-to-show': [];
  /** The window is gone, by whatever cause: `close()`, the page, the frame, or a browser that ended. */
  closed: [];
  'render-process-gone': [details: ProcessGoneDetails];
}

export interface DesktopWindow extends EventSource<WindowEvents> {
  readonly isDestroyed: boolean;
  readonly isFocused: boolean;
  /** The address of the page, for the log. */
  readonly address: string;
  /**
   * Shows the windows' common page with these query parameters and resolves when it has loaded. When no window
   * can be opened, the reason is logged and the window closes.
   */
  load(query?: Record<string, string>): Promise<void>;
  send<Channel extends ReceiveChannel>(channel: Channel, ...args: Pushes[Channel]): void;
  close(): void;
  /**
   * Brings the window to the front with the focus, restored if minimised. An open dialog or message box keeps the focus
   * unless the user works in this window, or it is a dialog too.
   */
  focus(): void;
  setTitle(title: string): void;
  /** Also the smallest size from now on. */
  setSize(width: number, height: number): void;
  center(): void;
  openDevTools(): void;
  /** Windows: a small image on the taskbar button; none removes it. */
  setOverlayIcon(imagePath: string | undefined, description: string): void;
}

export type MessageListener = (data: unknown, sender: DesktopWindow) => unknown;
export type InvocationHandler = (data: unknown, sender: DesktopWindow) => unknown;

export interface MessageBoxOptions {
  type: 'info' | 'warning' | 'error';
  title: string;
  message: string;
  detail?: string;
  /** "OK" alone when absent. */
  buttons?: string[];
  /** Path of an image. */
  icon?: string;
  /** After so long the box closes by itself, and the answer is -1. */
  limitMs?: number;
}

export type MenuItem =
  | { type: 'item'; label: string; click: () => unknown }
  | { type: 'checkbox'; label: string; checked: boolean; enabled?: boolean; click: () => unknown }
  | { type: 'submenu'; label: string; items: MenuItem[] }
  | { type: 'separator' }
  | { type: 'quit'; label: string };

export type Menu = MenuItem[];

export interface Tray extends EventSource<{ click: [] }> {
  setImage(path: string): void;
  setToolTip(text: string): void;
  setContextMenu(menu: Menu): void;
  popUpContextMenu(): void;
}

export interface NotificationOptions {
  title: string;
  body: string;
  silent?: boolean;
  /** The text of the one button. */
  action?: string;
  /** Windows: the toast document, which stands for all the rest. */
  toastXml?: string;
}

export interface NotificationEvents {
  action: [];
  click: [];
  close: [];
  failed: [reason: string];
}

export interface DesktopNotification extends EventSource<NotificationEvents> {
  /** Can be called again on the same notification. */
  show(): void;
  close(): void;
}

export interface Dock {
  show(): void;
  hide(): void;
  setMenu(menu: Menu): void;
  setIcon(imagePath: string): void;
  /** 0 removes the badge. */
  setBadgeCount(count: number): void;
}

/** Where the desktop layer reports; a module logger of the program fits. */
export interface DesktopLog {
  error(message: string): void;
  warn(message: string): void;
  info(message: string): void;
  debug(message: string): void;
}

/** What the desktop in ./system-desktop is told about the program. */
export interface DesktopOptions {
  /** Product name: heads the tray, the notifications and the system's entries for this program. */
  name: string;
  /** The program's identity towards Windows. */
  appId: string;
  /** The application home: instance lock and browser profile lie below it. */
  home: string;
  /** Folder of the built windows; every path without a file extension gives its index.html. */
  pages: string;
  /** The built bridge script. */
  bridgeScript: string;
  /** The built script of the thread that Windows reports to. */
  systemThread: string;
  log: DesktopLog;
  /** What the user is told when no installed browser can show the windows. */
  explainMissingBrowser(): Pick<NotificationOptions, 'title' | 'body'>;
  /** What the user is told when a file that a window made could not be saved. */
  explainUnsavedFile(name: string): Pick<NotificationOptions, 'title' | 'body'>;
  /** Variables that the program needs when the system starts it, at login or for a URI. */
  environment?: Record<string, string>;
  /** Development and tests: lets ordinary clients attach to the windows through a local port. */
  devTools?: boolean;
  /** Development and tests: the windows count as online on a machine that has only loopback. */
  assumeOnline?: boolean;
}
