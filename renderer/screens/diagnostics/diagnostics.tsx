import type { TFunction } from 'i18next';
import { useContext, useMemo, useState } from 'react';
import type { DiagnosisInfo } from '../../../common/commands/program';
import { TokenRegStatus } from '../../../common/enums';
import { AppContext, ContextType } from '../../foundation/app-context';
import { Misc } from '../../foundation/misc';
import { traced } from '../../foundation/traced';
import { Trans } from '../../foundation/trans';
import { useScreenTools, useStart } from '../../foundation/use-screen-tools';
import { HKWSpinner, HKWTable, InfoTip, textColumn } from '../../foundation/widgets';
import { Button, PageLevelBanner } from '../../kit';
import { ArchiveDialog } from './archive-dialog';
import './diagnostics.css';

/** They leave out what support needs to find a fault. */
const BASIC_LEVELS = ['info', 'warn', 'error'];

interface Item {
  id: string;
  name: string;
  value: string;
}

/** Helps the user to hand a problem to support. */
export default function Diagnostics() {
  const { client, t, pushToast } = useScreenTools();
  const { config, loadContexts, updateConfig } = useContext(AppContext);
  const [isLoading, setLoading] = useState(true);
  const [data, setData] = useState<DiagnosisInfo>();
  const [isArchiving, setArchiving] = useState(false);
  const [logLevel, setLogLevel] = useState(config?.logger.format.level ?? '');

  useStart(async () => {
    void loadContexts(ContextType.CONFIG);
    try {
      const summary = await client.getDiagnosticsData();
      if (summary.issueEnc) pushToast({ type: 'Warning', message: t('diagnostics.issue-enc-msg') });
      setData(summary);
    } catch (error) {
      const text = t('diagnostics.load-failed', { error: Misc.getErrMsg(error) });
      pushToast({ type: 'Error', message: text });
    }
    setLoading(false);
  });

  const changeDebugLogLevel = traced('Diagnostics.changeDebugLogLevel', async () => {
    const changed = structuredClone(config!);
    changed.logger.format.level = 'debug';
    const { success, error } = await updateConfig(changed);
    if (success) {
      setLogLevel('debug');
      pushToast({ type: 'Success', message: t('diagnostics.update-log.success') });
    } else {
      pushToast({ type: 'Error', message: `Error: ${error || t('diagnostics.update-log.fail')}` });
    }
  });

  const items = useMemo(() => getDiagnosticDataItems(t, data), [t, data]);
  return (
    <div className="diagnostics">
      <h1>{t('diagnostics.title')}</h1>
      {isLoading ? (
        <HKWSpinner>{t('diagnostics.loading')}</HKWSpinner>
      ) : (
        <>
          {BASIC_LEVELS.includes(logLevel) && (
            <PageLevelBanner
              bannerType="info"
              title={t('diagnostics.update-log.title')}
              description={
                <div className="banner-offer">
                  <span>
                    <Trans i18nKey="diagnostics.update-log.desc" />
                  </span>
                  <Button buttonType="secondary" onClick={() => void changeDebugLogLevel()}>
                    {t('diagnostics.update-log.update-log-level')}
                  </Button>
                </div>
              }
            />
          )}
          <div className="diagnostics-archive">
            <Button onClick={() => setArchiving(true)}>{t('diagnostics.dl-zip-btn')}</Button>
            <InfoTip text={t('diagnostics.dl-zip-btn-tooltip')} />
          </div>
          <HKWTable
            items={items}
            columns={[textColumn<Item>('name', t('label.name')), textColumn<Item>('value', t('label.value'))]}
            saveDataName="Keyward-UserStorage-DiagnosticReport"
          />
        </>
      )}
      {isArchiving && <ArchiveDialog onClose={() => setArchiving(false)} />}
    </div>
  );
}

function getDiagnosticDataItems(t: TFunction, data: DiagnosisInfo | undefined): Item[] {
  const registration = data && REGISTRATION_TEXTS.get(data.hvlRegStatus);
  const rows = [
    ['diagnostics.os', data?.osName],
    ['diagnostics.os-build', data?.osBuildVersion],
    ['diagnostics.hvl.init-status', data?.hvlInitStatus],
    ['diagnostics.hvl.reg-status', registration ? t(registration) : data?.hvlRegStatus],
    ['diagnostics.cert-count', data?.tokenCertsCount],
  ] as const;
  return rows.map(([name, value = ''], index) => ({
    id: String(index + 1),
    name: t(name),
    value,
  }));
}

const REGISTRATION_TEXTS = new Map<string, string>([
  [TokenRegStatus.NOT_INSTALLED, 'diagnostics.hvl.reg-not-reg'],
  [TokenRegStatus.INSTALLED_LATEST, 'diagnostics.hvl.reg-latest'],
  [TokenRegStatus.INSTALLED_OUTDATED, 'diagnostics.hvl.reg-outdated'],
  [TokenRegStatus.OUTDATED_REQ_CLEAN, 'diagnostics.hvl.reg-outdated'],
]);
