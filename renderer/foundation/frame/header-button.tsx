/*
 * Draws the icon buttons of a bar and, built on them, buttons that open a menu. `HeaderMenu` keeps
 * whether the menu is open and which element was clicked, and hands both to `OpenMenu`, which
 * isn't rendered before the first click. The open state also goes to the button as
 * `aria-expanded`, by which `HeaderButton` empties its tooltip.
 */
import type { IconDefinition } from '@fortawesome/fontawesome-svg-core';
import type { MenuProps } from 'antd';
import { type ButtonHTMLAttributes, useState } from 'react';
import { HoverTooltip, Icon } from '../../kit';
import { later } from '../../kit/later';
import type { OpenMenuProps } from './open-menu';

const OpenMenu = later<OpenMenuProps>(async () => (await import('../on-demand')).OpenMenu);

export interface HeaderButtonProps extends ButtonHTMLAttributes<HTMLButtonElement> {
  title: string;
  icon: IconDefinition;
}

/** An icon of the top bar; its title is its name and its tooltip. */
export function HeaderButton({ title, icon, children, ...rest }: HeaderButtonProps) {
  const isOpen = rest['aria-expanded'] === true;
  return (
    <HoverTooltip title={isOpen ? '' : title} withFocus>
      <button type="button" className="kit-icon-button header-button" aria-label={title} {...rest}>
        <Icon icon={icon} size="lg" />
        {children}
      </button>
    </HoverTooltip>
  );
}

export interface HeaderMenuProps extends HeaderButtonProps {
  items: MenuProps['items'];
  onOpen?(): void;
}

/** An icon that opens a menu. */
export function HeaderMenu({ items, onOpen, ...button }: HeaderMenuProps) {
  const [isOpen, setOpen] = useState(false);
  const [opener, setOpener] = useState<HTMLElement>();
  // Clicks on the button and changes from the menu both pass through here, so `onOpen` runs at
  // each opening and focus returns to the button at each closing.
  const changeOpen = (open: boolean) => {
    setOpen(open);
    if (open) onOpen?.();
    else opener?.focus();
  };
  return (
    <span>
      <HeaderButton
        {...button}
        aria-haspopup="menu"
        aria-expanded={isOpen}
        onClick={({ currentTarget }) => {
          setOpener(currentTarget);
          changeOpen(!isOpen);
        }}
      />
      {opener && <OpenMenu button={opener} items={items} isOpen={isOpen} onOpenChange={changeOpen} />}
    </span>
  );
}
