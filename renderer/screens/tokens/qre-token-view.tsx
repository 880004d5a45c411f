/*
 * Draws the page of the document-signing agent: a table of credentials with controls to sync,
 * unsync, unlock and refresh them, and a banner for the agent's registration. The table rows come
 * from the token page through the props, and reload() asks that page to renew them. One
 * registration object serves both the banner and the quick actions: opening the menu reads the
 * status again, and the same entry stands in the menu and behind the banner's link. Outcomes that
 * this component handles itself, such as a failed refresh, end in a toast.
 */
import { faRotate } from '@fortawesome/free-solid-svg-icons';
import { useContext, useState } from 'react';
import { TokenRegStatus } from '../../../common/enums';
import { IPCMessage } from '../../../common/ipc-message';
import { HelpMenu } from '../../foundation/frame/help-menu';
import { aboutToken, IPCContext } from '../../foundation/ipc-context';
import { Misc } from '../../foundation/misc';
import { BannerLink } from '../../foundation/registration/banner-link';
import { componentSystem } from '../../foundation/registration/registration';
import { SIGNING_GUIDE_LINK } from '../../foundation/settings';
import { useScreenTools } from '../../foundation/use-screen-tools';
import { useSingleRun } from '../../foundation/use-single-run';
import { CertDetailsModal, rowAction } from '../../foundation/widgets';
import { Button, Icon, PageLevelBanner, type RowAction } from '../../kit';
import { CertTable } from './cert-table';
import {
  type CredentialRow,
  getCredentialColumns,
  isActive,
  syncCredentials,
  toCredentialRow,
  unlockCredential,
  unsyncCredentials,
} from './credentials';
import { QuickActions } from './quick-actions';
import type { TokenUXProps } from './token-view';
import { type Registration, useRegistration } from './use-registration';
import { viewInfoMenu } from './view-info';
import './qre-token-view.css';

/** The document-signing agent: the credentials that the user has at the signing service. */
export function QRETokenUX({ token, certTableRows, showDialog, reload }: TokenUXProps) {
  const tools = useScreenTools();
  const { t, pushToast } = tools;
  const { ipcInvoke } = useContext(IPCContext);
  const registration = useRegistration(token, showDialog);
  // Made anew at each render from the page's own rows. They feed the table, the choice of its
  // columns and the state of the unsync entry, so these agree with each other.
  const rows = certTableRows.map(toCredentialRow);
  // The agent refuses a second request while it works on one.
  const sync = useSingleRun(() => syncCredentials(token.id, tools));

  // The agent's certificates are requested first and the page is reloaded after that request has
  // succeeded. When it fails, reload() is skipped: the table stays as it was and a toast gives the
  // reason.
  const refresh = async () => {
    try {
      const message = IPCMessage.create('Dashboard', {
        ...aboutToken(token.id),
        event: 'ReloadTokenCerts',
      });
      await ipcInvoke(message);
      reload();
    } catch (error) {
      pushToast({ type: 'Error', title: t('error.internal-err'), message: Misc.getErrMsg(error) });
    }
  };

  // Unlocking depends on the row not being active, which is passed as the last argument; the
  // details are offered without a condition. Both actions work on row.cert, the certificate behind
  // the row, not on the texts in the table.
  const getActions = (row: CredentialRow): RowAction[] => [
    rowAction(t('action.details'), () =>
      showDialog((frame) => <CertDetailsModal {...frame} cert={row.cert} />),
    ),
    rowAction(t('action.unlock-credentials'), () => unlockCredential(row.cert, tools), !isActive(row)),
  ];

  return (
    <div className="table-page">
      <header className="credential-header">
        <h1>{token.tokenInfo.label}</h1>
        <HelpMenu guideLink={SIGNING_GUIDE_LINK} />
      </header>
      <PageLevelBanner
        bannerType="info"
        title={t('banner.title.qre-sync-cred')}
        description={t('banner.msg.qre-sync-cred')}
      />
      <RegistrationBanner {...registration} />
      <div className="credential-controls">
        <Button type="button" onClick={() => void sync()}>
          {t('token.sync-credential.title')}
        </Button>
        <QuickActions
          title={t('token.quick-actions')}
          onClick={registration.readStatus}
          items={[
            viewInfoMenu(t, showDialog),
            { title: t('token.management.tokens'), items: [registration.entry] },
            {
              label: t('token.unsync-credential.title'),
              disabled: rows.length === 0,
              // The entry is disabled while the table has no rows, so this runs with at least one
              // credential on show.
              onClick: () => void unsyncCredentials(token.id, tools),
            },
          ]}
        />
        <Button
          type="button"
          buttonType="secondary"
          icon={<Icon icon={faRotate} />}
          onClick={() => void refresh()}
        >
          {t('token.table-refresh')}
        </Button>
      </div>
      <CertTable
        certs={rows}
        columns={getCredentialColumns(t, rows)}
        getActions={getActions}
        storageKey="Keyward-UserStorage-QRE-Certificates"
      />
    </div>
  );
}

/** Asks to register the agent with the operating system while that isn't done or outdated. */
function RegistrationBanner({ status, entry }: Registration) {
  const { t } = useScreenTools();
  // Kept in the component's state alone, so a dismissed banner can return when the page is mounted
  // anew.
  const [isDismissed, setDismissed] = useState(false);
  if (isDismissed || !entry || status === TokenRegStatus.INSTALLED_LATEST) return null;
  // INSTALLED_LATEST has left above, so each status other than NOT_INSTALLED takes the outdated
  // texts. On Windows, NOT_INSTALLED leads to BANNER_TEXTS.win.new, and a status for an outdated
  // provider to BANNER_TEXTS.win.outdated.
  const texts = BANNER_TEXTS[componentSystem()][status === TokenRegStatus.NOT_INSTALLED ? 'new' : 'outdated'];
  return (
    <PageLevelBanner
      bannerType="info"
      showDismissIcon
      onDismiss={() => setDismissed(true)}
      title={t(texts.title)}
      description={
        <>
          {t(texts.message)}
          <BannerLink label={t('banner.operation.qre-register')} onClick={entry.onClick} />
        </>
      }
    />
  );
}

/**
 * Read while the banner renders, when the module has long been loaded, so it may stand below the
 * component. The outer keys have to match what componentSystem() returns, and each system needs
 * both pairs of texts.
 */
const BANNER_TEXTS = {
  mac: {
    new: { title: 'banner.title.qre-register-token', message: 'banner.msg.qre-register-token' },
    outdated: { title: 'banner.title.qre-update-token', message: 'banner.msg.qre-update-token' },
  },
  win: {
    new: { title: 'banner.title.qre-register-prov', message: 'banner.msg.qre-register-prov' },
    outdated: { title: 'banner.title.qre-upgrade-prov', message: 'banner.msg.qre-upgrade-prov' },
  },
};
