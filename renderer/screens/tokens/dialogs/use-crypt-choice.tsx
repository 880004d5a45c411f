/*
 * Holds the choice of padding and hash for RSA encryption, and builds the radio fields that change
 * it. The caller places the fields in its own dialog and reads the chosen values from the same
 * result, so both stay in step through the hook's state.
 */
import { type ReactNode, useState } from 'react';
import { KeyTypeStr } from '../../../../common/enums';
import { useScreenTools } from '../../../foundation/use-screen-tools';
import { RadioField } from '../../../foundation/widgets';
import type { CertDialogProps } from '../dialog-props';

/**
 * The mechanism is compared with what the token offers, the value is what the caller receives, and
 * the oid appears as a tooltip.
 */
const PADDINGS = [
  { value: 'RSAES-PKCS-v1_5', mechanism: 'RSA_PKCS', oid: '1.2.840.113549.1.1.1' },
  { value: 'RSAES-OAEP', mechanism: 'RSA_PKCS_OAEP', oid: '1.2.840.113549.1.1.7' },
];
const HASHES = ['SHA1', 'SHA256', 'SHA384', 'SHA512'];

export interface CryptChoice {
  /** Absent while none is chosen, and for keys that can't encrypt. */
  paddingType?: string;
  hashAlgo: string;
  fields: ReactNode;
}

/** How RSA is to encrypt or decrypt: the choice, and the fields in which it is made. */
export function useCryptChoice({ token, cert }: Pick<CertDialogProps, 'token' | 'cert'>): CryptChoice {
  const { t } = useScreenTools();
  const offered = token.getAvailableEncryptionAlgo(cert.keyType);
  const paddings = PADDINGS.filter(({ mechanism }) => offered.includes(mechanism));
  // Only RSA_PKCS is chosen in advance. A token that offers just RSA_PKCS_OAEP starts with no
  // padding, and the user has to pick it.
  const preset = paddings.find(({ mechanism }) => mechanism === 'RSA_PKCS');
  // The preset counts on the first render only; a later change of token or certificate doesn't
  // reset the choice.
  const [paddingType, setPaddingType] = useState(preset?.value);
  const [hashAlgo, setHashAlgo] = useState('SHA256');
  const fields = (
    <>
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
    </>
  );
  return { paddingType, hashAlgo, fields };
}
