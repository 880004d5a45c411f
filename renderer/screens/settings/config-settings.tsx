/*
 * Shows the proxy settings and the log level in two tabs. The screen keeps a copy of the stored
 * configuration, which says whether the kind of proxy may be changed and whether there is a log
 * level to save. The proxy form reads and saves the record on its own; the screen lends it the
 * mark that the kind was switched, and the form clears it on saving. The same load runs at the
 * start, on a change of tab and after an attempt to save the log level.
 */
import { Radio, Tabs } from 'antd';
import { useContext, useState } from 'react';
import type { PartialConfiguration } from '../../../common/configuration';
import { AppContext } from '../../foundation/app-context';
import { instead } from '../../foundation/instead';
import { traced } from '../../foundation/traced';
import { useScreenTools, useStart } from '../../foundation/use-screen-tools';
import { DropdownSelect } from '../../foundation/widgets';
import { Form, SubmitButton } from '../../kit';
import { CustomSettings } from './custom-settings';
import { SystemSettings } from './system-settings';
import { useStoredConfig } from './use-stored-config';
import './config-settings.css';

const TIMESTAMP = 'YYYY-MM-DD HH:mm:ss.SSS';
const LOG_LEVELS = [
  { value: 'info', text: 'configsettings.log.levels.info' },
  { value: 'debug', text: 'configsettings.log.levels.debug' },
];
/** It is for support alone, and offered only where it is set already. */
const SILLY = { value: 'silly', text: 'configsettings.log.levels.silly' };

/** The proxy, and how much the program writes into its log. */
export default function ConfigSettings() {
  const { t, pushToast } = useScreenTools();
  const { config } = useContext(AppContext);
  const { readConfig, changeConfig } = useStoredConfig();
  const [stored, setStored] = useState(config);
  const [proxyType, setProxyType] = useState(config?.setting.proxySettings.type ?? 'system');
  const [isProxyTypeChanged, setIsProxyTypeChanged] = useState(false);
  const [selectedLogType, setSelectedLogType] = useState(config?.logger.format.level ?? '');

  // Overwrites what is chosen here with what is stored, so an unsaved log level is gone after a
  // change of tab. A failed read leaves everything as it was.
  const load = async () => {
    // The forms report on their own that nothing could be read.
    const current = await readConfig().catch(() => undefined);
    if (!current) return;
    setStored(current);
    setProxyType(current.setting.proxySettings.type);
    setSelectedLogType(current.logger.format.level);
  };
  useStart(load);

  const handleSave = traced('ConfigSettings.handleSave', async () => {
    try {
      const change = ({ logger }: PartialConfiguration) => {
        // Replaces the format as a whole, so the timestamp has to be written along with the level.
        logger.format = { level: selectedLogType, timestamp: TIMESTAMP };
      };
      // Before anything could be read there is no level to save.
      const result = stored && (await changeConfig(change));
      if (result?.success) {
        pushToast({ type: 'Success', message: t('configsettings.log.success.save-success') });
      } else if (result) {
        throw new Error(`Error: ${result.error || t('configsettings.log.error.save-fail')}`);
      }
    } catch (error) {
      pushToast({ type: 'Error', message: error });
    }
    // Also runs after a failure: the list then shows the stored level again, and a screen whose
    // first read failed gets its level here, ready for the next save.
    await load();
  });

  // The two are different components, so a switch unmounts one form and mounts the other, which
  // reads the stored record anew and starts without the typed text.
  const ProxySettings = proxyType === 'system' ? SystemSettings : CustomSettings;
  const proxyTab = (
    <>
      <Radio.Group
        aria-label={t('configsettings.heading')}
        options={[
          { value: 'system', label: t('configsettings.proxy.system.title') },
          { value: 'custom', label: t('configsettings.proxy.custom.title') },
        ]}
        value={proxyType}
        disabled={stored?.setting.proxySettings.source === 'extra-conf'}
        onChange={({ target }) => {
          setProxyType(target.value);
          setIsProxyTypeChanged(true);
        }}
      />
      <ProxySettings {...{ isProxyTypeChanged, setIsProxyTypeChanged }} />
    </>
  );

  // The stored level decides, not the chosen one: with "silly" stored the list has three entries,
  // and still has them while "debug" is picked but not saved; after saving and loading it has two.
  const levels = stored?.logger.format.level === SILLY.value ? [...LOG_LEVELS, SILLY] : LOG_LEVELS;
  const selectedLevel = levels.find(({ value }) => value === selectedLogType);
  const logTab = (
    <Form className="log-form" onSubmit={instead(handleSave)}>
      <DropdownSelect
        isVerticalDropdown
        label={t('configsettings.log.title')}
        items={levels.map(({ value, text }) => ({ id: value, label: t(text), value }))}
        selectedValue={t(selectedLevel?.text ?? 'configsettings.log.select')}
        onSelectOption={setSelectedLogType}
      />
      <SubmitButton>{t('button.save')}</SubmitButton>
    </Form>
  );

  return (
    <div className="config-settings">
      <h1>{t('configsettings.nav')}</h1>
      <Tabs
        destroyOnHidden
        onChange={() => void load()}
        items={[
          { key: 'proxy', label: t('configsettings.heading'), children: proxyTab },
          { key: 'log', label: t('configsettings.log.heading'), children: logTab },
        ]}
      />
    </div>
  );
}
