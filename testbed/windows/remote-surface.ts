import type { Socket } from 'node:net';
import { createInterface } from 'node:readline';
import { Emitter } from '../../platform/desktop/events';
import type { Surface } from '../../platform/desktop/surface';
import type {
  DesktopNotification,
  Menu,
  MenuItem,
  NotificationEvents,
  NotificationOptions,
  Tray,
} from '../../platform/desktop/types';

/** The surface of the program `surface-host`, which runs on the Windows computer. */
export class RemoteSurface implements Surface {
  private readonly tray = new RemoteTray((...order) => this.order(...order));
  private noticeCount = 0;

  constructor(
    private readonly socket: Socket,
    quit: () => void,
  ) {
    createInterface(socket).on('line', (line) => {
      const [event, detail] = JSON.parse(line) as [string, number];
      if (event === 'click') this.tray.emit('click');
      else if (event === 'chosen') this.tray.choose(detail);
      else if (event === 'quit') quit();
      else console.log(event, detail);
    });
  }

  createTray(imagePath: string): Tray {
    this.order('createTray', toWindowsPath(imagePath));
    return this.tray;
  }

  createNotification({ title, body }: NotificationOptions): DesktopNotification {
    const id = this.noticeCount++;
    return Object.assign(new Emitter<NotificationEvents>(), {
      show: () => this.order('show', id, title, body),
      close: () => this.order('closeNotice', id),
    });
  }

  async watchTheme(): Promise<void> {}

  close(): void {
    this.order('close');
  }

  private order(...order: unknown[]): void {
    this.socket.write(`${JSON.stringify(order)}\n`);
  }
}

class RemoteTray extends Emitter<{ click: [] }> implements Tray {
  private readonly actions: (() => unknown)[] = [];

  constructor(private readonly order: (...order: unknown[]) => void) {
    super();
  }

  choose(id: number): void {
    this.actions[id]!();
  }

  setImage(path: string): void {
    this.order('setImage', toWindowsPath(path));
  }

  setToolTip(text: string): void {
    this.order('setToolTip', text);
  }

  setContextMenu(menu: Menu): void {
    const describe = (item: MenuItem): unknown => {
      if (item.type === 'submenu') return { ...item, items: item.items.map(describe) };
      return 'click' in item ? { ...item, click: this.actions.push(item.click) - 1 } : item;
    };
    this.order('setContextMenu', menu.map(describe));
  }

  popUpContextMenu(): void {
    this.order('popUpContextMenu');
  }
}

/** Wine shows this machine's own disk as drive Z. */
const toWindowsPath = (path: string) => `Z:${path.replaceAll('/', '\\')}`;
