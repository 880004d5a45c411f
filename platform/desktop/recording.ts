import type { InvokeChannel, ReceiveChannel, SendChannel } from '../../common/channels';
import { Emitter } from './events';
import { Messaging } from './messaging';
import type {
  ApplicationEvents,
  Desktop,
  DesktopNotification,
  DesktopWindow,
  Dock,
  InvocationHandler,
  Menu,
  MessageBoxOptions,
  MessageListener,
  NotificationEvents,
  NotificationOptions,
  Tray,
  WindowEvents,
  WindowOptions,
} from './types';

/** The process would have ended here. */
export class ExitError extends Error {
  constructor(readonly code: number) {
    super(`The program ended with code ${code}`);
  }
}

/** A desktop for tests: it shows nothing, keeps what it was told, and lets the test play the user. */
export class RecordingDesktop extends Emitter<ApplicationEvents> implements Desktop {
  isReady = false;
  isDark = false;
  /**
   * What the next calls meet: another instance, a system without a browser, the buttons that the user presses
   * (-1: nobody is there).
   */
  isSecondInstance = false;
  browserError: string | undefined;
  readonly answers: number[] = [];

  readonly windows: RecordingWindow[] = [];
  readonly boxes: MessageBoxOptions[] = [];
  readonly trays: RecordingTray[] = [];
  readonly notifications: RecordingNotification[] = [];
  readonly openedLinks: string[] = [];
  readonly uriSchemes: string[] = [];
  readonly fileTypes: string[] = [];
  opensAtLogin = false;
  exitCode: number | undefined;
  /** Set it to play a Mac. */
  dock?: RecordingDock;
  private readonly messaging = new Messaging();

  /** The windows that are open now. */
  get openWindows(): RecordingWindow[] {
    return this.windows.filter((window) => !window.isDestroyed);
  }

  /** A window sends a one-way message. */
  receive(channel: SendChannel | 'netstat', data: unknown, sender: DesktopWindow): void {
    this.messaging.receive(channel, data, sender);
  }

  /** A window asks; fails with the text that the window would see. */
  async invoke(channel: InvokeChannel, data?: unknown, sender = this.windows[0]!): Promise<unknown> {
    const answer = await this.messaging.invoke({ kind: 'invoke', id: 1, channel, data }, sender);
    if (answer.kind !== 'reply') throw new Error(answer.kind === 'failure' ? answer.error : answer.kind);
    return answer.value;
  }

  start(): void {
    this.isReady = true;
    this.emit('ready');
  }

  async requestSingleInstanceLock(): Promise<boolean> {
    return !this.isSecondInstance;
  }

  quit(): void {
    this.emit('before-quit');
    for (const window of this.openWindows) window.close();
    void Promise.allSettled(this.emit('will-quit')).then(() => Promise.allSettled(this.emit('quit')));
  }

  exit(code: number): never {
    this.exitCode = code;
    throw new ExitError(code);
  }

  async registerUriScheme(scheme: string): Promise<boolean> {
    this.uriSchemes.push(scheme);
    return true;
  }

  async registerFileType(extension: string): Promise<void> {
    this.fileTypes.push(extension);
  }

  async openAtLogin(): Promise<void> {
    this.opensAtLogin = true;
  }

  openWindow(options: WindowOptions): RecordingWindow {
    const window = new RecordingWindow(options);
    this.windows.push(window);
    window.on('closed', () => {
      if (this.openWindows.length === 0) this.emit('window-all-closed');
    });
    return window;
  }

  listen(channel: SendChannel | 'netstat', listener: MessageListener): () => void {
    return this.messaging.listen(channel, listener);
  }

  handle(channel: InvokeChannel, handler: InvocationHandler): void {
    this.messaging.handle(channel, handler);
  }

  async showErrorBox(title: string, text: string): Promise<void> {
    await this.showMessageBox({ type: 'error', title, message: text });
  }

  async showMessageBox(options: MessageBoxOptions): Promise<number> {
    this.boxes.push(options);
    const answer = this.answers.shift() ?? 0;
    return answer < 0 && options.limitMs === undefined ? new Promise(() => {}) : answer;
  }

  async showAboutPanel(): Promise<void> {}

  createTray(imagePath: string): RecordingTray {
    const tray = new RecordingTray(imagePath);
    this.trays.push(tray);
    return tray;
  }

  createNotification(options: NotificationOptions): RecordingNotification {
    const notification = new RecordingNotification(options);
    this.notifications.push(notification);
    return notification;
  }

  async openExternal(url: string): Promise<void> {
    if (this.browserError !== undefined) throw new Error(this.browserError);
    this.openedLinks.push(url);
  }
}

export class RecordingWindow extends Emitter<WindowEvents> implements DesktopWindow {
  isDestroyed = false;
  isFocused = false;
  title: string;
  size: [width: number, height: number];
  /** The query of each page load. */
  readonly loads: Record<string, string>[] = [];
  readonly sent: { channel: ReceiveChannel; args: unknown[] }[] = [];

  constructor(readonly options: WindowOptions) {
    super();
    this.title = options.title;
    this.size = [options.width, options.height];
  }

  get address(): string {
    return `/?${new URLSearchParams(this.loads.at(-1))}`;
  }

  async load(query: Record<string, string> = {}): Promise<void> {
    this.loads.push(query);
    if (this.loads.length === 1) {
      this.emit('ready-to-show');
      this.emit('show');
    }
    this.emit('did-finish-load');
  }

  send(channel: ReceiveChannel, ...args: unknown[]): void {
    this.sent.push({ channel, args });
  }

  close(): void {
    if (this.isDestroyed) return;
    this.isDestroyed = true;
    this.isFocused = false;
    this.emit('close');
    this.emit('closed');
  }

  focus(): void {
    this.isFocused = true;
  }

  setTitle(title: string): void {
    this.title = title;
  }

  setSize(width: number, height: number): void {
    this.size = [width, height];
  }

  center(): void {}

  openDevTools(): void {}

  setOverlayIcon(): void {}
}

/** `emit('click')` plays the user. */
export class RecordingTray extends Emitter<{ click: [] }> implements Tray {
  toolTip = '';
  menu: Menu = [];
  popUps = 0;

  constructor(public image: string) {
    super();
  }

  setImage(path: string): void {
    this.image = path;
  }

  setToolTip(text: string): void {
    this.toolTip = text;
  }

  setContextMenu(menu: Menu): void {
    this.menu = menu;
  }

  popUpContextMenu(): void {
    this.popUps++;
  }
}

/** `emit('action')` and `emit('click')` play the user. */
export class RecordingNotification extends Emitter<NotificationEvents> implements DesktopNotification {
  shown = 0;
  isOpen = false;

  constructor(readonly options: NotificationOptions) {
    super();
  }

  show(): void {
    this.shown++;
    this.isOpen = true;
  }

  close(): void {
    if (!this.isOpen) return;
    this.isOpen = false;
    this.emit('close');
  }
}

export class RecordingDock implements Dock {
  badgeCount = 0;

  show(): void {}

  hide(): void {}

  setMenu(): void {}

  setIcon(): void {}

  setBadgeCount(count: number): void {
    this.badgeCount = count;
  }
}
