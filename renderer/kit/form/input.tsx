import { Input as AntdInput, AutoComplete } from 'antd';
import type { PasswordProps } from 'antd/es/input';
import { lazy, type ReactElement, Suspense } from 'react';
import { ThemeProvider } from '../theme-provider';
import { FormFieldContainer } from './form-field-container';
import { type InputProps, inputClassName } from './input-props';

// Flags and numbering plans of all countries are heavy, and most windows show no telephone field.
const PhoneInput = lazy(() => import('./phone-input'));

export function Input(props: InputProps) {
  if (props.type === 'tel') {
    return (
      <Suspense>
        <PhoneInput {...props} />
      </Suspense>
    );
  }
  const {
    label,
    help,
    errors,
    name,
    id = name,
    size,
    value,
    onChange,
    onBlur,
    disabled,
    validate,
    required,
    className,
    validateChanges,
    ...rest
  } = props;
  let field: ReactElement<Record<string, unknown>>;
  if (rest.type === 'autocomplete') {
    const { type: _, ...options } = rest;
    field = <AutoComplete {...options} id={id} disabled={disabled} className={className} />;
  } else {
    const { visibilityToggle, ...attributes } = rest;
    const common = {
      ...attributes,
      id,
      name,
      disabled,
      required,
      className: inputClassName(size, className),
    };
    field =
      rest.type === 'password' && visibilityToggle !== undefined ? (
        <AntdInput.Password {...(common as PasswordProps)} visibilityToggle={visibilityToggle} />
      ) : (
        <input {...common} />
      );
  }
  return (
    <ThemeProvider>
      <FormFieldContainer
        {...{ label, help, errors, value, onChange, onBlur, disabled, validateChanges }}
        error={validate?.()}
      >
        {field}
      </FormFieldContainer>
    </ThemeProvider>
  );
}
