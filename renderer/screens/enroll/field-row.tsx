import type { ReactNode } from 'react';
import { InputStatus } from '../../foundation/widgets';
import type { FormField } from './form-fields';

export interface FieldRowProps {
  field: FormField;
  /** What the user typed. */
  text?: string;
  error?: string;
  isLocked: boolean;
  onChange(text: string): void;
  /** Stands under the field. */
  children?: ReactNode;
}

export function FieldRow({ field, text = '', error, isLocked, onChange, children }: FieldRowProps) {
  const { elementId, label, isMandatory, isMultiValue, source, value } = field;
  const errorId = `${elementId}-error`;
  const common = {
    id: elementId,
    className: 'kit-input',
    value: value || text,
    disabled: source !== 'USER_INPUT' || isLocked,
    'aria-required': isMandatory,
    'aria-invalid': Boolean(error),
    'aria-describedby': error && errorId,
  };
  return (
    <div className={error ? 'kit-field kit-field-invalid' : 'kit-field'}>
      <label className="kit-field-label" htmlFor={elementId}>
        {label}
        {isMandatory && <span className="enroll-required"> *</span>}
      </label>
      {isMultiValue ? (
        <textarea {...common} rows={3} onChange={({ target }) => onChange(target.value)} />
      ) : (
        <input {...common} onChange={({ target }) => onChange(target.value)} />
      )}
      <InputStatus id={errorId} status="error" message={error} />
      {children}
    </div>
  );
}
