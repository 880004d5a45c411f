/*
 * Holds one proxy record while it is edited, with its errors and the mark that something was
 * changed. The record is read at the start and after a successful save; typing changes only the
 * copy held here. Saving puts the record into a freshly read configuration through changeConfig.
 */
import { useState } from 'react';
import type { CustomProxy, ProxyAuthInfo, ProxySettings } from '../../../common/configuration';
import { traced } from '../../foundation/traced';
import { useScreenTools, useStart } from '../../foundation/use-screen-tools';
import { useStoredConfig } from './use-stored-config';

export interface ProxyFormProps {
  /** The user has switched to this kind of proxy and not saved since. */
  isProxyTypeChanged: boolean;
  setIsProxyTypeChanged(isChanged: boolean): void;
}

export type ProxyField = 'server' | 'port' | 'pacFileURL' | 'userName' | 'password';

export const noLogin: ProxyAuthInfo = { type: 'none', userName: '', password: '' };
export const noServer: CustomProxy = { type: 'http', server: '', port: '', pacFileURL: '' };

/** What both proxy forms do: they load the stored record, note what the user changes, and store it. */
export function useProxyForm(
  type: ProxySettings['type'],
  { isProxyTypeChanged, setIsProxyTypeChanged }: ProxyFormProps,
) {
  const { t, pushToast } = useScreenTools();
  const { readConfig, changeConfig } = useStoredConfig();
  // Stands until the first read is done, and stays if that fails.
  const [proxy, setProxy] = useState<ProxySettings>({
    type,
    authInfo: noLogin,
    customProxy: noServer,
    source: 'config',
  });
  const [errors, setErrors] = useState<Partial<Record<ProxyField, string>>>({});
  const [isFormTouched, setFormTouched] = useState(false);

  const load = async () => {
    try {
      const config = await readConfig();
      if (!config) throw new Error(t('configsettings.proxy.error.retrieve-fail'));
      const stored = config.setting.proxySettings;
      // A login for the other kind of proxy is none of this form's.
      const hasLogin = stored.authInfo.type === 'basic' && stored.type === type;
      // The form's own type takes the place of the stored one, so saving the record also stores a
      // switch. For example, a stored system proxy with a login for "kim" gives the custom form
      // its server fields, but no login.
      setProxy({ ...stored, type, authInfo: hasLogin ? { ...noLogin, ...stored.authInfo } : noLogin });
    } catch (error) {
      pushToast({ type: 'Error', message: error });
    }
  };
  useStart(load);

  // Builds on the latest errors, so that two calls in a row, as for a blank name and password,
  // both last.
  const setError = (field: ProxyField, error: string) =>
    setErrors((others) => ({ ...others, [field]: error }));

  return {
    proxy,
    errors,
    isEditable: proxy.source !== 'extra-conf',
    isChanged: isFormTouched || isProxyTypeChanged,

    changeLogin(change: Partial<ProxyAuthInfo>) {
      // Builds on the record as last drawn: two such changes in one event would lose the first.
      setProxy({ ...proxy, authInfo: { ...proxy.authInfo, ...change } });
      setFormTouched(true);
    },
    changeServer(change: Partial<CustomProxy>) {
      setProxy({ ...proxy, customProxy: { ...proxy.customProxy, ...change } });
      setFormTouched(true);
    },
    setError,

    save: traced('ProxySettings.handleSave', async (proxySettings: ProxySettings) => {
      try {
        const result = await changeConfig(({ setting }) => {
          setting.proxySettings = proxySettings;
        });
        // No result means that the configuration couldn't be read. This is thrown before the marks
        // are cleared, so the change still counts as unsaved.
        if (!result) throw new Error(t('configsettings.proxy.error.fetch-settings'));
        setIsProxyTypeChanged(false);
        setFormTouched(false);
        if (!result.success) {
          throw new Error(`Error: ${result.error || t('configsettings.proxy.error.save-fail')}`);
        }
        pushToast({ type: 'Success', message: t('configsettings.proxy.success.settings-updt') });
        await load();
      } catch (error) {
        pushToast({ type: 'Error', message: error });
      }
    }),
  };
}

export type ProxyForm = ReturnType<typeof useProxyForm>;
