import { Radio } from 'antd';
import { type ReactNode, useId } from 'react';
import { YubiKeySlot } from '../../../../common/enums';
import './fields.css';

export interface RadioFieldProps<Value> {
  label: ReactNode;
  help?: ReactNode;
  options: { value: Value; label: ReactNode }[];
  value: Value;
  onChange(value: Value): void;
  disabled?: boolean;
}

export function RadioField<Value>({
  label,
  help,
  options,
  value,
  onChange,
  disabled,
}: RadioFieldProps<Value>) {
  const id = useId();
  return (
    <div className="kit-field">
      <div className="kit-field-label" id={id}>
        {label}
      </div>
      {help && <div className="kit-field-help">{help}</div>}
      <Radio.Group
        aria-labelledby={id}
        className="radio-field"
        options={options}
        value={value}
        disabled={disabled}
        onChange={({ target }) => onChange(target.value)}
      />
    </div>
  );
}

/** Named as on the key itself, in every language. */
const SLOTS = [
  { value: YubiKeySlot.Authentication, label: 'Authentication' },
  { value: YubiKeySlot.DigitalSignature, label: 'Digital Signature' },
  { value: YubiKeySlot.KeyManagement, label: 'Key Management' },
  { value: YubiKeySlot.CardAuthentication, label: 'Card Authentication' },
];

/** The place of a key and its certificate on a YubiKey. */
export function SlotField(props: Omit<RadioFieldProps<YubiKeySlot>, 'options'>) {
  return <RadioField {...props} options={SLOTS} />;
}
