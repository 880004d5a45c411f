import { faAngleDown } from '@fortawesome/free-solid-svg-icons';
import type { MouseEvent, ReactNode } from 'react';
import { Icon } from '../icon';
import { Popup } from '../popup';
import { Tooltip } from '../tooltip';
import './bar-menu.css';

interface BarMenuProps {
  tip: string;
  /** The button's name, where the tooltip says something else. */
  name?: string;
  icon: ReactNode;
  /** Absent for a button without a pop-up. */
  isOpen?: boolean;
  onClick?(event: MouseEvent): void;
  onClose(): void;
  /** The pop-up's content. */
  children: ReactNode;
}

/** A button of the bar above a table, with the pop-up that hangs under it. */
export function BarMenu({ tip, name = tip, icon, isOpen, onClick, onClose, children }: BarMenuProps) {
  return (
    <span className="kit-anchored">
      <Tooltip title={tip} placement="top" open={isOpen ? false : undefined}>
        <button
          type="button"
          className="kit-bar-button"
          aria-label={name}
          aria-expanded={isOpen}
          onClick={onClick}
        >
          {icon}
          {isOpen !== undefined && <Icon icon={faAngleDown} />}
        </button>
      </Tooltip>
      {isOpen && (
        <Popup onClose={onClose} placement="bottomRight">
          {children}
        </Popup>
      )}
    </span>
  );
}
