import { Radio } from 'antd';
import { type ReactNode, useId } from 'react';
import './fields.css';

export interface RadioFieldProps<Value> {
  label: ReactNode;
  help?: ReactNode;
  options: { value: Value; label: ReactNode }[];
  value: Value;
  onChange(value: Value): void;
  disabled?: boolean;
}

export function RadioField<Value>({
  label,
  help,
  options,
  value,
  onChange,
  disabled,
}: RadioFieldProps<Value>) {
  const id = useId();
  return (
    <div className="kit-field">
      <div className="kit-field-label" id={id}>
        {label}
      </div>
      {help && <div className="kit-field-help">{help}</div>}
      <Radio.Group
        aria-labelledby={id}
        className="radio-field"
        options={options}
        value={value}
        disabled={disabled}
        onChange={({ target }) => onChange(target.value)}
      />
    </div>
  );
}
