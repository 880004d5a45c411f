/*
 * Loads one profile through the client and shows its certificates as a table, with the actions
 * that each one allows. The answer becomes rows that are stored together with their profile, so
 * the columns, the row actions and the details modal work from the same load. Loading depends on
 * the profile id and the tokens; a run that a newer one has overtaken ends without touching the
 * state. The row actions hand ids to the client and report a failure as a toast, but change no
 * rows themselves.
 */
import { useContext, useState } from 'react';
import { ContextPath } from '../../../common/context-path';
import { CertStatus } from '../../../common/enums';
import { isCertIssuanceSupported } from '../../../common/key-family';
import { AppContext } from '../../foundation/app-context';
import { certStatusText } from '../../foundation/cert-status-text';
import { Misc } from '../../foundation/misc';
import type { CertProfile, HksCert, LocalCert } from '../../foundation/records/cert-profile';
import type { PageProps } from '../../foundation/routes';
import { traced } from '../../foundation/traced';
import { useLatest } from '../../foundation/use-latest';
import { useScreenTools, useStart } from '../../foundation/use-screen-tools';
import { HKWModal, HKWSpinner, HKWTable, rowAction, TextButton } from '../../foundation/widgets';
import { FreeTextFilter, type RowAction, type TableColumn, Tag, TagType } from '../../kit';
import { type CertActions, findCertsWithoutEnd, getCertActions } from './cert-actions';
import { IssuedCertDetails } from './issued-cert-details';
import './certificate-profiles.css';

interface CertRow {
  id: string;
  /** In lower case, as the filter compares it. */
  serial: string;
  /**
   * Kept whole for the cells and the details modal; the id, the serial and the actions beside it
   * are derived from it once per load.
   */
  cert: HksCert;
  actions: CertActions;
}

/**
 * Set in one piece, so that the actions of the rows are never combined with a profile from another
 * load.
 */
interface Loaded {
  profile: CertProfile;
  rows: CertRow[];
}

