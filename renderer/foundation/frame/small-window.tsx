import type { ReactNode } from 'react';
import appIcon from '../../../assets/icons/keyward.svg';
import './small-window.css';

/** The frame of the windows in which the user enrolls a certificate or accepts terms. */
export function SmallWindow({ children }: { children: ReactNode }) {
  return (
    <div className="small-window">
      <header>
        <img src={appIcon} alt="" /> <strong>Halvern Keyward</strong>
      </header>
      <main>{children}</main>
    </div>
  );
}

export interface WindowContentProps {
  /** Stay in view under a long content. */
  buttons: ReactNode;
  children: ReactNode;
}

export function WindowContent({ buttons, children }: WindowContentProps) {
  return (
    <>
      <div className="small-window-content">{children}</div>
      <div className="window-buttons">{buttons}</div>
    </>
  );
}
