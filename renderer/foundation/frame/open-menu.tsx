import type { MenuProps } from 'antd';
import { type Ref, useImperativeHandle } from 'react';
import { MenuDropdown } from '../widgets/menu-dropdown';

export interface OpenMenuProps {
  /** The menu hangs under it. */
  button: HTMLElement;
  items: MenuProps['items'];
  isOpen: boolean;
  onOpenChange(isOpen: boolean): void;
}

/** The menu of a button that was drawn before it. */
export function OpenMenu({ button, items, isOpen, onOpenChange }: OpenMenuProps) {
  return (
    <MenuDropdown
      placement="bottomRight"
      open={isOpen}
      onOpenChange={onOpenChange}
      classNames={{ root: 'header-menu' }}
      menu={{ items, selectable: false }}
    >
      <StandIn element={button} />
    </MenuDropdown>
  );
}

/** The control kit takes it for the element: it hangs menus only under what is drawn inside them. */
function StandIn({ element, ref }: { element: HTMLElement; ref?: Ref<HTMLElement> }) {
  useImperativeHandle(ref, () => element, [element]);
  return null;
}
