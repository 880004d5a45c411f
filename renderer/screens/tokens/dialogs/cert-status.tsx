import { useTranslation } from 'react-i18next';
import type { RevocationResult } from '../../../../common/revocation';
import { useCertStatus } from '../../../foundation/use-cert-status';
import { CutText, HKWModal, HKWSpinner, MapData } from '../../../foundation/widgets';
import { Tooltip } from '../../../kit';
import type { CertDialogProps } from '../dialog-props';

/** Whether a certificate still counts, and what each source says about it. */
export function CertStatusModal({ cert, token, onClose }: CertDialogProps) {
  const { t } = useTranslation();
  const { status, isLoading } = useCertStatus(token.id, cert.thumbprintSha256);
  const body = status && (
    <>
      <MapData data={new Map([[t('certStatus.overallStatus'), t(`certStatus.status.${status.status}`)]])} />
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
  const verdict = t(`certStatus.status.${result.toUpperCase()}`);
  return (
    <div>
      <dt>
        <Tooltip title={t(`certStatus.sourceTooltip.${source}`, source)}>
          <span>{t(`certStatus.sourceDisplay.${source}`, source)}</span>
        </Tooltip>
      </dt>
      <dd>
        <CutText text={error ? `${verdict}: ${error}` : verdict} placement="right" />
      </dd>
    </div>
  );
}
