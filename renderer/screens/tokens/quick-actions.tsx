/*
 * Shows a button that opens a menu, and turns the page's own entries into the items that the antd
 * menu takes. Entries may be undefined, so a page can write its conditions straight into the list;
 * toMenuItems drops those and calls itself for the lists of sub-menus.
 */
import { faChevronDown } from '@fortawesome/free-solid-svg-icons';
import type { MenuProps } from 'antd';
import { MenuDropdown } from '../../foundation/widgets';
import { Button, Icon } from '../../kit';

export interface MenuAction {
  label: string;
  disabled?: boolean;
  onClick(): void;
}

/** An entry that opens a list beside it. Without items it isn't shown. */
export interface DropdownSubMenu {
  title: string;
  items: (MenuAction | undefined)[];
}

export type MenuEntry = MenuAction | DropdownSubMenu | 'divider' | undefined;

export interface QuickActionsProps {
  title: string;
  items: MenuEntry[];
  /** The menu is about to open. */
  onClick?(): void;
}

export function QuickActions({ title, items, onClick }: QuickActionsProps) {
  return (
    <MenuDropdown placement="bottomLeft" menu={{ items: toMenuItems(items) }}>
      <span className="quick-actions">
        <Button type="button" buttonType="secondary" small aria-haspopup="menu" onClick={onClick}>
          {title} <Icon icon={faChevronDown} />
        </Button>
      </span>
    </MenuDropdown>
  );
}

type MenuItems = NonNullable<MenuProps['items']>;

function toMenuItems(entries: MenuEntry[]): MenuItems {
  const items: MenuItems = [];
  for (const entry of entries) {
    if (!entry) continue;
    if (entry === 'divider') {
      // Nothing stands above it for a token that isn't initialised.
      if (items.length > 0) items.push({ type: 'divider' });
    } else if ('items' in entry) {
      // The children are built first, because a list can turn out empty: items: [undefined] gives
      // [], and the title is then left out instead of opening onto nothing.
      const children = toMenuItems(entry.items);
      if (children.length > 0) items.push({ key: entry.title, label: entry.title, children });
    } else {
      // The label doubles as the key, so two entries of one list need different labels.
      items.push({ key: entry.label, ...entry });
    }
  }
  return items;
}
