import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { OverlayMessage } from '../../common/channels';
import { desktop } from '../../platform/desktop';
import type { DesktopWindow, Menu } from '../../platform/desktop/types';
import { appPaths, appVersion } from '../../platform/host';
import { NotifyManager } from '../automation/notices/notify-manager';
import { APP_ID } from '../core/build-settings';
import { ConfigManager } from '../core/config/config-manager';
import { Lock } from '../core/lock';
import { Logger } from '../core/logger';
import { Misc } from '../core/misc';
import { once } from '../core/once';
import { waitUntil } from '../core/wait-until';
import { t } from '../locales';
import { TrayIcon } from './tray-icon';

const log = Logger.getLogger('AppContext');

/** A window that was refused or hangs must not hold up its callers for good. */
const PATIENCE = { limitMs: 60_000, pollMs: 100 };
const MENU_AFTER_FOCUS_MS = 300;

const PACKAGED_COMPONENTS = ['hkw', 'hvltoken', 'hvlprovider', 'qretoken', 'qreprovider'];

/** An owner of state that lives from the program's start to its end. */
export interface LongLived {
  start(): Promise<unknown>;
  stop(): Promise<unknown>;
}

/** The application: its names and paths, the managers in their order, the tray and the dashboard window. */
export class AppContext {
  static readonly create = once(() => new AppContext());
  static readonly getInstance = AppContext.create;

  readonly LOCKNAME = 'AppContext';
  readonly productName = 'Halvern Keyward';
  readonly appId = APP_ID;
  readonly version = appVersion();
  readonly assetPath = join(appPaths.resources, 'assets');
  readonly versionFilePath = `${this.assetPath}/version.json`;
  readonly iconPath: string;
  readonly trayIconPath: string;
  readonly aboutIconPath = `${this.assetPath}/icons/hv-blue-256.png`;
  readonly showDevTools: boolean;
  readonly showDevToolsOnPinPad = false;
  /** They start in this order and stop in the reverse one. Handed in, for some of them use this context. */
  managers: readonly LongLived[] = [];

  initialized = false;
  activated = false;
  tray: TrayIcon | undefined;
  dashboard: DesktopWindow | undefined;
  dashboardLoaded = false;

  private readonly lock = new Lock();
  /** Close windows whose tokens a reload takes away. */
  readonly windowsToClose: (() => void)[] = [];
  /** While one of these is open the dashboard is busy, so the user gets them when he goes there. */
  awaitedWindows: Iterable<DesktopWindow> = [];

  private constructor() {
    this.iconPath = `${this.assetPath}/icons/${Misc.isMac() ? 'hv-blue-512.png' : 'hv-blue-256.png'}`;
    this.trayIconPath = `${this.assetPath}/tray-icons/${Misc.isMac() ? 'mac' : 'win'}/`;
    const override = process.env.HKW_ENABLE_DEVTOOL;
    this.showDevTools = override === undefined ? Misc.isDebug() : override.toLowerCase() === 'true';
    ConfigManager.getInstance().onChange(async (next, previous) => {
      if (JSON.stringify(next.keystores) === JSON.stringify(previous.keystores)) return;
      log.info('changedConfig(): keystore conf change, calling reload');
      await this.reload();
    });
  }

  async initialize(): Promise<void> {
    await this.lock.acquire(this.LOCKNAME, async () => {
      if (this.initialized) return;
      if (Misc.isWin()) this.addLibraryFoldersToPath();
      this.initialized = true;
    });
  }

  async activate(): Promise<void> {
    await this.lock.acquire(this.LOCKNAME, async () => {
      if (!this.initialized || this.activated) return;
      const start = performance.now();
      for (const manager of this.managers) await manager.start();
      this.activated = true;
      log.info(`activate():elapsed = ${Math.round(performance.now() - start)}(ms)`);
    });
  }

  async finalize(): Promise<void> {
    await this.lock.acquire(this.LOCKNAME, async () => {
      const start = performance.now();
      if (this.activated) {
        for (const manager of this.managers.toReversed()) await manager.stop();
        this.activated = false;
      }
      this.initialized = false;
      log.info(`finalize():elapsed = ${Math.round(performance.now() - start)}(ms)`);
    });
  }

  /** Restarts the managers after a change of the configured key stores. */
  async reload(): Promise<void> {
    this.setOverlay(true);
    for (const closeWindow of this.windowsToClose) closeWindow();
    try {
      await this.finalize();
      await this.initialize();
      await this.activate();
    } finally {
      // The overlay lies over the dashboard until its page loads again.
      await this.reloadDashboard();
    }
  }

  async waitForActivate(): Promise<void> {
    await waitUntil(() => this.activated, PATIENCE);
  }

  createTray(buildMenu: () => Menu): void {
    this.tray ??= new TrayIcon(this.trayIconPath, this.productName, buildMenu, async () => {
      if (!this.dashboard) return;
      this.focusDashboard();
      await Misc.sleep(MENU_AFTER_FOCUS_MS);
    });
  }

