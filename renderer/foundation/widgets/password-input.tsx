import { faEye, faEyeSlash } from '@fortawesome/free-solid-svg-icons';
import { type AriaAttributes, type ChangeEvent, type KeyboardEvent, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { controlLocales, Icon } from '../../kit';
import './widgets.css';

export interface PasswordInputProps extends Pick<AriaAttributes, 'aria-invalid' | 'aria-describedby'> {
  id?: string;
  placeHolder?: string;
  /** The first text; later ones are ignored. */
  defaultValue?: string;
  handleChange?(event: ChangeEvent<HTMLInputElement>): void;
  onPressEnter?(event: KeyboardEvent<HTMLInputElement>): void;
  isDisabled?: boolean;
  disablePasswordToggle?: boolean;
  readOnly?: boolean;
  className?: string;
}

/**
 * A masked field with a control that shows the text. What is typed is in the element alone: a dialog reads it there
 * when it is submitted.
 */
export function PasswordInput({
  placeHolder,
  handleChange,
  onPressEnter,
  isDisabled,
  disablePasswordToggle,
  className = '',
  ...rest
}: PasswordInputProps) {
  const { t, i18n } = useTranslation();
  const [isVisible, setVisible] = useState(false);
  const placeholder = placeHolder ?? t('passwordInput.pin');
  const { show, hide } = controlLocales[i18n.language as keyof typeof controlLocales]?.global ?? {};
  return (
    <span className={`password-input ${className}`}>
      <input
        {...rest}
        className="kit-input"
        type={isVisible ? 'text' : 'password'}
        placeholder={placeholder}
        aria-label={rest.id ? undefined : placeholder}
        autoComplete="off"
        spellCheck={false}
        disabled={isDisabled}
        onChange={handleChange}
        onKeyDown={(event) => {
          if (event.key === 'Enter') onPressEnter?.(event);
        }}
      />
      {!disablePasswordToggle && (
        <button
          type="button"
          className="kit-icon-button"
          aria-label={isVisible ? hide : show}
          aria-pressed={isVisible}
          disabled={isDisabled}
          onClick={() => setVisible(!isVisible)}
        >
          <Icon icon={isVisible ? faEye : faEyeSlash} />
        </button>
      )}
    </span>
  );
}
