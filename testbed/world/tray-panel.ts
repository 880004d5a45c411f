import dbus, { type ClientInterface, type Variant } from 'dbus-next';

/** The name under which tray icons look for the panel. */
export const WATCHER = 'org.kde.StatusNotifierWatcher';

/** What a panel offers to tray icons. */
export class Watcher extends dbus.interface.Interface {
  readonly icons: string[] = [];

  RegisterStatusNotifierItem(name: string): void {
    this.icons.push(name);
  }
}
Watcher.configureMembers({ methods: { RegisterStatusNotifierItem: { inSignature: 's' } } });

type Entry = [id: number, properties: Record<string, Variant>, entries: Variant<Entry>[]];

/** The desktop's panel, and the user who clicks through the menu of the latest tray icon. */
export interface Panel {
  /** Fails while there is no icon or no such entry. */
  choose(...path: string[]): Promise<void>;
  close(): void;
}

export async function startPanel(): Promise<Panel> {
  const bus = dbus.sessionBus();
  const watcher = new Watcher(WATCHER);
  bus.export('/StatusNotifierWatcher', watcher);
  await bus.requestName(WATCHER, 0);

  const openMenu = async (): Promise<ClientInterface> => {
    const icon = watcher.icons.at(-1);
    if (!icon) throw new Error('No program has a tray icon');
    return (await bus.getProxyObject(icon, '/StatusNotifierItem/Menu')).getInterface(
      'com.canonical.dbusmenu',
    );
  };
  return {
    async choose(...path) {
      const menu = await openMenu();
      let [, entry] = (await menu['GetLayout']!(0, -1, [])) as [revision: number, root: Entry];
      for (const label of path) {
        const entries = entry[2].map(({ value }) => value);
        const labels = entries.map(([, { label }]) => label?.value);
        if (!labels.includes(label)) throw new Error(`"${label}" is not among ${labels}`);
        entry = entries[labels.indexOf(label)]!;
      }
      await menu['Event']!(entry[0], 'clicked', new dbus.Variant('i', 0), 0);
    },
    close: () => bus.disconnect(),
  };
}
