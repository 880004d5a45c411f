import dbus from 'dbus-next';
import type { Menu, MenuItem } from '../types';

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

/** A menu as other programs of the desktop show it: the interface com.canonical.dbusmenu. */
export class MenuInterface extends dbus.interface.Interface {
  readonly Version = 3;
  readonly TextDirection = 'ltr';
  readonly Status = 'normal';
  readonly IconThemePath: string[] = [];

  private root: Entry = { id: ROOT_ID, properties: {}, children: [] };
  private entries = new Map<number, Entry>();
  private revision = 0;
  /** Ids are never used again, so a late click can't hit an entry of a newer menu. */
  private lastId = ROOT_ID;

  constructor(private readonly quit: () => void) {
    super('com.canonical.dbusmenu');
    this.setMenu([]);
  }

  setMenu(menu: Menu): void {
    this.entries = new Map();
    this.root = { id: ROOT_ID, properties: { 'children-display': text('submenu') }, children: [] };
    this.entries.set(ROOT_ID, this.root);
    this.root.children = menu.map((item) => this.createEntry(item));
    this.revision++;
  }

  private createEntry(item: MenuItem): Entry {
    const entry: Entry = { id: ++this.lastId, properties: {}, children: [] };
    this.entries.set(entry.id, entry);
    const { properties } = entry;
    if (item.type === 'separator') {
      properties['type'] = text('separator');
      return entry;
    }
    // A single underscore would mark the next letter as the entry's key.
    properties['label'] = text(item.label.replaceAll('_', '__'));
    switch (item.type) {
      case 'item':
        entry.click = item.click;
        break;
      case 'checkbox':
        properties['toggle-type'] = text('checkmark');
        properties['toggle-state'] = new Variant('i', item.checked ? 1 : 0);
        properties['enabled'] = new Variant('b', item.enabled ?? true);
        if (item.enabled ?? true) entry.click = item.click;
        break;
      case 'submenu':
        properties['children-display'] = text('submenu');
        entry.children = item.items.map((child) => this.createEntry(child));
        break;
      case 'quit':
        entry.click = this.quit;
    }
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
    // A failing click must not break the answer; it surfaces as an unhandled rejection.
    if (event === 'clicked') void (async () => this.entries.get(id)?.click?.())();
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

const text = (value: string) => new Variant('s', value);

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
