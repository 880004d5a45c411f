import type { Menu, MenuItem } from './types';

/** A menu's entry as data, for a process or thread that shows it. */
export interface MenuEntry {
  /** From 1 on. An entry that does nothing by itself has 0. */
  id: number;
  /** A line between entries has none. */
  label?: string;
  isChecked?: boolean;
  isDisabled?: boolean;
  entries?: MenuEntry[];
}

export interface DescribedMenu {
  entries: MenuEntry[];
  /** Does what the entry of this id is for. What fails there surfaces as an unhandled rejection. */
  choose: (id: number) => void;
}

export function describeMenu(menu: Menu, quit: () => void): DescribedMenu {
  const actions: (() => unknown)[] = [];
  const describe = (item: MenuItem): MenuEntry => {
    if (item.type === 'separator') return { id: 0 };
    const { label } = item;
    if (item.type === 'submenu') return { id: 0, label, entries: item.items.map(describe) };
    const id = actions.push(item.type === 'quit' ? quit : item.click);
    if (item.type !== 'checkbox') return { id, label };
    return { id, label, isChecked: item.checked, isDisabled: item.enabled === false };
  };
  return {
    entries: menu.map(describe),
    choose: (id) => void (async () => actions[id - 1]?.())(),
  };
}
