import { desktop } from '../../platform/desktop';
import type { Menu, Tray } from '../../platform/desktop/types';
import { NotifyManager } from '../automation/notices/notify-manager';
import { ConfigManager } from '../core/config/config-manager';
import { Misc } from '../core/misc';

/** The icon that the program lives in. Its image tells of unread notices. */
export class TrayIcon {
  private readonly tray: Tray;
  private image: string;

  /** `beforeMenu` runs at each click, before the menu pops up. */
  constructor(
    private readonly imageFolder: string,
    toolTip: string,
    private readonly buildMenu: () => Menu,
    beforeMenu: () => Promise<void>,
  ) {
    this.image = imageFolder + imageName(false);
    this.tray = desktop().createTray(this.image);
    desktop().on('theme-changed', NotifyManager.getInstance().periodic);
    this.tray.setToolTip(toolTip);
    this.updateMenu();
    this.tray.on('click', async () => {
      await beforeMenu();
      this.popUpContextMenu();
    });
    ConfigManager.getInstance().onChange((next, previous) => {
      if (JSON.stringify(next.setting) !== JSON.stringify(previous.setting)) this.updateMenu();
    });
  }

  updateMenu(): void {
    this.tray.setContextMenu(this.buildMenu());
  }

  popUpContextMenu(): void {
    this.tray.popUpContextMenu();
  }

  showUnread(hasUnread: boolean): void {
    const image = this.imageFolder + imageName(hasUnread);
    // This is called every few seconds, and a desktop draws whatever it is told.
    if (image === this.image) return;
    this.image = image;
    this.tray.setImage(image);
  }
}

function imageName(hasUnread: boolean): string {
  if (!Misc.isMac()) return hasUnread ? 'hv-blue-256-with-badge.png' : 'hv-blue-256.png';
  if (!hasUnread) return 'IconTemplate.png';
  return desktop().isDark ? 'IconWithBadgeWhite.png' : 'IconWithBadgeBlack.png';
}
