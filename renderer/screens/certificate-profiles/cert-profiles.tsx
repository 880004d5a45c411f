import { useContext, useState } from 'react';
import { ContextPath } from '../../../common/context-path';
import { KeyStoreIds, PolicyKSType } from '../../../common/enums';
import { isCertIssuanceSupported } from '../../../common/key-family';
import type { KeyStoreRecord } from '../../../common/key-store';
import { AppContext } from '../../foundation/app-context';
import { IPCException } from '../../foundation/client/ipc-exception';
import { getContextPath } from '../../foundation/history';
import { Misc } from '../../foundation/misc';
import type { CertProfile } from '../../foundation/records/cert-profile';
import { traced } from '../../foundation/traced';
import { useKeptFocus } from '../../foundation/use-kept-focus';
import { useScreenTools, useStart } from '../../foundation/use-screen-tools';
import { HKWModal, HKWSpinner, HKWTable, PageLink, rowAction, textColumn } from '../../foundation/widgets';
import { Button, type RowAction, type TableColumn, Tag, TagType, Tooltip } from '../../kit';
import { type CertActions, findCertsWithoutEnd, getProfileActions } from './cert-actions';
import { CertProfileDetails } from './cert-profile-details';
import './certificate-profiles.css';

interface ProfileRow {
  id: string;
  name: string;
  profile: CertProfile;
  actions: CertActions;
}

interface Loaded {
  rows: ProfileRow[];
  lastSynced?: Date;
}

const issuedCertsPath = (profileId: string) => `${ContextPath.ISSUED_CERTIFICATES}/${profileId}`;

