import { useContext } from 'react';
import type { RegistrationOption } from '../../../../common/token-results';
import { IPCContext } from '../../../foundation/ipc-context';
import { Misc } from '../../../foundation/misc';
import { requestRegistration } from '../../../foundation/registration/registration';
import { registrationTexts } from '../../../foundation/registration/registration-texts';
import { traced } from '../../../foundation/traced';
import { Trans } from '../../../foundation/trans';
import { useScreenTools } from '../../../foundation/use-screen-tools';
import { HKWModal } from '../../../foundation/widgets';
import { Button } from '../../../kit';
import type { TokenDialogProps } from '../dialog-props';

export interface RegProvTokenModalProps extends TokenDialogProps {
  step: RegistrationOption;
}

/** Registers the key store with the operating system, or changes its registration. */
export function RegProvTokenModal({ token, step, onClose }: RegProvTokenModalProps) {
  const { ipcInvoke } = useContext(IPCContext);
  const { t, pushToast } = useScreenTools();
  const texts = registrationTexts(step);

  const clickSubmit = traced('RegProvTokenModal.clickSubmit', async () => {
    if (step === 'remove_install' && !Misc.isWin()) throw new Error(t('register.error.mac-unsupported'));
    const title = t(texts.outcome);
    const failure = { type: 'Error', title, message: t(texts.failure) } as const;
    try {
      const success = await requestRegistration(ipcInvoke, token.id, step);
      pushToast(success ? { type: 'Success', title, message: t(texts.success) } : failure);
      return true;
    } catch {
      pushToast(failure);
      return false;
    }
  });

  return (
    <HKWModal
      title={t(texts.title)}
      body={
        <>
          <p>
            <Trans i18nKey={token.isQRE() ? texts.agentBody : texts.body} />
          </p>
          {Misc.isWin() && texts.note && <p>{t(texts.note)}</p>}
        </>
      }
      loadingTxt={t(texts.loading)}
      submitBtn={<Button type="submit">{t('button.submit')}</Button>}
      onSubmit={clickSubmit}
      onClose={onClose}
    />
  );
}
