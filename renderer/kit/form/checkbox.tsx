import { Checkbox as AntdCheckbox, type CheckboxProps as AntdCheckboxProps } from 'antd';
import type { ReactNode } from 'react';
import { ThemeProvider } from '../theme-provider';

export interface CheckboxProps extends Omit<AntdCheckboxProps, 'onChange' | 'children'> {
  label?: ReactNode;
  onChange?(change: { checked: boolean }): void;
}

/** Shows what its owner passes back: a change reports the opposite of `checked`. */
export function Checkbox({ label, checked, onChange, ...rest }: CheckboxProps) {
  return (
    <ThemeProvider>
      <AntdCheckbox {...rest} checked={Boolean(checked)} onChange={() => onChange?.({ checked: !checked })}>
        {label}
      </AntdCheckbox>
    </ThemeProvider>
  );
}
