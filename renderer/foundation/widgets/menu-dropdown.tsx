import { Dropdown, type DropdownProps } from 'antd';
import { useRef } from 'react';
import { themed } from '../../kit/theme-provider';

const ThemedDropdown = themed(Dropdown);

/** Within so many, the control kit looks once whether a sub-menu is drawn. A busy computer isn't ready by then. */
const KIT_FRAMES = 6;
const ENTRIES = '[role=menuitem]:not([aria-disabled=true])';

/** A menu that a click on the button inside opens. When it closes, the keyboard is at the button again. */
export function MenuDropdown({ menu, onOpenChange, ...rest }: DropdownProps) {
  const opener = useRef<Element>(null);
  const entering = useRef(0);

  /** Brings the keyboard into the sub-menu that has opened, unless the control kit has done so. */
  const enterSubMenu = (parent: Element, frame = 1) => {
    entering.current = requestAnimationFrame(() => {
      const subMenuId = parent.querySelector('[aria-expanded=true]')?.getAttribute('aria-controls');
      if (!subMenuId || !parent.contains(document.activeElement)) return;
      const first = document.getElementById(subMenuId)?.querySelector<HTMLElement>(ENTRIES);
      if (frame > KIT_FRAMES) first?.focus({ preventScroll: true });
      enterSubMenu(parent, frame + 1);
    });
  };

  return (
    <ThemedDropdown
      {...rest}
      trigger={['click']}
      autoFocus
      // Kept, it would open again with the sub-menu that was used last.
      destroyOnHidden
      onOpenChange={(isOpen, info) => {
        if (isOpen) opener.current = document.activeElement;
        else if (opener.current instanceof HTMLElement) opener.current.focus();
        onOpenChange?.(isOpen, info);
      }}
      menu={{
        ...menu,
        onKeyDown: ({ key, currentTarget, target }) => {
          cancelAnimationFrame(entering.current);
          // The keys of a sub-menu arrive here too.
          const isInside = currentTarget.contains(target as Element);
          if (isInside && (key === 'ArrowRight' || key === 'Enter')) enterSubMenu(currentTarget);
        },
        onClick: (info) => {
          // The key that chose an entry would press the button too, and open the menu again.
          info.domEvent.preventDefault();
          menu?.onClick?.(info);
        },
      }}
    />
  );
}
