import { useTranslation } from 'react-i18next';
import { KeyStoreIds } from '../../../common/enums';
import { type CertDto, describeName } from '../records/cert-dto';
import type { TokenDto } from '../records/token-dto';
import { HKWModal } from './hkw-modal';
import { describeSignatureAlgorithm } from './signature-names';

export interface CertDetailsModalProps {
  cert: CertDto;
  /** The token that holds the certificate. What only a login can tell is shown while it is logged in. */
  token?: TokenDto;
  onClose(): void;
}

/** What a certificate says. */
export function CertDetailsModal({ cert, token, onClose }: CertDetailsModalProps) {
  const { t } = useTranslation();
  const details = new Map<string, string | number>([
    [t('cert.subject'), describeName(cert.subjectMap)],
    [t('cert.valid-from'), cert.notBefore],
    [t('cert.valid-to'), cert.notAfter],
    [t('cert.serial-number'), cert.serial],
    [t('cert.issuer'), describeName(cert.issuerMap)],
    [t('cert.key-type'), cert.pqcParamSet ? `${cert.keyType} (${cert.pqcParamSet})` : cert.keyType],
    [t('cert.key-size'), cert.keySizeBits],
    [t('cert.sign-algo'), describeSignatureAlgorithm(cert.signatureAlgorithm)],
  ]);
  if (token?.isLoggedIn()) {
    details.set(t('cert.priv-key'), yesOrNo(cert.privateKey));
    if (!token.id.includes(KeyStoreIds.MACOS)) details.set(t('cert.extractable'), yesOrNo(cert.extractable));
  }
  return <HKWModal title={t('cert.cert-details')} mapData={details} onClose={onClose} />;
}

const yesOrNo = (value: boolean) => (value ? 'Yes' : 'No');
