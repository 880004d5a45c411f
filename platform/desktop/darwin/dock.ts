import { type DescribedMenu, describeMenu } from '../menu-entries';
import type { Dock, Menu } from '../types';
import type { StandingOrders } from './orders';
import type { ScreenProcess } from './screen-process';

export class MacDock implements Dock {
  private state: StandingOrders['showDock'] = { isVisible: false, badge: '', entries: [] };
  private menu: DescribedMenu | undefined;

  constructor(
    private readonly screen: ScreenProcess,
    private readonly quit: () => void,
  ) {
    screen.on('dockEntry', (id) => this.menu?.choose(id));
  }

  show(): void {
    this.update({ isVisible: true });
  }

  hide(): void {
    this.update({ isVisible: false });
  }

  setMenu(menu: Menu): void {
    this.menu = describeMenu(menu, this.quit);
    this.update({ entries: this.menu.entries });
  }

  setIcon(imagePath: string): void {
    this.update({ imagePath });
  }

  setBadgeCount(count: number): void {
    this.update({ badge: count === 0 ? '' : String(count) });
  }

  private update(change: Partial<StandingOrders['showDock']>): void {
    this.state = { ...this.state, ...change };
    this.screen.keep('showDock', this.state);
  }
}
