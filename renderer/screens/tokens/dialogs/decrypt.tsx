import { useId, useState } from 'react';
import { Misc } from '../../../foundation/misc';
import { traced } from '../../../foundation/traced';
import { useScreenTools } from '../../../foundation/use-screen-tools';
import { CertName, HKWModal, ResultField } from '../../../foundation/widgets';
import { Button } from '../../../kit';
import type { CertDialogProps } from '../dialog-props';
import { useCryptChoice } from './use-crypt-choice';

/** Decrypts what was encrypted for the holder of a certificate. */
export function DecryptModal({ token, cert, onClose }: CertDialogProps) {
  const { client, t, pushToast } = useScreenTools();
  const { paddingType, hashAlgo, fields } = useCryptChoice({ token, cert });
  const [encInputData, setEncInputData] = useState('');
  const [decData, setDecData] = useState('');
  const inputId = useId();
  const title = t('en-decrypt.de-header');

  const clickDecrypt = traced('DecryptModal.clickDecrypt', async () => {
    if (decData) {
      await navigator.clipboard.writeText(decData);
      return true;
    }
    const fail = (message: string) => {
      pushToast({ type: 'Error', title, message });
      return true;
    };
    if (!encInputData || !paddingType) return fail(t('en-decrypt.msg.de-failed'));
    try {
      const { datab64 } = await client.decrypt(token.id, cert.id, paddingType, hashAlgo, encInputData);
      setDecData(atob(datab64));
    } catch (error) {
      return fail(t('en-decrypt.msg.de-error', { error: Misc.getErrMsg(error) }));
    }
    pushToast({ type: 'Success', title, message: t('en-decrypt.msg.de-success') });
    return false;
  });

  return (
    <HKWModal
      show
      title={title}
      body={
        <>
          <CertName cert={cert} />
          <div className="kit-field">
            <label className="kit-field-label" htmlFor={inputId}>
              {t('en-decrypt.label.enter-enc-data')}
            </label>
            <textarea
              id={inputId}
              className="result-field"
              rows={3}
              value={encInputData}
              onChange={({ target }) => setEncInputData(target.value)}
            />
          </div>
          {fields}
          <ResultField label={t('en-decrypt.label.dec-data')} text={decData} keepsLines />
        </>
      }
      submitBtn={
        <Button type="submit" disabled={!encInputData}>
          {t(decData ? 'button.copy' : 'button.decrypt')}
        </Button>
      }
      onSubmit={clickDecrypt}
      onClose={onClose}
    />
  );
}
