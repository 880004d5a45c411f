import { InputStatus, PasswordInput } from '../../../foundation/widgets';

export interface PinFieldProps {
  id: string;
  label: string;
  placeHolder?: string;
  error?: string;
}

/** A required PIN with its error. What is typed stays in the field until `readPin` takes it on submit. */
export function PinField({ id, label, placeHolder, error }: PinFieldProps) {
  return (
    <div className="kit-field">
      <label className="kit-field-label" htmlFor={id}>
        {label} *
      </label>
      <PasswordInput id={id} placeHolder={placeHolder} />
      <InputStatus status="error" message={error} />
    </div>
  );
}

export function readPin(id: string): string {
  return (document.getElementById(id) as HTMLInputElement).value;
}
