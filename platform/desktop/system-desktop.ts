import { readFileSync } from 'node:fs';
import { basename, dirname, isAbsolute, join, resolve } from 'node:path';
import koffi from 'koffi';
import type { InvokeChannel, SendChannel } from '../../common/channels';
import { startFolder } from '../host';
import { Askers } from './askers';
import { Chromium } from './browser';
import { MacSurface } from './darwin/surface';
import { BusSurface } from './dbus/surface';
import { Emitter } from './events';
import { type Handover, InstanceLock } from './instance-lock';
import { MessageBoxes } from './message-box';
import { Messaging } from './messaging';
import type { Surface, SurfaceOptions } from './surface';
import { openInSystemBrowser } from './system-browser';
import { isMessenger, SystemEntries } from './system-entries';
import type {
  ApplicationEvents,
  Desktop,
  DesktopNotification,
  DesktopOptions,
  DesktopWindow,
  Dock,
  InvocationHandler,
  MessageBoxOptions,
  MessageListener,
  NotificationOptions,
  Openables,
  Tray,
  WindowOptions,
} from './types';
import { hideTools } from './win32/hidden-tools';
import { WindowsSurface } from './win32/surface';
import { BrowserWindow, type WindowHost } from './window';

/** How long a quit waits for the work of "will-quit". */
const QUIT_LIMIT_MS = 10_000;
/** By then the start is mostly over. */
const LOAD_AFTER_MS = 1_000;

const SURFACES: Partial<Record<NodeJS.Platform, new (options: SurfaceOptions) => Surface>> = {
  darwin: MacSurface,
  win32: WindowsSurface,
};

/** The desktop of the system that the program runs on, with a Chromium browser for the windows. */
export class SystemDesktop extends Emitter<ApplicationEvents> implements Desktop {
  isReady = false;
  isDark = false;
  private isQuitting = false;
  private readonly lock: InstanceLock;
  private readonly browser: Chromium;
  private readonly askers: Askers;
  private readonly boxes: MessageBoxes;
  private readonly entries: SystemEntries;
  private readonly messaging = new Messaging();
  private readonly surface: Surface;
  private readonly windows = new Set<BrowserWindow>();
  /** Second starts that came during the load sequence. */
  private readonly earlyHandovers: Handover[] = [];

  constructor(private readonly options: DesktopOptions) {
    super();
    const { home, log, name } = options;
    if (process.platform === 'win32') hideTools();
    this.lock = new InstanceLock(home, (handover) => this.onHandover(handover));
    this.browser = new Chromium({
      // Without the lock, the profile may be in use by the instance that holds it.
      profile: () => (this.lock.isHeld ? join(home, 'browser') : undefined),
      memory: join(home, 'browser.txt'),
      log,
      onSaved: (path) => this.createNotification({ title: basename(path), body: dirname(path) }).show(),
      onUnsaved: (name) => this.createNotification(options.explainUnsavedFile(name)).show(),
      onGone: () => {
        log.warn('The browser ended with windows open. It starts again with the next window.');
        this.emit('child-process-gone', { reason: 'The browser ended' });
      },
      onUnusable: () => this.explainMissingBrowser(),
      debuggingPort: options.devTools,
    });
    const command = [process.execPath, resolve(process.argv[1] ?? '')];
    this.entries = new SystemEntries({ name, command, environment: options.environment, log });
    const SystemSurface = SURFACES[process.platform] ?? BusSurface;
    this.surface = new SystemSurface({
      ...options,
      quit: () => this.quit(),
      activate: () => this.onActivate(),
    });
    this.askers = new Askers(this.surface, log);
    this.boxes = new MessageBoxes(() => this.browser.openPage(), this.askers, log);
  }

  start(): void {
    this.isReady = true;
    for (const signal of ['SIGTERM', 'SIGINT', 'SIGHUP'] as const) process.on(signal, () => this.quit());
    this.surface
      .watchTheme((isDark) => {
        if (isDark === this.isDark) return;
        this.isDark = isDark;
        this.emit('theme-changed');
      })
      .catch((error) => this.options.log.debug(`The desktop names no colours: ${error.message}`));
    this.emit('ready');
    // It takes as long to load as all the rest, and the first window would wait for it.
    setTimeout(() => void import('puppeteer-core').catch(() => undefined), LOAD_AFTER_MS).unref();
    for (const handover of this.earlyHandovers.splice(0)) this.onHandover(handover);
  }

  requestSingleInstanceLock(data?: unknown): Promise<boolean> {
    return this.lock.acquire({ argv: process.argv, workingFolder: startFolder, data });
  }

