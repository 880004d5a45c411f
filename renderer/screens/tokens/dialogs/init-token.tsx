import { useContext, useState } from 'react';
import { ContextPath } from '../../../../common/context-path';
import { AppContext, ContextType } from '../../../foundation/app-context';
import { Misc } from '../../../foundation/misc';
import { traced } from '../../../foundation/traced';
import { useScreenTools } from '../../../foundation/use-screen-tools';
import { HKWModal, PinField, readPin } from '../../../foundation/widgets';
import { Button } from '../../../kit';
import type { TokenDialogProps } from '../dialog-props';
import { isValidPIN } from './pin-length';
import { TokenLabel } from './token-label';

/** Gives a new token its first PINs. */
export function InitTokenModal({ token, onClose }: TokenDialogProps) {
  const { loadContexts, navi } = useContext(AppContext);
  const { client, t, pushToast } = useScreenTools();
  const [errors, setErrors] = useState({ soPin: '', userPin: '' });

  const initialize = traced('InitTokenModal.initialize', async () => {
    const soPin = readPin('initSoPIN');
    const userPin = readPin('initUserPIN');
    const soCheck = isValidPIN(token, soPin, t);
    const userCheck = isValidPIN(token, userPin, t);
    setErrors({ soPin: soCheck.error, userPin: userCheck.error });
    if (!soCheck.valid || !userCheck.valid) return false;

    const title = t('init-token.title');
    let tokenId: string;
    try {
      ({ tokenId } = await client.initToken(token.id, soPin, userPin, token.tokenInfo.label));
    } catch (error) {
      const message = t('init-token.msg.error', { error: Misc.getErrMsg(error) });
      pushToast({ type: 'Error', title, message });
      return false;
    }
    await loadContexts(ContextType.TOKEN);
    if (tokenId !== token.id) navi(`${ContextPath.TOKENS}/${token.path}/${tokenId}`);
    pushToast({ type: 'Success', title, message: t('init-token.msg.success') });
    return true;
  });

  return (
    <HKWModal
      title={t('init-token.title')}
      body={
        <>
          <TokenLabel token={token} />
          <PinField id="initSoPIN" label={t('init-token.label.new-admin-pass')} error={errors.soPin} />
          <PinField id="initUserPIN" label={t('init-token.label.new-user-pin')} error={errors.userPin} />
        </>
      }
      submitBtn={<Button type="submit">{t('button.init')}</Button>}
      onSubmit={initialize}
      onClose={onClose}
    />
  );
}
