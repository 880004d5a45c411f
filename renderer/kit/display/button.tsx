import type { ButtonHTMLAttributes, ReactNode } from 'react';
import { classNames } from '../class-names';
import { ButtonType } from '../types';
import './button.css';

export interface ButtonProps extends ButtonHTMLAttributes<HTMLButtonElement> {
  /** The enumeration's value may stand for it. */
  buttonType?: ButtonType | `${ButtonType}`;
  small?: boolean;
  icon?: ReactNode;
}

/** Without a `type` it submits the form around it. A `className` takes the place of the kit's look. */
export function Button({ children, buttonType = ButtonType.PRIMARY, small, icon, ...rest }: ButtonProps) {
  return (
    <button
      className={classNames('kit-button', `kit-button-${buttonType}`, small && 'kit-button-small')}
      {...rest}
    >
      {icon && <span className="kit-button-icon">{icon}</span>} {children}
    </button>
  );
}