  quit(): void {
    if (this.isQuitting) return;
    this.isQuitting = true;
    void this.quitInOrder();
  }

  exit(code: number): never {
    this.browser.kill();
    // The lock itself goes with the process: who waits for it finds all written and the ports free.
    this.lock.stopListening();
    process.once('exit', endAtOnce);
    // After any other code the system's opener would try the address in web browsers.
    process.exit(isMessenger(process.argv) ? 0 : code);
  }

  registerOpener(opens: Openables): Promise<boolean> {
    return this.entries.registerOpener(opens);
  }

  openAtLogin(): Promise<void> {
    return this.entries.openAtLogin();
  }

  openWindow(options: WindowOptions): DesktopWindow {
    const window = new BrowserWindow(options, this.windowHost);
    this.windows.add(window);
    window.on('render-process-gone', (details) => this.emit('render-process-gone', window, details));
    window.on('closed', () => {
      this.windows.delete(window);
      if (this.windows.size === 0) this.emit('window-all-closed');
    });
    return window;
  }

  get isDialogFocused(): boolean {
    return [...this.windows].some(({ options, isFocused }) => options.dialog && isFocused);
  }

  listen(channel: SendChannel | 'netstat', listener: MessageListener): () => void {
    return this.messaging.listen(channel, listener);
  }

  handle(channel: InvokeChannel, handler: InvocationHandler): void {
    this.messaging.handle(channel, handler);
  }

  async showErrorBox(title: string, text: string): Promise<void> {
    await this.boxes.show({ type: 'error', title, message: text });
    // The program often ends here, and a browser that is still closing would leave its profile behind.
    await this.browser.settled();
  }

  showMessageBox(options: MessageBoxOptions): Promise<number> {
    return this.boxes.show(options);
  }

  createTray(imagePath: string): Tray {
    return this.surface.createTray(imagePath);
  }

  createNotification(options: NotificationOptions): DesktopNotification {
    return this.surface.createNotification(options);
  }

  get dock(): Dock | undefined {
    return this.surface.dock;
  }

  openExternal(url: string): Promise<void> {
    return openInSystemBrowser(url);
  }

  private get windowHost(): WindowHost {
    const { log, pages, assumeOnline = false, bridgeScript } = this.options;
    return {
      log,
      pages,
      assumeOnline,
      messaging: this.messaging,
      openPage: () => this.browser.openPage(),
      bridgeScript: () => readFileSync(bridgeScript, 'utf8'),
      openOutside: (url) => {
        this.openExternal(url).catch((error) => log.warn(`A link did not open: ${error.message}`));
      },
      askers: this.askers,
      setOverlayIcon: (...badge) => this.surface.setOverlayIcon?.(...badge),
    };
  }

  private explainMissingBrowser(): void {
    const text = this.options.explainMissingBrowser();
    if (this.surface.showBox) this.surface.showBox(text);
    else this.createNotification(text).show();
  }

  /** The system brings only the windows of the icon's own process to the front. */
  private onActivate(): void {
    this.emit('activate');
    void (this.askers.latest ?? [...this.windows].at(-1))?.raise();
  }

  private onHandover(handover: Handover): void {
    if (!this.isReady) {
      this.earlyHandovers.push(handover);
      return;
    }
    const { argv, workingFolder, data } = handover;
    const address = argv.at(-1) ?? '';
    if (process.platform !== 'darwin' || !isMessenger(argv)) {
      this.emit('second-instance', argv, workingFolder, data);
    } else if (isAbsolute(address)) this.emit('open-file', address);
    else this.emit('open-url', address);
  }

  private async quitInOrder(): Promise<void> {
    this.lock.stopListening();
    this.emit('before-quit');
    for (const window of [...this.windows]) window.close();
    const limit = new Promise<[]>((resolve) => setTimeout(resolve, QUIT_LIMIT_MS, []));
    for (const result of await Promise.race([Promise.allSettled(this.emit('will-quit')), limit])) {
      if (result.status === 'rejected')
        this.options.log.error(`A part did not end in order: ${result.reason}`);
    }
    await this.browser.close();
    await Promise.race([this.surface.close(), limit]);
    await Promise.allSettled(this.emit('quit'));
    this.exit(0);
  }
}

/** Node.js waits for the calls in other threads first, such as that of a card that makes a key, and keeps the ports. */
function endAtOnce(code: number): void {
  if (process.platform !== 'win32') koffi.load(null).func('void _exit(int code)')(code);
  else koffi.load('kernel32.dll').func('bool TerminateProcess(intptr_t process, uint32_t code)')(-1, code);
}