/** The certificates that the web service has issued to the user under a profile. */
export default function IssuedCerts({ id: profileId }: PageProps) {
  const { client, t, pushToast } = useScreenTools();
  const { tokens, navi, dlInstruction } = useContext(AppContext);
  // True from the start, so that the first render already shows the spinner, before load has run.
  const [isLoading, setLoading] = useState(true);
  const [loaded, setLoaded] = useState<Loaded>();
  // While this is set, the details modal is open. The modal depends on loaded and not on
  // isLoading, so a reload in the background doesn't close it.
  const [selectedCert, setSelectedCert] = useState<HksCert>();
  const beginLoad = useLatest();
  const pushError = (message: string) => pushToast({ type: 'Error', message });
  const pushGenericError = (error: unknown) =>
    pushError(t('cert.error.generic', { msg: Misc.getErrMsg(error) }));

  const load = traced('IssuedCerts.load', async () => {
    // Taken before the first await, so that runs are ranked by when they began and not by when
    // their answers arrive. If the answer for profile A comes after profile B was chosen, A's run
    // finds that it is no longer the latest.
    const isLatest = beginLoad();
    setLoading(true);
    try {
      const profile = await client.certProfile(profileId);
      // Another profile was chosen, or the tokens have changed again.
      if (!isLatest()) return;
      // An empty list passes this test too and gives a table without rows.
      if (profile?.hksCerts) {
        // The serial is lowered once here instead of at each comparison. The || also turns an
        // empty serial into a dash, which ?? would let through.
        const rows = profile.hksCerts.map((cert) => ({
          id: cert.id,
          serial: cert.serialNumber?.toLowerCase() || '—',
          cert,
          actions: getCertActions(profile, cert),
        }));
        setLoaded({ profile, rows });
        // One toast, however many certificates are found. The rows have been set by then, so the
        // table appears in spite of the error.
        if (findCertsWithoutEnd(profile).length > 0) pushError(t('cert.error.undefined'));
      }
    } catch (error) {
      // An overtaken run keeps its failure to itself; the newer run reports its own.
      if (isLatest()) pushGenericError(error);
    }
    // The spinner belongs to the newest run. If an overtaken run that failed could clear it here,
    // the old rows would show while the newer answer is still awaited.
    if (isLatest()) setLoading(false);
  });
  // The tokens say which certificates are here.
  useStart(load, [profileId, tokens]);

  // Looks among the present tokens before leaving the page, because a certificate can name a token
  // that isn't there; an error toast then takes the place of the navigation. With the path
  // "mycomputer" and the id "MACOS-0", the address ends in /mycomputer/MACOS-0.
  const jumpToToken = ({ tokenId, keyStorePath }: LocalCert) => {
    if (tokens.some(({ id }) => id === tokenId)) navi(`${ContextPath.TOKENS}/${keyStorePath}/${tokenId}`);
    else pushError(t('cert.error.token-unavliable'));
  };
  // A token that isn't there has no label.
  const getTokenLabel = ({ tokenId, keyStoreFriendlyName }: LocalCert) =>
    tokens.find(({ id }) => id === tokenId)?.tokenInfo.label || keyStoreFriendlyName || tokenId;

  // Made once per render and shared by the cells of both date columns.
  const writeDate = Misc.dateWriter();
  const drawDate = (date: string | undefined) => (
    <span className="wrapped-cell">{date ? writeDate(date) : '—'}</span>
  );
  const columns: TableColumn<CertRow>[] = [
    {
      key: 'userInput',
      title: t('cert.subject-cn'),
      displayRowActions: true,
      flexWidth: 2,
      // Takes the first entry if the subject has several under CN, and a dash if it has none.
      render: ({ cert }) => cert.subjectMap.get('CN')?.[0] ?? '—',
    },
    {
      key: 'status',
      title: t('cert.status'),
      hidden: true,
      // VALID alone is drawn as active; whatever else the status says gets the danger style.
      render: ({ cert: { status } }) => (
        <Tag type={status === CertStatus.VALID ? TagType.ACTIVE : TagType.DANGER}>
          {t(certStatusText(status))}
        </Tag>
      ),
    },
    {
      key: 'actionStatus',
      title: t('profile.action-status'),
      flexWidth: 1.5,
      render: ({ actions }) => <ActionTags {...actions} />,
    },
    {
      key: 'tokenLabel',
      title: t('token.title'),
      hideTooltip: true,
      flexWidth: 1.5,
      // Both a missing local certificate and one without a token id lead to the plain text, so
      // jumpToToken is never called without an id to look for.
      render: ({ cert: { hkwCert } }) =>
        hkwCert?.tokenId ? (
          <TextButton onClick={() => jumpToToken(hkwCert)}>{getTokenLabel(hkwCert)}</TextButton>
        ) : (
          <span className="wrapped-cell">{t('profile.issued-certs.no-token')}</span>
        ),
    },
    {
      key: 'from',
      title: t('cert.valid-from'),
      hidden: true,
      render: ({ cert }) => drawDate(cert.notBefore),
    },
    {
      key: 'to',
      title: t('cert.valid-to'),
      render: ({ cert }) => drawDate(cert.notAfter),
    },
    {
      key: 'serial',
      title: t('cert.serial-number'),
      hidden: true,
      flexWidth: 1.7,
      hideTooltip: true,
      renderFilter: () => <FreeTextFilter columnKey="serial" label={t('cert.serial-number')} />,
      render: ({ serial }) => <span className="wrapped-cell">{serial}</span>,
    },
  ];

  // Renewing and recovering need the certificate's own flag as well as support for issuing under
  // this profile on this platform. Resuming depends on the certificate's flag alone, and the
  // download on whether the profile has instructions.
  const getActions = ({ cert, actions }: CertRow): RowAction[] => {
    // Narrows the type: the table that asks for the actions is drawn only when loaded is set.
    if (!loaded) return [];
    const { profile } = loaded;
    const isSupported = isCertIssuanceSupported(Misc.isMac(), profile, profile.policy.allowedKeyStores);
    return [
      rowAction(t('action.details'), () => setSelectedCert(cert)),
      rowAction(
        t('profile.issued-certs.action.renew'),
        () =>
          client
            .renew('open', profile.id, '', cert.id)
            .catch((error) => pushError(`Error: ${Misc.getErrMsg(error)}`)),
        actions.isRenewable && isSupported,
      ),
      rowAction(
        t('profile.issued-certs.action.recover'),
        () => client.recover('open', profile.id, '', cert.id).catch(pushGenericError),
        actions.isRecoverable && isSupported,
      ),
      rowAction(
        t('profile.issued-certs.action.resume'),
        () => client.resume('open', profile.id, '', cert.id).catch(pushGenericError),
        actions.isResumable,
      ),
      rowAction(
        t('profile.details.download-inst'),
        () => dlInstruction(profile.id),
        Boolean(profile.instructions?.length),
      ),
    ];
  };

  return (
    <div className="table-page">
      <h1>{t('profile.issued-certs.title')}</h1>
      {isLoading && <HKWSpinner />}
      {!isLoading && loaded && (
        <>
          <h2>
            {t('profile.issued-certs.profile-name')}: {loaded.profile.name}
          </h2>
          <HKWTable
            items={loaded.rows}
            columns={columns}
            getActions={getActions}
            saveDataName="Keyward-UserStorage-IssuedCerts"
          />
        </>
      )}
      {loaded && selectedCert && (
        <HKWModal
          title={t('profile.issued-certs.modal-title')}
          body={<IssuedCertDetails cert={selectedCert} certProfile={loaded.profile} />}
          onClose={() => setSelectedCert(undefined)}
        />
      )}
    </div>
  );
}

/**
 * The flags don't exclude each other, so a certificate that is both renewable and recoverable
 * shows two tags. The "no action" tag appears if all three are false, which keeps the cell from
 * being empty.
 */
function ActionTags({ isRenewable, isRecoverable, isResumable }: CertActions) {
  const { t } = useScreenTools();
  return (
    <span className="cert-action-tags">
      {isRenewable && <Tag type={TagType.WARNING}>{t('profile.renewable')}</Tag>}
      {isRecoverable && <Tag type={TagType.INFO}>{t('profile.recoverable')}</Tag>}
      {isResumable && <Tag type={TagType.DANGER}>{t('profile.resumable')}</Tag>}
      {!isRenewable && !isRecoverable && !isResumable && (
        <Tag type={TagType.ACTIVE}>{t('profile.no-action')}</Tag>
      )}
    </span>
  );
}
