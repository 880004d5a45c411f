import { useContext, useState } from 'react';
import { AppContext, ContextType } from '../../../foundation/app-context';
import { Misc } from '../../../foundation/misc';
import { traced } from '../../../foundation/traced';
import { useScreenTools } from '../../../foundation/use-screen-tools';
import { FileField, HKWModal, PasswordField, readPin } from '../../../foundation/widgets';
import { Button } from '../../../kit';
import type { TokenDialogProps } from '../dialog-props';

const PASSWORD_ID = 'import-key-password';

/** Takes a private key alone. No command imports one yet, so it always ends with the failure. */
export function ImportKeyModal({ token, onClose }: TokenDialogProps) {
  const { loadContexts } = useContext(AppContext);
  const { client, t, pushToast } = useScreenTools();
  const [file, setFile] = useState<File>();
  const extension = Misc.getFileExtension(file?.name ?? '');
  const isEncrypted = extension === 'p8b';

  const importKey = traced('ImportKeyModal.importKey', async () => {
    if (!file) return true;
    const password = isEncrypted ? readPin(PASSWORD_ID) : '';
    const isImported = await Misc.readFileAsBase64(file)
      .then((data) => client.importKey(token.id, extension, data, password))
      .catch(() => false);
    const title = t('import-key.title');
    if (isImported) {
      await loadContexts(ContextType.TOKEN);
      pushToast({ type: 'Success', title, message: t('import-key.cert-import') });
    } else pushToast({ type: 'Error', title, message: t('import-key.import-failed') });
    return true;
  });

  return (
    <HKWModal
      title={t('import-key.title')}
      body={
        <>
          <FileField label="Select file (pem, p8b(Encrypted Key with PKCS#8))" onChoose={setFile} />
          <PasswordField
            id={PASSWORD_ID}
            label="Password for PKCS#8"
            placeHolder={t('import-key.pwd')}
            isDisabled={!isEncrypted}
          />
        </>
      }
      submitBtn={<Button type="submit">{t('button.ok')}</Button>}
      onSubmit={importKey}
      onClose={onClose}
    />
  );
}
