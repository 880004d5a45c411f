import { useContext } from 'react';
import { IPCContext } from '../../../foundation/ipc-context';
import { Misc } from '../../../foundation/misc';
import {
  componentSystem,
  type RegistrationStep,
  registrationTitle,
  requestRegistration,
} from '../../../foundation/registration/registration';
import { traced } from '../../../foundation/traced';
import { Trans } from '../../../foundation/trans';
import { useScreenTools } from '../../../foundation/use-screen-tools';
import { HKWModal } from '../../../foundation/widgets';
import { Button } from '../../../kit';
import type { TokenDialogProps } from '../dialog-props';

export interface RegProvTokenModalProps extends TokenDialogProps {
  step: RegistrationStep;
}

/** Registers the key store with the operating system, or changes its registration. */
export function RegProvTokenModal({ token, step, onClose }: RegProvTokenModalProps) {
  const { ipcInvoke } = useContext(IPCContext);
  const { t, pushToast } = useScreenTools();
  const mustRemoveFirst = step.option === 'remove_install';
  const texts = `register.${mustRemoveFirst ? 'win' : componentSystem()}`;

  const clickSubmit = traced('RegProvTokenModal.clickSubmit', async () => {
    if (mustRemoveFirst && !Misc.isWin()) throw new Error(t('register.error.mac-unsupported'));
    const title = t(`${texts}.${step.text}`);
    const failure = { type: 'Error', title, message: t(`${texts}.${step.text}-fail`) } as const;
    try {
      const success = await requestRegistration(ipcInvoke, token.id, step.option);
      pushToast(success ? { type: 'Success', title, message: t(`${texts}.${step.text}-succ`) } : failure);
      return true;
    } catch {
      pushToast(failure);
      return false;
    }
  });

  return (
    <HKWModal
      title={t(registrationTitle(step))}
      body={
        <>
          <p>
            <Trans i18nKey={`${texts}.${token.isQRE() ? 'qre-' : ''}${step.text}-msg`} />
          </p>
          {Misc.isWin() && <p>{t(`${texts}.${step.text}-note`)}</p>}
        </>
      }
      loadingTxt={t(`${texts}.${step.text}-load`)}
      submitBtn={<Button type="submit">{t('button.submit')}</Button>}
      onSubmit={clickSubmit}
      onClose={onClose}
    />
  );
}
