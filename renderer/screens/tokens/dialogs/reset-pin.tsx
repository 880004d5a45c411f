import { useContext, useState } from 'react';
import { IPCMessage } from '../../../../common/ipc-message';
import { AppContext, ContextType } from '../../../foundation/app-context';
import { aboutToken, IPCContext } from '../../../foundation/ipc-context';
import { Misc } from '../../../foundation/misc';
import type { Toast } from '../../../foundation/toast-context';
import { traced } from '../../../foundation/traced';
import { useScreenTools, useStart } from '../../../foundation/use-screen-tools';
import {
  CopyToClipboard,
  DropdownSelect,
  HKWModal,
  InputStatus,
  PinField,
  readPin,
} from '../../../foundation/widgets';
import { Button, PageLevelBanner } from '../../../kit';
import type { TokenDialogProps } from '../dialog-props';
import { TokenLabel } from './token-label';
import './reset-pin.css';

/** Sets a new user PIN without the old one. The token loses its keys and certificates. */
export function ResetPinModal({ token, onClose, reload }: TokenDialogProps) {
  const { ipcInvoke } = useContext(IPCContext);
  const { loadContexts } = useContext(AppContext);
  const { client, t, pushToast } = useScreenTools();
  const [errors, setErrors] = useState({ soPin: '', pin: '', keyAlgo: '' });
  const [supportedKeyAlgo, setSupportedKeyAlgo] = useState<string[]>([]);
  const [selectedKeyAlgo, setSelectedKeyAlgo] = useState('');
  const [managementKey, setManagementKey] = useState('');
  const [failure, setFailure] = useState('');
  const isYubiKey = token.isYubiKey();

  useStart(async () => {
    if (!isYubiKey) return;
    const message = IPCMessage.create('Dashboard', { ...aboutToken(token.id), event: 'GetSupportedKeyAlgo' });
    // Without a choice the dialog can't be submitted, and says so.
    const reply = await ipcInvoke(message).catch(() => undefined);
    if (reply?.success && reply.data) setSupportedKeyAlgo(reply.data);
  });

  const checkNewPin = (pin: string) => {
    const { minPinLen, maxPinLen } = token.tokenInfo;
    if (!pin) return t('input.required');
    if (pin.length >= minPinLen && pin.length <= maxPinLen) return '';
    return t('reset-pin.msg.invalid-pin-length', { minlen: minPinLen, maxlen: maxPinLen });
  };

  const resetPin = traced('ResetPinModal.resetPin', async () => {
    if (managementKey) return false;
    const soPin = isYubiKey ? '' : readPin('soPIN');
    const pin = readPin('resetPIN');
    const found = {
      soPin: isYubiKey || soPin ? '' : t('input.required'),
      pin: checkNewPin(pin),
      keyAlgo: !isYubiKey || selectedKeyAlgo ? '' : t('input.required'),
    };
    setErrors(found);
    if (Object.values(found).some(Boolean)) return false;

    const title = t('reset-pin.title');
    let isDone = false;
    let toast: Toast;
    setFailure('');
    try {
      const reply = await client.resetPIN(token.id, soPin, pin, token.tokenInfo.label, selectedKeyAlgo);
      // This is the only time that the key is shown, so the dialog stays until the user closes it. The device can have
      // it also after a failure.
      if (isYubiKey && reply.managementKey) setManagementKey(reply.managementKey);
      else isDone = reply.success;
      if (!reply.success) throw new Error(reply.error);
      toast = { type: 'Success', title, message: t('reset-pin.msg.success') };
    } catch (error) {
      const message = t('reset-pin.msg.error', { error: Misc.getErrMsg(error) });
      setFailure(message);
      toast = { type: 'Error', title, message };
    }
    await loadContexts(ContextType.TOKEN);
    reload();
    pushToast(toast);
    return isDone;
  });

  const form = (
    <>
      <PageLevelBanner
        bannerType="warning"
        title={t('reset-pin.banner.title')}
        description={
          <ul className="reset-pin-reasons">
            <li>{t('reset-pin.banner.pt1')}</li>
            <li>{t('reset-pin.banner.pt2')}</li>
          </ul>
        }
      />
      {isYubiKey ? (
        <div className="kit-field">
          <DropdownSelect
            label={`${t('reset-pin.label.mgmt-key-algo')} *`}
            isVerticalDropdown
            items={supportedKeyAlgo.map((name) => ({ id: name, label: name, value: name }))}
            selectedValue={selectedKeyAlgo}
            selectDisabled={supportedKeyAlgo.length === 0}
            onSelectOption={setSelectedKeyAlgo}
          />
          <InputStatus status="error" message={errors.keyAlgo} />
        </div>
      ) : (
        <PinField
          id="soPIN"
          label={t('reset-pin.label.enter-admin-pin')}
          placeHolder={t(token.isHVL() ? 'pin.label.current' : 'pin.label.new')}
          error={errors.soPin}
        />
      )}
      <PinField
        id="resetPIN"
        label={t('reset-pin.label.enter-user-pin')}
        placeHolder={t('pin.label.new')}
        error={errors.pin}
      />
      <TokenLabel token={token} />
    </>
  );

  const newKey = (
    <>
      <PageLevelBanner
        bannerType={failure ? 'error' : 'success'}
        title={t('reset-pin.title')}
        description={failure || t('reset-pin.banner.reset-success')}
      />
      <div className="kit-field reset-pin-key">
        <strong>{t('reset-pin.label.generated-mgmt-key')}</strong>
        <p>{t('reset-pin.msg.generated-key')}</p>
        <CopyToClipboard
          valueToBeCopied={managementKey}
          toolTipMessage={t('reset-pin.msg.copy-key')}
          copiedToolTipMessage={t('reset-pin.msg.copy-key-success')}
        />
      </div>
    </>
  );

  return (
    <HKWModal
      title={t('reset-pin.title')}
      body={managementKey ? newKey : form}
      submitBtn={!managementKey && <Button type="submit">{t('button.reset-pin')}</Button>}
      onSubmit={resetPin}
      onClose={onClose}
    />
  );
}
