import { useState } from 'react';
import { Misc } from '../../../foundation/misc';
import { useScreenTools } from '../../../foundation/use-screen-tools';
import { FileField } from '../../../foundation/widgets';
import type { CertDialogProps } from '../dialog-props';
import { CryptDialog } from './crypt-dialog';

/** Encrypts a small file for the holder of a certificate. */
export function EncryptModal(props: CertDialogProps) {
  const { client, t } = useScreenTools();
  const [file, setFile] = useState<File>();
  return (
    <CryptDialog
      {...props}
      way="encrypt"
      input={<FileField label={t('en-decrypt.label.select-file')} onChoose={setFile} />}
      hasInput={file !== undefined}
      work={async (paddingType, hashAlgo) => {
        if (!paddingType || !file?.size) return undefined;
        const data = await Misc.readFileAsBase64(file);
        return (await client.encrypt(props.token.id, props.cert.id, paddingType, hashAlgo, data)).datab64;
      }}
    />
  );
}
