/*
 * Puts a tray icon and its menu on the session bus and keeps them there while panels and
 * connections come and go. The tray holds one item and one menu object for its whole life; setters
 * change these first and then send a signal, upon which the desktop reads the new state. Appearing
 * exports both objects, takes a bus name and registers that name with the desktop's watcher, in
 * this order. After a lost connection the same objects are exported again on the next one, so
 * icon, title and menu survive.
 */
import { setTimeout as delay } from 'node:timers/promises';
import dbus from 'dbus-next';
import { Emitter } from '../events';
import type { DesktopLog, Menu, Tray } from '../types';
import { MenuInterface } from './menu';
import type { SessionBus } from './session-bus';

const WATCHER = 'org.kde.StatusNotifierWatcher';
const ITEM_PATH = '/StatusNotifierItem';
const MENU_PATH = '/StatusNotifierItem/Menu';

const RETRY_MS = 2_000;

type Picture = [width: number, height: number, pixels: Buffer];

/**
 * What the desktop reads and calls. Title and IconName are plain fields that the tray overwrites,
 * so each read gives the latest value.
 */
class ItemInterface extends dbus.interface.Interface {
  readonly Category = 'ApplicationStatus';
  readonly Status = 'Active';
  readonly WindowId = 0;
  /**
   * Has to be the path at which the tray exports its MenuInterface, because the desktop looks for
   * the menu there.
   */
  readonly Menu = MENU_PATH;
  /** The desktop opens the menu by itself: it lets no program choose the place. */
  readonly ItemIsMenu = true;
  Title = '';

  constructor(
    readonly Id: string,
    public IconName: string,
    private readonly onClick: () => void,
  ) {
    super('org.kde.StatusNotifierItem');
  }

  /**
   * Built from Title at each read, so a new title changes the tooltip too.
   */
  get ToolTip(): [icon: string, pictures: Picture[], title: string, text: string] {
    return ['', [], this.Title, ''];
  }

  Activate(): void {
    this.onClick();
  }

  SecondaryActivate(): void {
    this.onClick();
  }

  ContextMenu(): void {}

  Scroll(): void {}

  /**
   * Once configured as signals, this method and the two below send one when called. They carry no
   * value: the desktop has to read the property again.
   */
  NewIcon(): void {}

  NewTitle(): void {}

  NewToolTip(): void {}
}

ItemInterface.configureMembers({
  properties: {
    Category: { signature: 's', access: 'read' },
    Id: { signature: 's', access: 'read' },
    Title: { signature: 's', access: 'read' },
    Status: { signature: 's', access: 'read' },
    WindowId: { signature: 'i', access: 'read' },
    IconName: { signature: 's', access: 'read' },
    ToolTip: { signature: '(sa(iiay)ss)', access: 'read' },
    ItemIsMenu: { signature: 'b', access: 'read' },
    Menu: { signature: 'o', access: 'read' },
  },
  methods: {
    Activate: { inSignature: 'ii' },
    SecondaryActivate: { inSignature: 'ii' },
    ContextMenu: { inSignature: 'ii' },
    Scroll: { inSignature: 'is' },
  },
  signals: { NewIcon: { signature: '' }, NewTitle: { signature: '' }, NewToolTip: { signature: '' } },
});

/** A tray icon as Linux desktops know it: the interface org.kde.StatusNotifierItem. */
export class StatusNotifierTray extends Emitter<{ click: [] }> implements Tray {
  private readonly item: ItemInterface;
  private readonly menu: MenuInterface;
  /** Takes icon and menu off a connection, which would fail each signal once it has ended. */
  private leave = () => {};

  constructor(
    private readonly bus: SessionBus,
    private readonly log: DesktopLog,
    options: { id: string; imagePath: string; quit: () => void },
  ) {
    super();
    this.item = new ItemInterface(options.id, options.imagePath, () => this.emit('click'));
    this.menu = new MenuInterface(options.quit);
    this.appear().catch((error) => log.warn(`There is no tray icon: ${error.message}`));
    bus.onLost(() => {
      this.comeBack().catch((error) => log.warn(`The tray icon did not come back: ${error.message}`));
    });
  }

  setImage(path: string): void {
    this.item.IconName = path;
    this.signal(() => this.item.NewIcon());
  }

  setToolTip(text: string): void {
    this.item.Title = text;
    this.signal(() => this.item.NewTitle());
    this.signal(() => this.item.NewToolTip());
  }

  setContextMenu(menu: Menu): void {
    // The new menu raises the revision first, and LayoutUpdated then sends that raised number.
    this.menu.setMenu(menu);
    this.signal(() => this.menu.LayoutUpdated());
  }

  popUpContextMenu(): void {
    this.signal(() => this.menu.ItemActivationRequested());
  }

  /** Waits for the next D-Bus: a session can start it again. */
  private async comeBack(): Promise<void> {
    this.leave();
    do {
      // The wait comes before the first try as well, and with ref false it doesn't keep a program
      // alive that is otherwise done.
      await delay(RETRY_MS, undefined, { ref: false });
    } while (!(await this.bus.connect().catch(() => undefined)));
    await this.appear();
  }

  private async appear(): Promise<void> {
    const bus = await this.bus.connect();
    // Holds on to this very connection, since the shared bus may have a newer one by the time it
    // is called.
    this.leave = () => {
      bus.unexport(ITEM_PATH, this.item);
      bus.unexport(MENU_PATH, this.menu);
    };
    // Process 4711 gets org.kde.StatusNotifierItem-4711-1, so two running programs don't compete
    // for one name.
    const name = `org.kde.StatusNotifierItem-${process.pid}-1`;
    bus.export(ITEM_PATH, this.item);
    bus.export(MENU_PATH, this.menu);
    await bus.requestName(name, 0);
    // Asks for the watcher afresh each time, so it also reaches one that has started since.
    const register = async () => {
      const watcher = await this.bus.object(WATCHER, '/StatusNotifierWatcher');
      await this.bus.answer(watcher.getInterface(WATCHER)['RegisterStatusNotifierItem']!(name));
    };
    // A desktop's panel can start later than this program, or start again.
    const daemon = await this.bus.object('org.freedesktop.DBus', '/org/freedesktop/DBus');
    // The bus reports other names here too, hence the comparison. Listening starts before the
    // first registration: if that fails because no watcher runs yet, this listener still registers
    // the icon when one arrives.
    daemon.getInterface('org.freedesktop.DBus').on('NameOwnerChanged', (changed, _earlier, owner) => {
      if (changed !== WATCHER || owner === '') return;
      register().catch((error) => this.log.warn(`The tray icon did not come back: ${error.message}`));
    });
    await register();
  }

  /**
   * A failed signal is only logged. The change itself is already stored, so a desktop that reads
   * later still gets it.
   */
  private signal(send: () => void): void {
    try {
      send();
    } catch (error) {
      this.log.debug(`The tray did not hear of a change: ${(error as Error).message}`);
    }
  }
}
