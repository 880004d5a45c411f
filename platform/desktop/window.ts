import { setTimeout as delay } from 'node:timers/promises';
import type { CDPSession, Page } from 'puppeteer-core';
import {
  DELIVER_FUNCTION,
  joinTexts,
  type MainMessage,
  type PageMessage,
  POST_FUNCTION,
  splitText,
} from '../../common/bridge-protocol';
import type { ReceiveChannel } from '../../common/channels';
import { type Platform, platform } from '../host';
import type { Asker, Askers } from './askers';
import { Emitter } from './events';
import { type Bounds, fitScreen, middleOfScreen, raise, type Size, takeKeys } from './frame';
import { type Messaging, parsePageMessage } from './messaging';
import { ORIGIN, servePage } from './page-server';
import type { NativeWindow } from './surface';
import type { DesktopLog, DesktopWindow, WindowEvents, WindowOptions } from './types';

/** As browsers name them. */
const PLATFORM_NAMES: Record<Platform, string> = { win: 'Win32', mac: 'MacIntel', lin: 'Linux x86_64' };
const DEV_TOOLS_SIZE = { width: 1000, height: 700 };
const KEYBOARD_LIMIT_MS = 1_000;
const KEYBOARD_LOOK_MS = 10;

export interface WindowHost {
  readonly log: DesktopLog;
  readonly messaging: Messaging;
  readonly pages: string;
  readonly assumeOnline: boolean;
  openPage(): Promise<Page>;
  bridgeScript(): string;
  openOutside(url: string): void;
  readonly askers: Askers;
  setOverlayIcon(window: NativeWindow, imagePath: string | undefined, description: string): void;
}

/** A page in an application window of the browser. */
export class BrowserWindow extends Emitter<WindowEvents> implements DesktopWindow, Asker {
  /** Only dialogs are among the askers. */
  readonly kind = 'dialog';
  isDestroyed = false;
  isFocused = false;
  /** The program has brought it up, and the keyboard goes on to a dialog. */
  private isOnlyShown = false;
  private isLoaded = false;
  private opening: Promise<Page | undefined> | undefined;
  private page: Page | undefined;
  private session: CDPSession | undefined;
  private title: string;
  private size: Size;
  /** Changes of the frame, strictly one after the other. */
  private frameChanges: Promise<unknown> = Promise.resolve();

  constructor(
    readonly options: WindowOptions,
    private readonly host: WindowHost,
  ) {
    super();
    this.title = options.title;
    this.size = { width: options.width, height: options.height };
  }

  get address(): string {
    return this.page?.url() ?? '';
  }

  get native(): NativeWindow | undefined {
    const processId = this.page?.browser().process()?.pid;
    return processId && !this.isDestroyed ? { processId, title: this.title } : undefined;
  }

  async load(query: Record<string, string> = {}): Promise<void> {
    this.opening ??= this.open();
    const page = await this.opening;
    if (!page || this.isDestroyed) return;
    const hasPages = this.isLoaded && !this.options.dialog;
    try {
      await page.goto(`${ORIGIN}/?${new URLSearchParams(query)}`);
      // The mouse's "back" button leads to the pages of the dashboard, but not to the empty one with which each window
      // begins, nor to what a dialog has asked before.
      if (!hasPages) await this.session?.send('Page.resetNavigationHistory');
    } catch (error) {
      if (!this.isDestroyed) this.host.log.error(`"${this.title}" did not load: ${(error as Error).message}`);
    }
  }

  send(channel: ReceiveChannel, ...args: unknown[]): void {
    this.deliver({ kind: 'push', channel, args });
  }

  close(): void {
    if (this.isDestroyed) return;
    this.isDestroyed = true;
    this.isFocused = false;
    this.host.askers.remove(this);
    this.emit('closed');
    this.page?.close().catch(() => undefined);
  }

  focus(): void {
    this.bringUp(raise);
  }

  raise(): Promise<unknown> {
    return this.changeFrame(raise);
  }

  setTitle(title: string): void {
    this.title = title;
    this.deliver({ kind: 'title', title });
  }

  setSize(width: number, height: number): void {
    this.size = { width, height };
    this.changeBounds((page) => fitScreen(page, this.size));
  }

  center(): void {
    this.changeBounds((page) => middleOfScreen(page, this.size));
  }

