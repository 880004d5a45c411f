import { faChevronDown } from '@fortawesome/free-solid-svg-icons';
import { Dropdown, type MenuProps } from 'antd';
import { useRef } from 'react';
import { Button, Icon } from '../../kit';

export interface MenuAction {
  label: string;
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
  const buttonRef = useRef<HTMLSpanElement>(null);
  const run = (action: MenuAction) => () => {
    // A dialog that opens now gives the focus back to where it is at this moment.
    buttonRef.current?.querySelector('button')?.focus();
    action.onClick();
  };
  return (
    <Dropdown trigger={['click']} placement="bottomLeft" autoFocus menu={{ items: toMenuItems(items, run) }}>
      <span ref={buttonRef} className="quick-actions">
        <Button type="button" buttonType="secondary" small aria-haspopup="menu" onClick={onClick}>
          {title} <Icon icon={faChevronDown} />
        </Button>
      </span>
    </Dropdown>
  );
}

type MenuItems = NonNullable<MenuProps['items']>;

function toMenuItems(entries: MenuEntry[], run: (action: MenuAction) => () => void): MenuItems {
  const items: MenuItems = [];
  for (const entry of entries) {
    if (!entry) continue;
    if (entry === 'divider') {
      // Nothing stands above it for a token that isn't initialised.
      if (items.length > 0) items.push({ type: 'divider' });
    } else if ('items' in entry) {
      const children = toMenuItems(entry.items, run);
      if (children.length > 0) items.push({ key: entry.title, label: entry.title, children });
    } else {
      items.push({ key: entry.label, label: entry.label, onClick: run(entry) });
    }
  }
  return items;
}
