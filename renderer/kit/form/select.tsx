/*
 * Renders an antd select with the kit's look inside a `FormFieldContainer`. The component holds
 * the open state itself and reports changes to the owner, while the value and the remaining antd
 * props pass straight through. The error comes from `validate`, called at each render, and
 * `validateChanges` is set for every select.
 */
import { faChevronDown, faXmark } from '@fortawesome/free-solid-svg-icons';
import { Select as AntdSelect, type SelectProps as AntdSelectProps } from 'antd';
import { type FocusEvent, useState } from 'react';
import { classNames } from '../class-names';
import { Icon } from '../icon';
import { FormSize } from '../types';
import { type FieldFrameProps, FormFieldContainer } from './form-field-container';
import type { FieldErrors } from './map-error';

/**
 * `size`, `allowClear` and `onBlur` come back in `SelectProps` with types of their own.
 */
type GivenProps = Omit<
  AntdSelectProps,
  'size' | 'open' | 'onOpenChange' | 'popupRender' | 'allowClear' | 'suffix' | 'suffixIcon' | 'onBlur'
>;

export interface SelectProps extends GivenProps, FieldFrameProps {
  errors?: FieldErrors;
  validate?(): string;
  size?: FormSize | `${FormSize}`;
  allowClear?: boolean;
  onBlur?(event: FocusEvent<HTMLElement>): void;
}

export function Select({
  label,
  help,
  errors,
  validate,
  size = FormSize.XXL,
  disabled,
  allowClear,
  defaultOpen = false,
  onDropdownVisibleChange,
  onBlur,
  popupClassName,
  className,
  dropdownRender,
  ...rest
}: SelectProps) {
  // `defaultOpen` only seeds the state.
  const [isOpen, setOpen] = useState(defaultOpen);
  return (
    <FormFieldContainer
      label={label}
      help={help}
      errors={errors}
      error={validate?.()}
      onBlur={onBlur}
      disabled={disabled}
      validateChanges
    >
      <AntdSelect
        {...rest}
        className={classNames('kit-select', `kit-size-${size}`, className)}
        classNames={{ popup: { root: classNames('kit-select-list', popupClassName) } }}
        disabled={disabled}
        open={isOpen}
        onOpenChange={(open) => {
          // `open` is controlled, so without this the list would stay as it is; the owner merely
          // listens.
          setOpen(open);
          onDropdownVisibleChange?.(open);
        }}
        popupRender={dropdownRender}
        suffix={<Icon icon={faChevronDown} />}
        allowClear={allowClear && { clearIcon: <Icon icon={faXmark} /> }}
      />
    </FormFieldContainer>
  );
}
