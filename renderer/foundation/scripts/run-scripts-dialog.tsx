import { useState } from 'react';
import { CertStatus } from '../../../common/enums';
import { Button, PageLevelBanner, type RowKey, Table, type TableColumn } from '../../kit';
import { Misc } from '../misc';
import type { CertDto } from '../records/cert-dto';
import { SCRIPTS_HELP_LINK } from '../settings';
import { traced } from '../traced';
import { useCertStatus } from '../use-cert-status';
import { useScreenTools } from '../use-screen-tools';
import { CertName, ExternalLink, HKWModal } from '../widgets';
import { PostActionStatus, type RunEntry } from './post-action-runs';
import { ScriptRunStatus } from './script-run-status';
import './run-scripts.css';

/** Time to see each change of a status. */
const PAUSE_MS = 2_000;

export interface RunScriptsProps {
  /** The scripts have failed before. */
  isRerun?: boolean;
  cert: CertDto;
  runScripts: RunEntry[];
  onRun?(): void;
  /** Gets the entries as they stand in the end. */
  onClose(runs: RunEntry[]): void;
}

const orderOf = ({ scriptInfo }: RunEntry) => scriptInfo.order ?? 1;
const isScript = ({ scriptInfo }: RunEntry) => typeof scriptInfo.type === 'string';

/** Runs the scripts that the user chooses for a certificate, one after the other. */
export function RunScriptsDialog({ isRerun = false, cert, runScripts, onRun, onClose }: RunScriptsProps) {
  const { client, t, pushToast } = useScreenTools();
  const [scripts, setScripts] = useState(() => runScripts.toSorted((a, b) => orderOf(a) - orderOf(b)));
  const [selectedIds, setSelectedIds] = useState<RowKey[]>([]);
  const [isRunning, setRunning] = useState(false);
  const { status: certStatus, isLoading } = useCertStatus(cert.tokenId, cert.thumbprintSha256);
  // Nobody could say whether it is revoked. That is no reason to keep the user from working.
  const isUnknown = certStatus?.status === CertStatus.ERROR || certStatus?.status === CertStatus.UNAVAILABLE;
  const isValid = isUnknown || certStatus?.status === CertStatus.VALID;
  let problem = '';
  if (isUnknown) problem = 'postscript.failed-to-retrieve-revocation-status';
  else if (certStatus?.status === CertStatus.EXPIRED) problem = 'postscript.expired-cert-msg';
  else if (!isValid) problem = 'postscript.invalid-cert-msg';
  const isDisabled = isRunning || selectedIds.length === 0;

  const update = (id: string, change: Partial<RunEntry>) =>
    setScripts((entries) => entries.map((entry) => (entry.id === id ? { ...entry, ...change } : entry)));

  const run = async ({ id, tokenId, scriptInfo, options }: RunEntry, certId: string) => {
    update(id, { status: PostActionStatus.IN_PROGRESS });
    try {
      await client.postscript(tokenId, certId, scriptInfo, options);
      await Misc.delay(PAUSE_MS);
      update(id, { status: PostActionStatus.COMPLETED });
    } catch (error) {
      await Misc.delay(PAUSE_MS);
      const lastSeenError = (error as Error).message || t('run-scripts.msg.standard-error');
      update(id, { status: PostActionStatus.FAILED, lastSeenError });
    }
  };

  const clickRun = traced('RunScripts.clickRun', async () => {
    if (isDisabled) return;
    setRunning(true);
    onRun?.();
    try {
      // Its id may have changed since the scripts were listed. The main process calls an unknown hash a failure.
      const current = await client.getCertificateBySpkiHash(cert.spkiHash).catch(() => null);
      if (!current) throw new Error(t('run-scripts.msg.cert-not-found'));
      for (const entry of scripts) if (selectedIds.includes(entry.id)) await run(entry, current.id);
    } catch (error) {
      pushToast({ type: 'Error', message: error });
    } finally {
      setRunning(false);
      setSelectedIds([]);
    }
  });

  const select = (ids: RowKey[]) => {
    const done = scripts.filter(({ status }) => status === PostActionStatus.COMPLETED).map(({ id }) => id);
    setSelectedIds(ids.filter((id) => !done.includes(String(id))));
  };

  const columns: TableColumn<RunEntry>[] = [
    {
      key: 'scriptInfo.name',
      title: t('run-scripts.label.script-name'),
      type: 'derived',
      render: ({ scriptInfo }) => scriptInfo.name,
    },
    {
      key: 'scriptInfo.version',
      title: t('run-scripts.label.version'),
      type: 'derived',
      hidden: true,
      render: ({ scriptInfo }) => scriptInfo.version,
    },
    {
      key: 'scriptInfo.type',
      title: t('run-scripts.label.type'),
      type: 'derived',
      hidden: true,
      render: (entry) =>
        t(isScript(entry) ? 'run-scripts.action-type.script' : 'run-scripts.action-type.action'),
    },
    {
      key: 'status',
      title: t('run-scripts.label.status'),
      hideTooltip: true,
      render: ({ status = PostActionStatus.FAILED, lastSeenError }) => (
        <ScriptRunStatus status={status} errorMessage={lastSeenError} />
      ),
    },
  ];

  return (
    <HKWModal
      size="xl"
      title={t(isRerun ? 'run-scripts.title-rerun' : 'run-scripts.title')}
      body={
        <>
          {runScripts.some(isScript) && <Description isRerun={isRerun} />}
          <CertName cert={cert} />
          {!isLoading && problem && (
            <PageLevelBanner bannerType={isUnknown ? 'warning' : 'error'} description={t(problem)} />
          )}
          <Table
            items={scripts}
            columns={columns}
            // All of them always stand on one page.
            meta={{ currentPage: 1, pageSize: 10_000, totalItems: scripts.length }}
            getRowKey={({ id }) => id}
            saveDataName="Keyward-UserStorage-FailedPPScripts"
            selectedRowKeys={selectedIds}
            onRowSelect={select}
            disableCheckBoxes={isRunning || isLoading || !isValid}
            onChange={() => {}}
          />
        </>
      }
      disableButtons={isRunning}
      disableLoading
      disableSubmit={() => isDisabled}
      onSubmit={clickRun}
      submitBtn={
        <Button type="submit" disabled={isDisabled}>
          {t(isRerun ? 'button.rerun' : 'button.run-scripts')}
        </Button>
      }
      onClose={() => onClose(scripts)}
    />
  );
}

function Description({ isRerun }: { isRerun: boolean }) {
  const { t } = useScreenTools();
  return (
    <PageLevelBanner
      bannerType={isRerun ? 'warning' : 'info'}
      description={
        <>
          {t(isRerun ? 'run-scripts.label.desc-rerun' : 'run-scripts.label.desc')} <ScriptsHelpLink />
        </>
      }
    />
  );
}

/** Leads to the help on scripts that fail. */
export function ScriptsHelpLink() {
  const { t } = useScreenTools();
  return <ExternalLink url={SCRIPTS_HELP_LINK}>{t('postscript.troubleshoot-help')}</ExternalLink>;
}
