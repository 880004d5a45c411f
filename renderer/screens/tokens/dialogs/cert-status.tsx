import { useTranslation } from 'react-i18next';
import type { RevocationResult } from '../../../../common/revocation';
import { certStatusText } from '../../../foundation/cert-status-text';
import { useCertStatus } from '../../../foundation/use-cert-status';
import { CutText, HKWModal, HKWSpinner, MapData } from '../../../foundation/widgets';
import { Tooltip } from '../../../kit';
import type { CertDialogProps } from '../dialog-props';

const RESULTS: Record<RevocationResult['result'], string> = {
  good: 'certStatus.status.GOOD',
  revoked: 'certStatus.status.REVOKED',
  suspended: 'certStatus.status.SUSPENDED',
  unavailable: 'certStatus.status.UNAVAILABLE',
  error: 'certStatus.status.ERROR',
};

const SOURCES = new Map([
  ['OCSP', { name: 'certStatus.sourceDisplay.OCSP', tooltip: 'certStatus.sourceTooltip.OCSP' }],
  ['CRL', { name: 'certStatus.sourceDisplay.CRL', tooltip: 'certStatus.sourceTooltip.CRL' }],
  ['HVNEXUS', { name: 'certStatus.sourceDisplay.HVNEXUS', tooltip: 'certStatus.sourceTooltip.HVNEXUS' }],
  [
    'HVNEXUS_ORC',
    { name: 'certStatus.sourceDisplay.HVNEXUS_ORC', tooltip: 'certStatus.sourceTooltip.HVNEXUS_ORC' },
  ],
  ['HKS', { name: 'certStatus.sourceDisplay.HKS', tooltip: 'certStatus.sourceTooltip.HKS' }],
]);

/** Whether a certificate still counts, and what each source says about it. */
export function CertStatusModal({ cert, token, onClose }: CertDialogProps) {
  const { t } = useTranslation();
  const { status, isLoading } = useCertStatus(token.id, cert.thumbprintSha256);
  const body = status && (
    <>
      <MapData data={new Map([[t('certStatus.overallStatus'), t(certStatusText(status.status))]])} />
      {status.revocation.length > 0 && (
        <>
          <h3>{t('certStatus.revocationSectionTitle')}</h3>
          <dl className="map-data">
            {status.revocation.map((result) => (
              <SourceRow key={result.source} {...result} />
            ))}
          </dl>
        </>
      )}
    </>
  );
  return (
    <HKWModal
      title={t('certStatus.title')}
      closeAsCancel
      onClose={onClose}
      body={isLoading ? <HKWSpinner /> : body}
    />
  );
}

function SourceRow({ source, result, error }: RevocationResult) {
  const { t } = useTranslation();
  const texts = SOURCES.get(source);
  const verdict = t(RESULTS[result]);
  return (
    <div>
      <dt>
        <Tooltip title={texts ? t(texts.tooltip) : source}>
          <span>{texts ? t(texts.name) : source}</span>
        </Tooltip>
      </dt>
      <dd>
        <CutText text={error ? `${verdict}: ${error}` : verdict} placement="right" />
      </dd>
    </div>
  );
}
