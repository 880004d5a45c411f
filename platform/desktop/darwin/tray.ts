import { Emitter } from '../events';
import { type DescribedMenu, describeMenu } from '../menu-entries';
import type { Menu, Tray } from '../types';
import type { ScreenProcess } from './screen-process';

/** An icon in the menu bar. */
export class StatusItemTray extends Emitter<{ click: [] }> implements Tray {
  private toolTip = '';
  private menu: DescribedMenu | undefined;
  /** The one that the user sees, which stays on the screen when another takes its place. */
  private openMenu: DescribedMenu | undefined;

  constructor(
    private readonly screen: ScreenProcess,
    private imagePath: string,
    private readonly quit: () => void,
  ) {
    super();
    screen.on('trayClick', () => this.emit('click'));
    screen.on('trayEntry', (id) => this.openMenu?.choose(id));
    this.update();
  }

  setImage(path: string): void {
    this.imagePath = path;
    this.update();
  }

  setToolTip(text: string): void {
    this.toolTip = text;
    this.update();
  }

  setContextMenu(menu: Menu): void {
    this.menu = describeMenu(menu, this.quit);
  }

  popUpContextMenu(): void {
    if (!this.menu) return;
    this.openMenu = this.menu;
    this.screen.order('openTrayMenu', { entries: this.menu.entries });
  }

  private update(): void {
    this.screen.keep('showTray', { imagePath: this.imagePath, toolTip: this.toolTip });
  }
}