  openDevTools(): void {
    this.changeFrame(async (page) => {
      if (await page.hasDevTools()) return;
      const session = await (await page.openDevTools()).createCDPSession();
      const { windowId } = await session.send('Browser.getWindowForTarget');
      await session.send('Browser.setWindowBounds', { windowId, bounds: DEV_TOOLS_SIZE });
    });
  }

  setOverlayIcon(imagePath: string | undefined, description: string): void {
    if (this.native) this.host.setOverlayIcon(this.native, imagePath, description);
  }

  private async open(): Promise<Page | undefined> {
    try {
      const page = await this.host.openPage();
      page.once('close', () => this.close());
      page.browser().once('disconnected', () => this.close());
      this.page = page;
      await this.prepare(page);
      // A browser that ends with its last window may never say that this one has closed.
      if (this.isDestroyed) page.close().catch(() => undefined);
      return page;
    } catch (error) {
      if (!this.isDestroyed) this.host.log.error(`"${this.title}" can't open: ${(error as Error).message}`);
      this.close();
      return undefined;
    }
  }

  private async prepare(page: Page): Promise<void> {
    const { host, options } = this;
    const session = await page.createCDPSession();
    this.session = session;
    page.on('load', () => this.onLoad());
    page.on('error', (error) => this.emit('render-process-gone', { reason: error.message }));
    const receivePart = joinTexts((text) => this.receive(text));
    session.on('Runtime.bindingCalled', ({ name, payload }) => {
      if (name === POST_FUNCTION) receivePart(payload);
    });
    const server = { pages: host.pages, icon: options.icon, onOutside: host.openOutside };
    // In this order, though none waits for the answer to the one before.
    await Promise.all([
      // Escape would stop what loads, and leave the window an empty sheet.
      session.send('Input.setIgnoreInputEvents', { ignore: true }),
      session.send('Runtime.enable'),
      session.send('Runtime.addBinding', { name: POST_FUNCTION }),
      servePage(session, server, (error) => {
        if (!this.isDestroyed) host.log.debug(`A page's request got no answer: ${error.message}`);
      }),
      page.evaluateOnNewDocument(host.bridgeScript()),
      page.evaluateOnNewDocument(poseAs, PLATFORM_NAMES[platform()]),
      options.devTools ? undefined : page.evaluateOnNewDocument(withoutBrowserTools),
      // Only a positive throughput makes a page count as online.
      host.assumeOnline
        ? page.emulateNetworkConditions({ upload: 1e9, download: 1e9, latency: 0 })
        : undefined,
    ]);
    this.center();
  }

  private onLoad(): void {
    // The empty page that every window begins with is none of ours.
    if (!this.address.startsWith(ORIGIN)) return;
    this.deliver({ kind: 'title', title: this.title });
    if (this.isLoaded) return;
    this.isLoaded = true;
    // While a window opens, the browser can lose the size that it was given.
    this.center();
    const isInSight = this.options.dialog && this.host.askers.add(this);
    this.bringUp(async (page, session) => {
      await isInSight;
      await takeKeys(page, session);
    });
    this.emit('ready-to-show');
  }

  /** The program shows a window by itself. Who answers a dialog goes on with that, unless he works in this window. */
  private bringUp(bring: typeof raise): void {
    this.changeFrame(async (page, session) => {
      const dialog = this.options.dialog || this.isFocused ? undefined : this.host.askers.latest;
      this.isOnlyShown = dialog !== undefined;
      try {
        await bring(page, session);
        if (!dialog) return;
        await this.keyboardMoves('here');
        await dialog.raise();
        await this.keyboardMoves('elsewhere');
      } finally {
        this.isOnlyShown = false;
      }
    });
  }

  /** Until then it can't be told who has brought the keyboard here. The system may leave it where it is. */
  private async keyboardMoves(to: 'here' | 'elsewhere'): Promise<void> {
    const end = performance.now() + KEYBOARD_LIMIT_MS;
    while (this.isFocused !== (to === 'here') && performance.now() < end) await delay(KEYBOARD_LOOK_MS);
  }

  private onFocus(isFocused: boolean): void {
    this.isFocused = isFocused;
    if (!isFocused || this.isOnlyShown) return;
    this.host.askers.use(this);
    this.emit('focus');
  }

