import { type ReactNode, useState } from 'react';
import { KeyTypeStr } from '../../../../common/enums';
import { Misc } from '../../../foundation/misc';
import { traced } from '../../../foundation/traced';
import { useScreenTools } from '../../../foundation/use-screen-tools';
import { CertName, HKWModal, RadioField, ResultField } from '../../../foundation/widgets';
import { Button } from '../../../kit';
import type { CertDialogProps } from '../dialog-props';

const PADDINGS = [
  { value: 'RSAES-PKCS-v1_5', mechanism: 'RSA_PKCS', oid: '1.2.840.113549.1.1.1' },
  { value: 'RSAES-OAEP', mechanism: 'RSA_PKCS_OAEP', oid: '1.2.840.113549.1.1.7' },
];
const WAYS = {
  encrypt: {
    trace: 'EncryptModal.clickEncrypt',
    title: 'en-decrypt.en-header',
    success: 'en-decrypt.msg.en-success',
    failure: 'en-decrypt.msg.en-error',
    result: 'en-decrypt.label.enc-data',
    button: 'button.encrypt',
  },
  decrypt: {
    trace: 'DecryptModal.clickDecrypt',
    title: 'en-decrypt.de-header',
    success: 'en-decrypt.msg.de-success',
    failure: 'en-decrypt.msg.de-error',
    result: 'en-decrypt.label.dec-data',
    button: 'button.decrypt',
  },
};
const HASHES = ['SHA1', 'SHA256', 'SHA384', 'SHA512'];

interface CryptDialogProps extends CertDialogProps {
  way: keyof typeof WAYS;
  /** The field for what is to be worked on. */
  input: ReactNode;
  hasInput: boolean;
  /** Gives the result. Without one there was nothing to work on, and the dialog closes. */
  work(paddingType: string | undefined, hashAlgo: string): Promise<string | undefined>;
}

/** Encrypts or decrypts with RSA as the user chooses, then offers the result to copy. */
export function CryptDialog({ way, input, hasInput, work, token, cert, onClose }: CryptDialogProps) {
  const { t, pushToast } = useScreenTools();
  const offered = token.getAvailableEncryptionAlgo(cert.keyType);
  const paddings = PADDINGS.filter(({ mechanism }) => offered.includes(mechanism));
  const preset = paddings.find(({ mechanism }) => mechanism === 'RSA_PKCS');
  const [paddingType, setPaddingType] = useState(preset?.value);
  const [hashAlgo, setHashAlgo] = useState('SHA256');
  const [result, setResult] = useState('');
  const texts = WAYS[way];
  const title = t(texts.title);

  const submit = traced(texts.trace, async () => {
    if (result) {
      await navigator.clipboard.writeText(result);
      return true;
    }
    try {
      const made = await work(paddingType, hashAlgo);
      if (made === undefined) return true;
      setResult(made);
    } catch (error) {
      const message = t(texts.failure, { error: Misc.getErrMsg(error) });
      pushToast({ type: 'Error', title, message });
      return true;
    }
    pushToast({ type: 'Success', title, message: t(texts.success) });
    return false;
  });

  return (
    <HKWModal
      title={title}
      body={
        <>
          <CertName cert={cert} />
          {input}
          {cert.keyType === KeyTypeStr.RSA && (
            <RadioField
              label={t('en-decrypt.label.select-padding')}
              options={paddings.map(({ value, oid }) => ({ value, label: <span title={oid}>{value}</span> }))}
              value={paddingType}
              onChange={setPaddingType}
            />
          )}
          <RadioField
            label={t('en-decrypt.label.select-hash')}
            options={HASHES.map((hash) => ({ value: hash, label: <span title={hash}>{hash}</span> }))}
            value={hashAlgo}
            onChange={setHashAlgo}
          />
          <ResultField label={t(texts.result)} text={result} keepsLines={way === 'decrypt'} />
        </>
      }
      submitBtn={
        <Button type="submit" disabled={!hasInput}>
          {t(result ? 'button.copy' : texts.button)}
        </Button>
      }
      onSubmit={submit}
      onClose={onClose}
    />
  );
}
