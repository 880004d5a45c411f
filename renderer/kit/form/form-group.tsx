import type { ReactNode } from 'react';
import type { FormSize } from '../types';
import './form.css';

export interface FormGroupProps {
  children?: ReactNode;
  /** Greatest width of each column; without it the columns share the width. */
  colWidth?: FormSize | `${FormSize}`;
}

export function FormGroup({ children, colWidth }: FormGroupProps) {
  return (
    <div
      className="kit-form-group"
      style={colWidth && { gridAutoColumns: `minmax(0, var(--width-${colWidth}))` }}
    >
      {children}
    </div>
  );
}
