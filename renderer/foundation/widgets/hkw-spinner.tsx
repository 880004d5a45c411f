import type { ReactNode } from 'react';
import { Spinner } from '../../kit';
import './widgets.css';

/** What a screen shows while it loads; the children say what it waits for. */
export function HKWSpinner({ children }: { children?: ReactNode }) {
  return (
    <div className="hkw-spinner">
      <Spinner />
      {children && <div>{children}</div>}
    </div>
  );
}
