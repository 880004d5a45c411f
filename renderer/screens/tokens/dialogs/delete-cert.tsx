import { faExclamationCircle } from '@fortawesome/free-solid-svg-icons';
import { useContext } from 'react';
import { AppContext, ContextType } from '../../../foundation/app-context';
import { traced } from '../../../foundation/traced';
import { Trans } from '../../../foundation/trans';
import { useScreenTools } from '../../../foundation/use-screen-tools';
import { HKWModal } from '../../../foundation/widgets';
import { Button, Icon } from '../../../kit';
import type { CertDialogProps } from '../dialog-props';

/** Deletes a certificate with its key pair once the user agrees. */
export function DeleteModal({ cert, onClose, reload }: CertDialogProps) {
  const { loadContexts } = useContext(AppContext);
  const { client, t, pushToast } = useScreenTools();

  const deleteCert = traced('DeleteModal.deleteCert', async () => {
    try {
      await client.deleteCert(cert.tokenId, cert.id);
    } catch {
      pushToast({ type: 'Error', message: t('token.modals.delete-cert') });
      return true;
    }
    await loadContexts(ContextType.TOKEN);
    reload();
    pushToast({ type: 'Success', message: t('token.modals.delete') });
    return true;
  });

  return (
    <HKWModal
      title={
        <>
          <Icon icon={faExclamationCircle} color="var(--color-red)" /> {t('token.modals.delete-title')}
        </>
      }
      body={
        <p>
          <Trans i18nKey="token.modals.delete-msg" values={{ cn: cert.getCn() }} />
        </p>
      }
      submitBtn={
        <Button type="submit" buttonType="destructive">
          {t('button.delete')}
        </Button>
      }
      onSubmit={deleteCert}
      onClose={onClose}
    />
  );
}
