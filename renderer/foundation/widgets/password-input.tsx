import { Input } from 'antd';
import type { ChangeEvent, KeyboardEvent } from 'react';
import { useTranslation } from 'react-i18next';

export interface PasswordInputProps {
  id?: string;
  placeHolder?: string;
  /** The first text. The field keeps what is typed to itself; a dialog may read it there when it is submitted. */
  defaultValue?: string;
  handleChange?(event: ChangeEvent<HTMLInputElement>): void;
  onPressEnter?(event: KeyboardEvent<HTMLInputElement>): void;
  isDisabled?: boolean;
  disablePasswordToggle?: boolean;
  readOnly?: boolean;
  className?: string;
}

/** A masked field with a control that shows the text. */
export function PasswordInput({
  placeHolder,
  handleChange,
  isDisabled,
  disablePasswordToggle,
  ...rest
}: PasswordInputProps) {
  const { t } = useTranslation();
  const placeholder = placeHolder ?? t('passwordInput.pin');
  return (
    <Input.Password
      {...rest}
      placeholder={placeholder}
      aria-label={rest.id ? undefined : placeholder}
      autoComplete="off"
      disabled={isDisabled}
      visibilityToggle={!disablePasswordToggle}
      onChange={handleChange}
    />
  );
}
