import { useState } from 'react';
import { Misc } from '../../../foundation/misc';
import { traced } from '../../../foundation/traced';
import { useScreenTools } from '../../../foundation/use-screen-tools';
import { CertName, FileField, HKWModal, ResultField } from '../../../foundation/widgets';
import { Button } from '../../../kit';
import type { CertDialogProps } from '../dialog-props';
import { useCryptChoice } from './use-crypt-choice';

/** Encrypts a small file for the holder of a certificate. */
export function EncryptModal({ token, cert, onClose }: CertDialogProps) {
  const { client, t, pushToast } = useScreenTools();
  const { paddingType, hashAlgo, fields } = useCryptChoice({ token, cert });
  const [file, setFile] = useState<File>();
  const [encData, setEncData] = useState('');
  const title = t('en-decrypt.en-header');

  const clickEncrypt = traced('EncryptModal.clickEncrypt', async () => {
    if (encData) {
      await navigator.clipboard.writeText(encData);
      return true;
    }
    if (!paddingType || !file?.size) return true;
    try {
      const data = await Misc.readFileAsBase64(file);
      const { datab64 } = await client.encrypt(token.id, cert.id, paddingType, hashAlgo, data);
      setEncData(datab64);
    } catch (error) {
      const message = t('en-decrypt.msg.en-error', { error: Misc.getErrMsg(error) });
      pushToast({ type: 'Error', title, message });
      return true;
    }
    pushToast({ type: 'Success', title, message: t('en-decrypt.msg.en-success') });
    return false;
  });

  return (
    <HKWModal
      show
      title={title}
      body={
        <>
          <CertName cert={cert} />
          <FileField label={t('en-decrypt.label.select-file')} onChoose={setFile} />
          {fields}
          <ResultField label={t('en-decrypt.label.enc-data')} text={encData} />
        </>
      }
      submitBtn={
        <Button type="submit" disabled={!file}>
          {t(encData ? 'button.copy' : 'button.encrypt')}
        </Button>
      }
      onSubmit={clickEncrypt}
      onClose={onClose}
    />
  );
}
