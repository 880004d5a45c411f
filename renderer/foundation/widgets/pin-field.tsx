import { PasswordField, type PasswordFieldProps } from './password-field';

/** A required PIN. What is typed stays in the field until `readPin` takes it on submit. */
export function PinField({ label, ...field }: PasswordFieldProps) {
  return <PasswordField {...field} label={`${label} *`} />;
}

export function readPin(id: string): string {
  return (document.getElementById(id) as HTMLInputElement).value;
}
