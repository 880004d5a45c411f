import { useState } from 'react';
import { useScreenTools } from '../../../foundation/use-screen-tools';
import { FormFieldContainer } from '../../../kit';
import type { CertDialogProps } from '../dialog-props';
import { CryptDialog } from './crypt-dialog';

/** Decrypts what was encrypted for the holder of a certificate. */
export function DecryptModal(props: CertDialogProps) {
  const { client, t, pushToast } = useScreenTools();
  const [data, setData] = useState('');
  return (
    <CryptDialog
      {...props}
      way="decrypt"
      input={
        <FormFieldContainer label={t('en-decrypt.label.enter-enc-data')}>
          <textarea
            className="result-field"
            rows={3}
            value={data}
            onChange={({ target }) => setData(target.value)}
          />
        </FormFieldContainer>
      }
      hasInput={data !== ''}
      work={async (paddingType, hashAlgo) => {
        if (data && paddingType) {
          const reply = await client.decrypt(props.token.id, props.cert.id, paddingType, hashAlgo, data);
          return atob(reply.datab64);
        }
        const title = t('en-decrypt.de-header');
        pushToast({ type: 'Error', title, message: t('en-decrypt.msg.de-failed') });
        return undefined;
      }}
    />
  );
}