  async updateTrayIcon(): Promise<void> {
    const count = await NotifyManager.getInstance().getUnreadCount();
    this.tray?.showUnread(count > 0);
  }

  /** The number of unread notices, on the dock or on the dashboard's taskbar button. */
  async updateBadge(): Promise<void> {
    const count = await NotifyManager.getInstance().getUnreadCount();
    desktop().dock?.setBadgeCount(count);
    if (!Misc.isWin()) return;
    const dot = count > 0 ? `${this.trayIconPath}red-dot-140x140.png` : undefined;
    this.dashboard?.setOverlayIcon(dot, dot ? String(count) : '');
  }

  updateMenu(): void {
    this.tray?.updateMenu();
  }

  /** Opens the dashboard if needed, and brings it to the front once its page has loaded. */
  async openWaitFocusDashboard(): Promise<void> {
    await this.createWindow();
    await this.waitForLoadFinish();
    this.focusDashboard();
  }

  async createWindow(): Promise<void> {
    if (this.dashboard) return;
    const installed = (await this.getPackagedVersion('hkw')).trim();
    if (installed === '') throw new Error("createWindow(): Couldn't get installed HKW version");
    if (installed !== this.version) {
      await desktop().showMessageBox({
        type: 'warning',
        title: t('dialog.warning.app-change-detected'),
        message: t('dialog.warning.app-change-detected-msg'),
        icon: this.aboutIconPath,
      });
      return;
    }
    // Another call may have opened the window while this one read the version.
    if (this.dashboard) return;
    const window = desktop().openWindow({
      title: `${this.productName} (V${this.version})`,
      width: 1024,
      height: 768,
      icon: this.iconPath,
      devTools: this.showDevTools,
    });
    this.dashboard = window;
    window.on('ready-to-show', () => desktop().dock?.setIcon(this.aboutIconPath));
    window.on('ready-to-show', NotifyManager.getInstance().periodic);
    window.on('ready-to-show', () => desktop().dock?.show());
    window.on('focus', () => {
      for (const awaited of this.awaitedWindows) awaited.focus();
    });
    window.on('closed', () => {
      this.dashboard = undefined;
      this.dashboardLoaded = false;
      desktop().dock?.hide();
    });
    this.showDashboard().catch((error) => log.error(`showDashboard():${Misc.getErrMsg(error)}`));
  }

  async showDashboard(query?: Record<string, string>): Promise<void> {
    if (!this.dashboard) {
      throw new Error('showDashboard():Dashboard is not created yet, call createWindow() first');
    }
    await this.dashboard.load(query);
    if (this.showDevTools) this.dashboard?.openDevTools();
  }

  /** Its window then shows the same page again. */
  async reloadDashboard(): Promise<void> {
    if (!this.dashboard) {
      log.debug('reloadDashboard():Ignoring dashboard reload since it does not exist yet');
      return;
    }
    const { address } = this.dashboard;
    log.debug(`reloadDashboard():address=${address}`);
    await this.showDashboard(URL.canParse(address) ? { page: new URL(address).pathname } : {});
  }

  setDashboardLoaded(loaded: boolean): void {
    this.dashboardLoaded = loaded;
  }

  async waitForLoadFinish(): Promise<void> {
    await waitUntil(() => this.dashboardLoaded || !this.dashboard, PATIENCE);
  }

  /** Shows that the whole dashboard is busy. */
  setOverlay(overlay: boolean): void {
    const message: OverlayMessage = { parameter: { overlay } };
    this.dashboard?.send('recvoverlay', JSON.stringify(message));
  }

  focusDashboard(): void {
    this.dashboard?.focus();
  }

  /** The version of a component that ships with the program, read anew each time. Empty when not listed. */
  async getPackagedVersion(appname: string): Promise<string> {
    if (!PACKAGED_COMPONENTS.includes(appname)) {
      log.error(`getPackagedVersion(): Unknown ${appname} specified!!`);
      return '';
    }
    const versions: unknown = JSON.parse(await readFile(this.versionFilePath, 'utf8'));
    return String((versions as Record<string, unknown> | null)?.[appname] ?? '');
  }

  /** Windows looks for the libraries that a PKCS#11 library needs along PATH. */
  private addLibraryFoldersToPath(): void {
    for (const { enable, removable, driver } of ConfigManager.getInstance().getConfig().keystores) {
      const library = driver?.win;
      if (!enable || !removable || !library) continue;
      const folder = library.slice(0, library.lastIndexOf('\\'));
      if (process.env.PATH?.includes(folder)) continue;
      process.env.PATH += `;${folder}`;
      log.info(`initialize():added to PATH: ${folder}`);
    }
    log.debug(`initialize():PATH=${process.env.PATH}`);
  }
}
