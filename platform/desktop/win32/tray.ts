import { Emitter } from '../events';
import type { DesktopLog, Menu, MenuItem, Tray } from '../types';
import type { SystemThread } from './system-thread';
import type { MenuEntry } from './thread-messages';

export class WindowsTray extends Emitter<{ click: [] }> implements Tray {
  private toolTip = '';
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

  private async choose(): Promise<void> {
    const actions: (() => unknown)[] = [];
    const entries = this.menu.map((item) => this.describe(item, actions));
    const id = await this.thread.ask({ kind: 'menu', entries });
    await actions[id - 1]?.();
  }

  private update(): void {
    const { imagePath, log } = this.options;
    this.thread
      .ask({ kind: 'tray', imagePath, toolTip: this.toolTip })
      .then((isShown) => {
        if (!isShown) log.warn('There is no tray icon: Windows has no taskbar yet');
      })
      .catch((error) => log.warn(`There is no tray icon: ${error.message}`));
  }

  /** An entry's number is its action's place among `actions`, from 1 on. */
  private describe(item: MenuItem, actions: (() => unknown)[]): MenuEntry {
    if (item.type === 'separator') return { id: 0 };
    const { label } = item;
    if (item.type === 'submenu') {
      return { id: 0, label, entries: item.items.map((inner) => this.describe(inner, actions)) };
    }
    const id = actions.push(item.type === 'quit' ? this.options.quit : item.click);
    if (item.type !== 'checkbox') return { id, label };
    return { id, label, isChecked: item.checked, isDisabled: item.enabled === false };
  }
}
