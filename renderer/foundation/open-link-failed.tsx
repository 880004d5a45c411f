import { useTranslation } from 'react-i18next';
import { CopyToClipboard, PageLevelBanner } from '../kit';
import { Trans } from './trans';
import { HKWModal } from './widgets/hkw-modal';
import './window.css';

export interface FailedLink {
  url: string;
  /** Empty when the user is not to see it. */
  error?: string;
}

export interface OpenLinkFailedProps {
  link: FailedLink;
  onClose(): void;
}

/** Offers an address to the user that the program couldn't open in the browser. */
export function OpenLinkFailed({ link, onClose }: OpenLinkFailedProps) {
  const { t } = useTranslation();
  const body = (
    <div className="open-link-failed">
      {link.error && (
        <PageLevelBanner
          bannerType="warning"
          description={t('open-link-failed.error-msg', { errMsg: link.error })}
        />
      )}
      <p>
        <Trans i18nKey="open-link-failed.suggestion" />
      </p>
      <p>{t('open-link-failed.copy-link-msg')}</p>
      <CopyToClipboard
        valueToBeCopied={link.url}
        toolTipMessage={t('copy.to-clipboard')}
        copiedToolTipMessage={t('copy.success')}
      />
      <p>{t('open-link-failed.contact-admin-msg')}</p>
    </div>
  );
  return <HKWModal title={t('open-link-failed.title')} body={body} onClose={onClose} />;
}