  private receive(text: string): void {
    let message: PageMessage;
    try {
      message = parsePageMessage(text);
    } catch (error) {
      this.host.log.warn(`A message of "${this.title}" is dropped: ${(error as Error).message}`);
      return;
    }
    switch (message.kind) {
      case 'send':
        this.host.messaging.receive(message.channel, message.data, this);
        break;
      case 'invoke':
        void this.host.messaging.invoke(message, this).then((reply) => this.deliver(reply));
        break;
      case 'close':
        this.close();
        break;
      case 'open':
        this.host.openOutside(message.url);
        break;
      case 'focus':
        this.onFocus(message.focused);
        break;
      case 'resized':
        this.keepSize();
        break;
      case 'title':
        if (this.options.dialog) this.focus();
    }
  }

  private deliver(message: MainMessage): void {
    if (!this.page || this.isDestroyed) return;
    for (const part of splitText(JSON.stringify(message))) {
      this.page
        .evaluate(callInPage, DELIVER_FUNCTION, part)
        .catch((error) => this.host.log.debug(`"${this.title}" missed a message: ${error.message}`));
    }
  }

  /** The browser lets the user resize every window at will. */
  private keepSize(): void {
    this.changeBounds(async (page, current) => {
      const size = await fitScreen(page, this.size);
      if (this.options.dialog) return size;
      if (current.windowState !== 'normal') return {};
      return {
        width: Math.max(size.width, current.width!),
        height: Math.max(size.height, current.height!),
      };
    });
  }

  private changeBounds(find: (page: Page, current: Bounds) => Bounds | Promise<Bounds>): void {
    this.changeFrame(async (page, session) => {
      const { windowId, bounds: current } = await session.send('Browser.getWindowForTarget');
      const wanted = await find(page, current);
      if (Object.entries(wanted).every(([side, value]) => current[side as keyof Bounds] === value)) return;
      if (current.windowState !== 'normal') {
        await session.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'normal' } });
      }
      await session.send('Browser.setWindowBounds', { windowId, bounds: wanted });
    });
  }

  private changeFrame(change: (page: Page, session: CDPSession) => Promise<unknown>): Promise<unknown> {
    this.frameChanges = this.frameChanges.then(async () => {
      if (!this.page || !this.session || this.isDestroyed) return;
      await change(this.page, this.session).catch((error) =>
        this.host.log.debug(`The frame of "${this.title}" stays as it is: ${error.message}`),
      );
    });
    return this.frameChanges;
  }
}

/** Runs in the page. The empty page that a window begins with has no such function. */
function callInPage(name: string, text: string): void {
  (globalThis as unknown as Record<string, ((text: string) => void) | undefined>)[name]?.(text);
}

/** Runs in the page: a development run can pose as another platform, and its windows with it. */
function poseAs(name: string): void {
  Object.defineProperty(Navigator.prototype, 'platform', { get: () => name });
}

/** Runs in the page: keeps the browser's developer tools, page menu and addresses out of the program's windows. */
function withoutBrowserTools(): void {
  window.addEventListener('contextmenu', (event) => {
    const isEditable = (event.target as Element).closest('input, textarea, [contenteditable]') !== null;
    if (!isEditable) event.preventDefault();
  });
  window.addEventListener(
    'keydown',
    (event) => {
      const isInspect =
        (event.ctrlKey || event.metaKey) && (event.shiftKey || event.altKey) && /^Key[IJC]$/.test(event.code);
      if (event.code === 'F12' || isInspect) event.preventDefault();
    },
    true,
  );
  // The browser would show a file in a window of its own, and leave a copy of it. A quick drop has no "dragover".
  for (const event of ['dragenter', 'dragover', 'drop'] as const) {
    window.addEventListener(event, (drag) => {
      const isTaken = (drag.target as Element).matches('input[type=file]:enabled');
      if (isTaken || !drag.dataTransfer?.types.includes('Files')) return;
      drag.preventDefault();
      drag.dataTransfer.dropEffect = 'none';
    });
  }
  // The browser shows the address of the link under the pointer. Within a window it tells the user nothing.
  window.addEventListener('mousemove', ({ target }) => {
    const link = (target as Element).closest<HTMLAnchorElement>('a[href]');
    if (link?.origin !== location.origin) return;
    const href = link.getAttribute('href')!;
    const restore = () => link.setAttribute('href', href);
    link.removeAttribute('href');
    for (const event of ['mousedown', 'click', 'mouseleave']) {
      link.addEventListener(event, restore, { capture: true, once: true });
    }
  });
}
