import { useTranslation } from 'react-i18next';
import type { CertDto } from '../records/cert-dto';
import { MapData } from './map-data';

/** Says which certificate the dialog is about. */
export function CertName({ cert }: { cert: CertDto }) {
  const { t } = useTranslation();
  return <MapData data={new Map([[t('cert.name'), cert.getCn() || 'N/A']])} />;
}
