/*
 * Supplies the two signs of failed scripts in the token view: a dismissible warning banner with a
 * link to help, and a table column that marks the certificates concerned.
 */
import type { RunEntry } from '../../foundation/scripts/post-action-runs';
import { ScriptsHelpLink } from '../../foundation/scripts/run-scripts-dialog';
import { useScreenTools } from '../../foundation/use-screen-tools';
import { PageLevelBanner, type TableColumn, Tag } from '../../kit';
import type { CertRow } from './cert-table';

export const FAILED_SCRIPTS_COLUMN = 'pPScripts';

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

/**
 * Rows are matched by spkiHash, so certificates with the same hash share the mark. Only the
 * presence of an entry counts, not what its list of runs contains.
 */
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
