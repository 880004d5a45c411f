import { useContext, useState } from 'react';
import { IPCMessage } from '../../../../common/ipc-message';
import { aboutToken, IPCContext } from '../../../foundation/ipc-context';
import { Misc } from '../../../foundation/misc';
import type { Toast } from '../../../foundation/toast-context';
import { traced } from '../../../foundation/traced';
import { useScreenTools } from '../../../foundation/use-screen-tools';
import { HKWModal, PinField, readPin } from '../../../foundation/widgets';
import { Button } from '../../../kit';
import type { TokenDialogProps } from '../dialog-props';

export interface ChangePinModalProps extends TokenDialogProps {
  /** Changes the administrator PIN and the user PIN together. */
  changeSoAndUserPin?: boolean;
}

type FieldName = 'changePIN' | 'newPIN' | 'chkPIN' | 'soPIN' | 'soNewPIN';
type Fields = readonly (readonly [name: FieldName, label: string])[];

const USER_FIELDS: Fields = [
  ['changePIN', 'pin.label.current'],
  ['newPIN', 'pin.label.new'],
  ['chkPIN', 'change-pin.label.confirm-pin'],
];
const SO_AND_USER_FIELDS: Fields = [
  ['soPIN', 'pin.label.current-admin'],
  ['soNewPIN', 'pin.label.new-admin'],
  ['changePIN', 'pin.label.current-user'],
  ['newPIN', 'pin.label.new-user'],
];

export function ChangePinModal({ token, onClose, reload, changeSoAndUserPin = false }: ChangePinModalProps) {
  const { ipcInvoke } = useContext(IPCContext);
  const { t, pushToast } = useScreenTools();
  const [errors, setErrors] = useState<Partial<Record<FieldName, string>>>({});
  const fields = changeSoAndUserPin ? SO_AND_USER_FIELDS : USER_FIELDS;

  const requestChange = (pins: Partial<Record<FieldName, string>>) =>
    ipcInvoke(
      IPCMessage.create('Dashboard', {
        ...aboutToken(token.id),
        event: 'ChangePin',
        userOldPin: pins.changePIN,
        userNewPin: pins.newPIN,
        soUserOldPin: pins.soPIN ?? '',
        soUserNewPin: pins.soNewPIN ?? '',
        userType: changeSoAndUserPin ? 'UserAndSO' : 'User',
      }),
    );

  const changePin = traced('ChangePinModal.changePin', async () => {
    const pins = Object.fromEntries(fields.map(([name]) => [name, readPin(name)]));
    const found: typeof errors = {};
    for (const [name] of fields) if (!pins[name]) found[name] = t('input.required');
    if (pins.chkPIN && pins.chkPIN !== pins.newPIN) found.chkPIN = t('change-pin.msg.mismatch');
    setErrors(found);
    if (Object.keys(found).length > 0) return false;

    // The change ends the login of a YubiKey, whether it succeeds or not.
    const endsLogin = token.isYubiKey() && token.loginSessionValidity > 0;
    const referToVendor = t('change-pin.msg.refer-doc');
    const loggedOut = `${t('change-pin.msg.yubikey-change-fail')} ${referToVendor}`;
    const toast: Toast = { type: 'Error', title: t('change-pin.title'), message: referToVendor };
    let isPageStale = endsLogin;
    try {
      const { success, error } = await requestChange(pins);
      if (success) {
        toast.type = 'Success';
        toast.message = t(
          endsLogin ? 'change-pin.msg.yubikey-change-success' : 'change-pin.msg.title.change-success',
        );
        isPageStale ||= token.isHVL() && changeSoAndUserPin;
      } else if (endsLogin) toast.message = loggedOut;
      else if (!token.isYubiKey()) toast.message = error || t('change-pin.msg.title.change-fail');
    } catch (error) {
      isPageStale &&= Boolean((error as { code?: unknown }).code);
      toast.message = isPageStale ? loggedOut : `${Misc.getErrMsg(error)} ${referToVendor}`;
    }
    if (isPageStale) reload();
    pushToast(toast);
    return true;
  });

  return (
    <HKWModal
      title={t('change-pin.title')}
      body={fields.map(([name, label]) => (
        <PinField key={name} id={name} label={t(label)} error={errors[name]} />
      ))}
      submitBtn={<Button type="submit">{t('button.change-pin')}</Button>}
      onSubmit={changePin}
      onClose={onClose}
    />
  );
}
