import type { TFunction } from 'i18next';
import { useContext, useState } from 'react';
import { ContextPath } from '../../../../common/context-path';
import { AppContext, ContextType } from '../../../foundation/app-context';
import { Misc } from '../../../foundation/misc';
import { traced } from '../../../foundation/traced';
import { Trans } from '../../../foundation/trans';
import { useScreenTools } from '../../../foundation/use-screen-tools';
import { FileField, HKWModal, InputStatus } from '../../../foundation/widgets';
import { Button, Checkbox } from '../../../kit';
import type { TokenDialogProps } from '../dialog-props';
import { BackupFields, failureToast, readBackupFields } from './backup-fields';

const MAX_FILE_BYTES = 10 * 1024 * 1024;

/** Replaces the token by that of a backup file. */
export function RestoreTokenModal({ token, onClose }: TokenDialogProps) {
  const { loadContexts, navi } = useContext(AppContext);
  const { client, t, pushToast } = useScreenTools();
  const [errors, setErrors] = useState({ bkup: '', soPIN: '', usrPIN: '', bkupPswd: '' });
  const [file, setFile] = useState<File>();
  const [archive, setArchive] = useState(true);

  const clickRestore = traced('RestoreTokenModal.clickRestore', async () => {
    const { secrets, errors: found } = readBackupFields(token, t);
    const fileError = checkFile(file, t);
    setErrors({ ...found, bkup: fileError });
    if (!file || fileError || Object.values(found).some(Boolean)) return false;
    try {
      const { soPIN, usrPIN, bkupPswd } = secrets;
      const base64 = await Misc.readFileAsBase64(file);
      const { tokenId } = await client.restoreToken(token.id, base64, soPIN, usrPIN, bkupPswd, archive);
      await loadContexts(ContextType.TOKEN);
      if (tokenId !== token.id) navi(`${ContextPath.TOKENS}/${token.path}/${tokenId}`);
      pushToast({
        type: 'Success',
        title: t('restore-token.title'),
        message: t('restore-token.msg.success'),
      });
    } catch (error) {
      pushToast(failureToast('restore-token', error, t));
    }
    return true;
  });

  return (
    <HKWModal
      title={t('restore-token.title')}
      body={
        <>
          <p>
            <Trans i18nKey="restore-token.label.desc" />
          </p>
          <div className="kit-field">
            <FileField label={`${t('restore-token.label.select-bkup')} *`} onChoose={setFile} />
            <InputStatus status="error" message={errors.bkup} />
          </div>
          <BackupFields errors={errors} placeHolder={t('pin.label.new')} />
          <Checkbox
            label={t('restore-token.label.archive-existing')}
            checked={archive}
            onChange={({ checked }) => setArchive(checked)}
          />
        </>
      }
      submitBtn={<Button type="submit">{t('button.restore')}</Button>}
      onSubmit={clickRestore}
      onClose={onClose}
    />
  );
}

function checkFile(file: File | undefined, t: TFunction): string {
  if (!file) return t('input.required');
  if (Misc.getFileExtension(file.name) !== 'bkup') return t('input.file-invalid-ext', { ext: '.bkup' });
  if (file.size === 0) return t('input.file-empty');
  return file.size > MAX_FILE_BYTES ? t('input.file-size-exceed', { size: '10MB' }) : '';
}
