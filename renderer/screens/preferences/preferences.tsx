/*
 * Flattens the configuration into one read-only row per dotted path and, on demand, shows the
 * exported overlay as JSON and the SID as a toast. Whether a value is masked depends on its path
 * alone: keystores.0.pin shows asterisks whatever it holds. Until there is a configuration, the
 * table has no rows.
 */
import { useContext, useState } from 'react';
import { AppContext } from '../../foundation/app-context';
import { Misc } from '../../foundation/misc';
import { traced } from '../../foundation/traced';
import { useScreenTools } from '../../foundation/use-screen-tools';
import { Button } from '../../kit';
import './preferences.css';

/** The end of a path in the settings behind which a secret stands. */
const SECRET = /password|passKey|\.pin$/i;

/** For support: all settings as they are, and what an administrator needs to write an overlay. */
export default function Preferences() {
  const { client, t, pushToast } = useScreenTools();
  const { config, exportConfig } = useContext(AppContext);
  // Stays empty until the first successful export.
  const [extCnf, setExtCnf] = useState('');

  const onClickExport = traced('Preferences.onClickExport', async () => {
    const { success, data, error } = await exportConfig();
    // Returns before the text is touched, so an earlier export stays readable after a later one
    // has failed.
    if (!success) return pushToast({ type: 'Error', message: error });
    // Indented by two spaces, to be read in the field or copied from it.
    setExtCnf(JSON.stringify(data, undefined, 2));
    pushToast({ type: 'Success', message: t('preferences.export-success') });
  });

  const onClickFetchSid = traced('Preferences.onClickFetchSid', async () => {
    // Unlike the export, which reports a failure in its result, this call rejects, so the reason
    // is caught here.
    try {
      pushToast({ type: 'Info', message: await client.localInfo('SID') });
    } catch (error) {
      pushToast({ type: 'Error', message: error });
    }
  });

  return (
    <div className="preferences">
      <h1>{t('preferences.title')}</h1>
      <table>
        <thead>
          <tr>
            <th scope="col">{t('preferences.attribute')}</th>
            <th scope="col">{t('label.value')}</th>
          </tr>
        </thead>
        <tbody>
          {Object.entries(Misc.dotNotate(config ?? {})).map(([key, value]) => (
            <tr key={key}>
              <th scope="row">{key}</th>
              <td>
                <input
                  className="kit-input"
                  aria-label={key}
                  readOnly
                  value={SECRET.test(key) ? '********' : String(value)}
                />
              </td>
            </tr>
          ))}
        </tbody>
      </table>
      <textarea className="kit-input" aria-label="extra-conf.json" rows={20} readOnly value={extCnf} />
      <div className="preferences-buttons">
        <Button onClick={() => void onClickExport()}>{t('preferences.export')}</Button>
        <Button onClick={() => void onClickFetchSid()}>{t('button.fetch-sid')}</Button>
      </div>
    </div>
  );
}
