/*
 * Keeps the program's icon in the Windows tray through requests to the system thread, and asks
 * again after three seconds while the taskbar refuses it. A changed image or tool tip sends both
 * values anew, and a retry reads them afresh, so it carries the latest ones. The menu is only kept
 * here until it is to be shown.
 */
import { Emitter } from '../events';
import { describeMenu } from '../menu-entries';
import type { DesktopLog, Menu, Tray } from '../types';
import type { SystemThread } from './system-thread';

const RETRY_MS = 3_000;

export class WindowsTray extends Emitter<{ click: [] }> implements Tray {
  private toolTip = '';
  private nextTry: NodeJS.Timeout | undefined;
  private menu: Menu = [];

  constructor(
    private readonly thread: SystemThread,
    private readonly options: { imagePath: string; log: DesktopLog; quit: () => void },
  ) {
    super();
    this.update();
  }

  setImage(path: string): void {
    this.options.imagePath = path;
    this.update();
  }

  setToolTip(text: string): void {
    this.toolTip = text;
    this.update();
  }

  setContextMenu(menu: Menu): void {
    this.menu = menu;
  }

  popUpContextMenu(): void {
    this.choose().catch((error) => this.options.log.warn(`The tray's menu failed: ${error.message}`));
  }

  /** Shows the icon, as soon as there is a taskbar that takes it. */
  update(): void {
    const { imagePath, log } = this.options;
    this.thread
      .ask({ kind: 'tray', imagePath, toolTip: this.toolTip })
      .then((isShown) => {
        if (isShown) return;
        // The timer stays in nextTry after it has run, so this warning comes once, not with every
        // retry.
        if (!this.nextTry) log.warn('There is no tray icon yet: Windows has no taskbar, or a busy one');
        // Two overlapping requests can both fail; this leaves one retry waiting instead of two.
        clearTimeout(this.nextTry);
        this.nextTry = setTimeout(() => this.update(), RETRY_MS).unref();
      })
      .catch((error) => log.warn(`There is no tray icon: ${error.message}`));
  }

  private async choose(): Promise<void> {
    const { entries, choose } = describeMenu(this.menu, this.options.quit);
    choose(await this.thread.ask({ kind: 'menu', entries }));
  }
}
