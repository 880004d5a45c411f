import type { YubiKeySlot } from '../../../../common/enums';
import { yubiKeySlots } from '../../../foundation/records/yubikey-slots';
import { RadioField, type RadioFieldProps } from '../../../foundation/widgets';

/** The place of a key and its certificate on a YubiKey. */
export function SlotField(props: Omit<RadioFieldProps<YubiKeySlot>, 'options'>) {
  return <RadioField {...props} options={yubiKeySlots} />;
}
