import { Dropdown, type DropdownProps } from 'antd';
import { useRef } from 'react';
import { themed } from '../../kit/theme-provider';

const ThemedDropdown = themed(Dropdown);

/** A menu that a click on the button inside opens. When it closes, the keyboard is at the button again. */
export function MenuDropdown({ menu, onOpenChange, ...rest }: DropdownProps) {
  const opener = useRef<Element>(null);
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
        onClick: (info) => {
          // The key that chose an entry would press the button too, and open the menu again.
          info.domEvent.preventDefault();
          menu?.onClick?.(info);
        },
      }}
    />
  );
}
