import type { AutoCompleteProps } from 'antd';
import type { PasswordProps } from 'antd/es/input';
import type { ChangeEvent, FocusEvent, InputHTMLAttributes } from 'react';
import { classNames } from '../class-names';
import type { FormSize, InputType } from '../types';
import type { FieldFrameProps } from './form-field-container';
import type { FieldErrors } from './map-error';

export interface InputFrameProps extends FieldFrameProps {
  id?: string;
  name?: string;
  errors?: FieldErrors;
  size?: FormSize | `${FormSize}`;
  value?: string;
  disabled?: boolean;
  required?: boolean;
  className?: string;
  /** Takes the place of the kit's own check. Gives the error's text, empty when there is none. */
  validate?(): string;
  validateChanges?: boolean;
  onBlur?(event: FocusEvent<HTMLElement>): void;
}

type ElementType =
  | `${Exclude<InputType, InputType.TELEPHONE | InputType.AUTOCOMPLETE>}`
  | 'color'
  | 'date'
  | 'datetime-local'
  | 'hidden'
  | 'month'
  | 'time'
  | 'week';
type ElementProps = Omit<InputHTMLAttributes<HTMLInputElement>, keyof InputFrameProps | 'type' | 'onChange'>;

export interface PlainInputProps extends InputFrameProps, ElementProps {
  type?: ElementType;
  onChange?(event: ChangeEvent<HTMLInputElement>): void;
  /** With "password": offers a button that shows the text, set as the control kit describes it. */
  visibilityToggle?: PasswordProps['visibilityToggle'];
}

export interface PhoneInputProps extends InputFrameProps, ElementProps {
  type: `${InputType.TELEPHONE}`;
  /** Receives the number in international form, nothing when the field is empty. */
  onChange?(number: string | undefined): void;
  /** The country chosen at first. */
  countryCode?: string;
}

export interface AutoCompleteInputProps
  extends InputFrameProps,
    Omit<AutoCompleteProps, keyof InputFrameProps | 'type' | 'onChange'> {
  type: `${InputType.AUTOCOMPLETE}`;
  onChange?(text: string): void;
}

export type InputProps = PlainInputProps | PhoneInputProps | AutoCompleteInputProps;

export function inputClassName(size: InputFrameProps['size'], className?: string): string {
  return classNames('kit-input', size && `kit-size-${size}`, className);
}