/** What the web service offers the user. */
export default function CertProfiles() {
  const { client, t, pushToast } = useScreenTools();
  const { tokens, loadContexts, navi, dlInstruction } = useContext(AppContext);
  const [isLoading, setLoading] = useState(true);
  const [loaded, setLoaded] = useState<Loaded>();
  const [keyStores, setKeyStores] = useState<KeyStoreRecord[]>([]);
  const [selectedProf, setSelectedProf] = useState<CertProfile>();
  useKeptFocus(isLoading);
  const pushError = (message: unknown) => pushToast({ type: 'Error', message });

  const reportProblems = (profiles: CertProfile[]) => {
    const problems = profiles.flatMap((profile) => {
      const { isForImport, policy, hksCerts } = profile;
      if (!isForImport && !(policy.renewalWindowDays && hksCerts)) return [t('profile.renewal-not-set')];
      return findCertsWithoutEnd(profile).map(({ id }) => t('profile.record-not-after', { certId: id }));
    });
    for (const problem of new Set(problems)) pushError(problem);
  };

  const getCertProfiles = traced('CertProfiles.getCertProfiles', async (isSync: boolean) => {
    setLoading(true);
    try {
      const { profiles, lastRefresh } = await client.certProfiles(isSync);
      const rows = profiles.map((profile) => ({
        id: profile.id,
        name: profile.name,
        profile,
        actions: getProfileActions(profile),
      }));
      setLoaded({ rows, lastSynced: lastRefresh });
      if (isSync && profiles.length > 0) {
        pushToast({ type: 'Success', message: t('profile.sync-success') });
      } else if (isSync) pushToast({ type: 'Warning', message: t('profile.sync-no-data') });
      reportProblems(profiles);
    } catch (error) {
      pushError(error);
      if (error instanceof IPCException && error.code === 'UnauthorizedError') {
        // The web service can take long to answer, and the user has gone on.
        if (getContextPath() === ContextPath.CERTIFICATE_PROFILES) navi(ContextPath.DASHBOARD);
        await loadContexts();
      }
    } finally {
      setLoading(false);
    }
  });

  // The tokens say which certificates are here.
  useStart(() => {
    void getCertProfiles(false);
    client.getKeyStores().then(setKeyStores, pushError);
  }, [tokens]);

  const getKeyStoreName = (id: string) =>
    id === PolicyKSType.ANY_HARDWARE
      ? t('profile.hdw-token')
      : keyStores.find((keyStore) => keyStore.id === toKeyStoreId(id))?.name;
  const getKeyStoreNames = (ids: readonly string[] = []) =>
    Misc.filterUndefined(ids.map(getKeyStoreName)).join(', ');

  const columns: TableColumn<ProfileRow>[] = [
    {
      ...textColumn('name', t('label.name')),
      displayRowActions: true,
      flexWidth: 2,
    },
    {
      key: 'actionStatus',
      title: t('profile.action-status'),
      flexWidth: 1.5,
      render: ({ actions }) => <ActionStatus {...actions} />,
    },
    {
      key: 'allowedKeyStores',
      title: t('profile.allowed-keystores'),
      flexWidth: 1.5,
      hideTooltip: true,
      render: ({ profile }) => (
        <span className="wrapped-cell">{getKeyStoreNames(profile.policy.allowedKeyStores) || '—'}</span>
      ),
    },
    {
      key: 'issuedCertCount',
      title: t('profile.number-issued-certs'),
      render: ({ id, profile: { hksCerts = [] } }) =>
        hksCerts.length > 0 ? <PageLink path={issuedCertsPath(id)}>{hksCerts.length}</PageLink> : '—',
    },
    {
      key: 'renewalWindowDays',
      title: t('profile.renewal-win-days'),
      hidden: true,
      render: ({ profile }) => (profile.isForImport ? '—' : String(profile.policy.renewalWindowDays ?? '')),
    },
    {
      key: 'keyEscrowed',
      title: t('profile.key-escrowed'),
      hidden: true,
      render: ({ profile }) => (profile.policy.keyEscrowed ? 'True' : 'False'),
    },
    {
      key: 'ppScript',
      title: t('profile.pp-script'),
      hidden: true,
      render: ({ profile }) => profile.policy.scriptData?.map(({ name }) => name).join(', ') || '—',
    },
  ];

  const getActions = ({ id, profile }: ProfileRow): RowAction[] => [
    rowAction(t('action.details'), () => setSelectedProf(profile)),
    rowAction(
      t('profile.action.enroll'),
      () => client.enroll('open', id).catch(pushError),
      !profile.isForImport && isCertIssuanceSupported(Misc.isMac(), profile, profile.policy.allowedKeyStores),
    ),
    rowAction(
      t('profile.action.view-issued-certs'),
      () => navi(issuedCertsPath(id)),
      Boolean(profile.hksCerts?.length),
    ),
    rowAction(
      t('profile.details.download-inst'),
      () => dlInstruction(id),
      Boolean(profile.instructions?.length),
    ),
  ];

  return (
    <div className="table-page">
      <h1>{t('profile.title')}</h1>
      {isLoading && <HKWSpinner />}
      {!isLoading && (
        <div className="profiles-sync">
          {loaded && (
            <span>
              {t('profile.last-synced')}:{' '}
              {loaded.lastSynced ? Misc.convertToDateTime(loaded.lastSynced) : '—'}
            </span>
          )}
          <Tooltip title={t('profile.sync-btn-tooltip')} placement="left" trigger={['hover', 'focus']}>
            <span>
              <Button onClick={() => void getCertProfiles(true)}>{t('profile.sync-btn')}</Button>
            </span>
          </Tooltip>
        </div>
      )}
      {!isLoading && loaded && (
        <HKWTable
          items={loaded.rows}
          columns={columns}
          getActions={getActions}
          saveDataName="Keyward-UserStorage-CertProfs"
          defaultSort={{ columnKey: 'name', order: 'ascend' }}
        />
      )}
      {selectedProf && (
        <HKWModal
          size="lg"
          title={t('profile.modal-title')}
          body={<CertProfileDetails certProf={selectedProf} />}
          onClose={() => setSelectedProf(undefined)}
        />
      )}
    </div>
  );
}

/** Profiles speak of the operating system's key store, whichever it is. */
function toKeyStoreId(id: string): string {
  if (id !== PolicyKSType.OSKS) return id;
  if (Misc.isMac()) return KeyStoreIds.MACOS;
  return Misc.isWin() ? KeyStoreIds.WINOS : id;
}

function ActionStatus({ isRenewable, isRecoverable, isResumable }: CertActions) {
  const { t } = useScreenTools();
  const tag = (type: TagType, key: string) => <Tag type={type}>{t(key)}</Tag>;
  if (isRenewable && isRecoverable) return tag(TagType.WARNING, 'profile.renew-recoverable');
  if (isRenewable && isResumable) return tag(TagType.DANGER, 'profile.renew-resumable');
  if (isRenewable) return tag(TagType.WARNING, 'profile.renewable');
  if (isRecoverable) return tag(TagType.INFO, 'profile.recoverable');
  if (isResumable) return tag(TagType.DANGER, 'profile.resumable');
  return tag(TagType.ACTIVE, 'profile.no-action');
}
