import type { ReactNode } from 'react';
import { classNames } from '../class-names';
import type { FormSize } from '../types';
import './form.css';

export interface FormGroupProps {
  children?: ReactNode;
  /** Greatest width of each column; without it the columns share the width. */
  colWidth?: FormSize | `${FormSize}`;
}

export function FormGroup({ children, colWidth }: FormGroupProps) {
  return (
    <div className={classNames('kit-form-group', colWidth && `kit-columns-${colWidth}`)}>{children}</div>
  );
}
