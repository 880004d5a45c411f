import { YubiKeySlot } from '../../../../common/enums';
import { RadioField, type RadioFieldProps } from '../../../foundation/widgets';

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
