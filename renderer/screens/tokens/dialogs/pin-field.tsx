import type { ReactNode } from 'react';
import { InputStatus, PasswordInput, type PasswordInputProps } from '../../../foundation/widgets';

export interface PasswordFieldProps extends PasswordInputProps {
  id: string;
  label: string;
  error?: string;
  /** Stands under the field. */
  children?: ReactNode;
}

/** A secret with its error. What is typed stays in the field until `readPin` takes it on submit. */
export function PasswordField({ label, error, children, ...field }: PasswordFieldProps) {
  const errorId = `${field.id}-error`;
  return (
    <div className="kit-field">
      <label className="kit-field-label" htmlFor={field.id}>
        {label}
      </label>
      <PasswordInput {...field} aria-invalid={Boolean(error)} aria-describedby={error && errorId} />
      <InputStatus id={errorId} status="error" message={error} />
      {children}
    </div>
  );
}

/** The same for a required PIN. */
export function PinField({ label, ...field }: PasswordFieldProps) {
  return <PasswordField {...field} label={`${label} *`} />;
}

export function readPin(id: string): string {
  return (document.getElementById(id) as HTMLInputElement).value;
}
