import { useEffect, useEffectEvent, useState } from 'react';
import { Misc } from '../../foundation/misc';
import { getPostActionMap, type RunEntry } from '../../foundation/scripts/post-action-runs';
import { ScriptsHelpLink } from '../../foundation/scripts/run-scripts-dialog';
import { useScreenTools } from '../../foundation/use-screen-tools';
import { PageLevelBanner, type TableColumn, Tag } from '../../kit';
import type { CertRow } from './cert-table';

export const FAILED_SCRIPTS_COLUMN = 'pPScripts';

/** The runs that failed for certificates in these rows, by SPKI hash. Read whenever the page of the token opens. */
export function useFailedScripts(tokenId: string, rows: readonly CertRow[]): ReadonlyMap<string, RunEntry[]> {
  const [runs, setRuns] = useState<ReadonlyMap<string, RunEntry[]>>(new Map());
  const { t, pushToast } = useScreenTools();
  const reportFailure = useEffectEvent((error: unknown) => {
    pushToast({ type: 'Error', title: t('error.internal-err'), message: Misc.getErrMsg(error) });
  });
  useEffect(() => {
    getPostActionMap(tokenId).then(setRuns, (error) => reportFailure(error));
  }, [tokenId]);
  return new Map([...runs].filter(([spkiHash]) => rows.some(({ cert }) => cert.spkiHash === spkiHash)));
}

export function FailedScriptsBanner() {
  const { t } = useScreenTools();
  return (
    <PageLevelBanner
      bannerType="warning"
      showDismissIcon
      title={t('postscript.failed-scripts-title')}
      description={
        <>
          {t('postscript.failed-scripts-msg')} <ScriptsHelpLink />
        </>
      }
    />
  );
}

export function failedScriptsColumn(
  title: string,
  runs: ReadonlyMap<string, RunEntry[]>,
): TableColumn<CertRow> {
  return {
    key: FAILED_SCRIPTS_COLUMN,
    title,
    flexWidth: 1,
    render: ({ cert }) => (runs.has(cert.spkiHash) ? <Tag type="danger">Failed</Tag> : '—'),
  };
}
