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

export interface MenuLine {
  /** Empty for a line between entries. */
  label: string;
  isChecked: boolean;
  isDisabled: boolean;
}

/** The desktop's panel, and the user who clicks through the menu of the latest tray icon. */
export interface Panel {
  /** The menu, or the one inside it that the path leads to. Fails while there is no icon or no such entry. */
  read(...path: string[]): Promise<MenuLine[]>;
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
  const find = async (menu: ClientInterface, path: string[]): Promise<Entry> => {
    let [, entry] = (await menu['GetLayout']!(0, -1, [])) as [revision: number, root: Entry];
    for (const label of path) {
      const entries = entry[2].map(({ value }) => value);
      const labels = entries.map(toLabel);
      if (!labels.includes(label)) throw new Error(`"${label}" is not among ${labels}`);
      entry = entries[labels.indexOf(label)]!;
    }
    return entry;
  };
  return {
    async read(...path) {
      const [, , entries] = await find(await openMenu(), path);
      return entries.map(({ value: entry }) => ({
        label: toLabel(entry),
        isChecked: entry[1]['toggle-state']?.value === 1,
        isDisabled: entry[1]['enabled']?.value === false,
      }));
    },
    async choose(...path) {
      const menu = await openMenu();
      const [id] = await find(menu, path);
      await menu['Event']!(id, 'clicked', new dbus.Variant('i', 0), 0);
    },
    close: () => bus.disconnect(),
  };
}

/** A single underscore marks the next letter as the entry's key. */
const toLabel = ([, { label }]: Entry): string => (label?.value ?? '').replaceAll('__', '_');
