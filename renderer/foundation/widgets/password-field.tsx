import type { ReactNode } from 'react';
import { InputStatus } from './input-status';
import { PasswordInput, type PasswordInputProps } from './password-input';

export interface PasswordFieldProps extends PasswordInputProps {
  id: string;
  label: string;
  error?: string;
  /** Stands under the field. */
  children?: ReactNode;
}

/** A masked field with its label and its error. */
export function PasswordField({ label, error, children, ...field }: PasswordFieldProps) {
  const errorId = `${field.id}-error`;
  const descriptions = [error && errorId, field['aria-describedby']].filter(Boolean);
  return (
    <div className="kit-field">
      <label className="kit-field-label" htmlFor={field.id}>
        {label}
      </label>
      <PasswordInput
        {...field}
        aria-invalid={Boolean(error)}
        aria-describedby={descriptions.join(' ') || undefined}
      />
      <InputStatus id={errorId} status="error" message={error} />
      {children}
    </div>
  );
}
