import dbus from 'dbus-next';
import { describeMenu, type MenuEntry } from '../menu-entries';
import type { Menu } from '../types';

const { Variant } = dbus;

type Properties = Record<string, unknown>;
type Layout = [id: number, properties: Properties, children: unknown[]];

interface Entry {
  id: number;
  properties: Properties;
  children: Entry[];
  click?: () => unknown;
}

const ROOT_ID = 0;
const text = (value: string) => new Variant('s', value);
const SUBMENU = { 'children-display': text('submenu') };

/** A menu as other programs of the desktop show it: the interface com.canonical.dbusmenu. */
export class MenuInterface extends dbus.interface.Interface {
  readonly Version = 3;
  readonly TextDirection = 'ltr';
  readonly Status = 'normal';
  readonly IconThemePath: string[] = [];

  private entries = new Map<number, Entry>();
  private revision = 0;
  /** Ids are never used again, so a late click can't hit an entry of a newer menu. */
  private lastId = ROOT_ID;

  constructor(private readonly quit: () => void) {
    super('com.canonical.dbusmenu');
    this.setMenu([]);
  }

  setMenu(menu: Menu): void {
    const { entries, choose } = describeMenu(menu, this.quit);
    this.entries = new Map();
    const children = entries.map((entry) => this.createEntry(entry, choose));
    this.entries.set(ROOT_ID, { id: ROOT_ID, properties: SUBMENU, children });
    this.revision++;
  }

  private createEntry(described: MenuEntry, choose: (id: number) => void): Entry {
    const { label, isChecked, isDisabled, entries } = described;
    const id = ++this.lastId;
    const entry: Entry = {
      id,
      properties: {
        // A single underscore would mark the next letter as the entry's key.
        ...(label === undefined ? { type: text('separator') } : { label: text(label.replaceAll('_', '__')) }),
        ...(isChecked !== undefined && {
          'toggle-type': text('checkmark'),
          'toggle-state': new Variant('i', isChecked ? 1 : 0),
        }),
        ...(isDisabled && { enabled: new Variant('b', false) }),
        ...(entries && SUBMENU),
      },
      children: entries?.map((child) => this.createEntry(child, choose)) ?? [],
      click: () => isDisabled || choose(described.id),
    };
    this.entries.set(id, entry);
    return entry;
  }

  GetLayout(parentId: number, depth: number): [revision: number, layout: Layout] {
    const parent = this.entries.get(parentId);
    if (!parent) throw new dbus.DBusError('com.canonical.dbusmenu.Error', `No entry ${parentId}`);
    return [this.revision, layoutOf(parent, depth)];
  }

  GetGroupProperties(ids: number[]): [id: number, properties: Properties][] {
    const wanted = ids.length > 0 ? ids : [...this.entries.keys()];
    return wanted.flatMap((id) => {
      const entry = this.entries.get(id);
      return entry ? [[id, entry.properties] as [number, Properties]] : [];
    });
  }

  GetProperty(id: number, name: string): unknown {
    return this.entries.get(id)?.properties[name] ?? text('');
  }

  Event(id: number, event: string): void {
    if (event === 'clicked') this.entries.get(id)?.click?.();
  }

  EventGroup(events: [id: number, event: string, data: unknown, time: number][]): number[] {
    for (const [id, event] of events) this.Event(id, event);
    return events.map(([id]) => id).filter((id) => !this.entries.has(id));
  }

  AboutToShow(): boolean {
    return false;
  }

  AboutToShowGroup(): [updated: number[], unknown: number[]] {
    return [[], []];
  }

  LayoutUpdated(): [revision: number, parentId: number] {
    return [this.revision, ROOT_ID];
  }

  ItemActivationRequested(): [id: number, time: number] {
    return [ROOT_ID, 0];
  }
}

function layoutOf({ id, properties, children }: Entry, depth: number): Layout {
  const shown = depth === 0 ? [] : children;
  return [id, properties, shown.map((child) => new Variant('(ia{sv}av)', layoutOf(child, depth - 1)))];
}

MenuInterface.configureMembers({
  properties: {
    Version: { signature: 'u', access: 'read' },
    TextDirection: { signature: 's', access: 'read' },
    Status: { signature: 's', access: 'read' },
    IconThemePath: { signature: 'as', access: 'read' },
  },
  methods: {
    GetLayout: { inSignature: 'iias', outSignature: 'u(ia{sv}av)' },
    GetGroupProperties: { inSignature: 'aias', outSignature: 'a(ia{sv})' },
    GetProperty: { inSignature: 'is', outSignature: 'v' },
    Event: { inSignature: 'isvu' },
    EventGroup: { inSignature: 'a(isvu)', outSignature: 'ai' },
    AboutToShow: { inSignature: 'i', outSignature: 'b' },
    AboutToShowGroup: { inSignature: 'ai', outSignature: 'aiai' },
  },
  signals: {
    LayoutUpdated: { signature: 'ui' },
    ItemActivationRequested: { signature: 'iu' },
  },
});
