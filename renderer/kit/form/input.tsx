/*
 * Renders a labelled form field whose control is chosen by `type`. `tel` hands all props to a
 * telephone control with its own container; the other kinds become an antd `AutoComplete`, an antd
 * password box or a plain `<input>` inside `FormFieldContainer`. There the container, not the
 * control, receives `value`, `onChange` and `onBlur`.
 */
import { Input as AntdInput, AutoComplete } from 'antd';
import type { PasswordProps } from 'antd/es/input';
import type { ReactElement } from 'react';
import { later } from '../later';
import { FormFieldContainer } from './form-field-container';
import { type InputProps, inputClassName, type PhoneInputProps } from './input-props';

// Flags and numbering plans of all countries are heavy, and most windows show no telephone field.
const PhoneInput = later<PhoneInputProps>(async () => (await import('./phone-input')).default);

export function Input(props: InputProps) {
  if (props.type === 'tel') return <PhoneInput {...props} />;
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
    // `type` only picks this branch, so it is dropped before the options reach `AutoComplete`.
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
    // Even `visibilityToggle={false}` selects the antd box; only a password without that prop
    // stays a plain input.
    field =
      rest.type === 'password' && visibilityToggle !== undefined ? (
        <AntdInput.Password {...(common as PasswordProps)} visibilityToggle={visibilityToggle} />
      ) : (
        <input {...common} />
      );
  }
  return (
    <FormFieldContainer
      {...{ label, help, errors, value, onChange, onBlur, disabled, validateChanges }}
      error={validate?.()}
    >
      {field}
    </FormFieldContainer>
  );
}
