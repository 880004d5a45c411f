import { Tabs } from 'antd';
import { useState } from 'react';
import type { DeviceSetting } from '../../../common/device-setting';
import { Misc } from '../../foundation/misc';
import type { CertDto } from '../../foundation/records/cert-dto';
import { useScreenTools, useStart } from '../../foundation/use-screen-tools';
import { CertDetailsModal, DropdownSelect, HKWSpinner, MapData, TextButton } from '../../foundation/widgets';
import './devices.css';

type Device = Omit<DeviceSetting, 'cert'> & { cert: CertDto };

/** Shows the registrations of this computer with the web service, one at a time. */
export default function Devices() {
  const { client, t, pushToast } = useScreenTools();
  const [isLoading, setLoading] = useState(true);
  const [devices, setDevices] = useState<Device[]>([]);
  const [chosenId, setChosenId] = useState<string>();
  const [showsCert, setShowsCert] = useState(false);

  useStart(async () => {
    try {
      const loaded = await client.deviceSetting();
      setDevices(loaded);
      if (loaded.length === 0) pushToast({ type: 'Error', message: t('devices.no-device-setting') });
    } catch (error) {
      pushToast({ type: 'Error', message: t('devices.exception', { msg: Misc.getErrMsg(error) }) });
    }
    setLoading(false);
  });

  const device = devices.find(({ id }) => id === chosenId) ?? devices[0];
  return (
    <div className="devices">
      <h1>{t('devices.title')}</h1>
      {isLoading && <HKWSpinner />}
      {!isLoading && !device && <p>{t('devices.no-device-setting')}</p>}
      {device && (
        <>
          <DropdownSelect
            items={devices.map(({ id }) => ({ id, label: id, value: id }))}
            selectedValue={device.id || t('devices.select')}
            selectDisabled={devices.length === 1}
            onSelectOption={setChosenId}
          />
          <Tabs
            items={[
              {
                key: 'basic',
                label: t('devices.basic'),
                children: (
                  <>
                    <Rows
                      of={[
                        ['devices.id', device.id],
                        ['devices.key-id', device.keyId],
                        ['devices.host', device.hostURL],
                        ['devices.valid', device.valid],
                        ['devices.created', device.createdAt],
                        ['devices.updated', device.updatedAt],
                      ]}
                    />
                    <TextButton onClick={() => setShowsCert(true)}>
                      <strong>{t('devices.show-cert')}</strong>
                    </TextButton>
                  </>
                ),
              },
              { key: 'authSetting', label: t('devices.authSetting'), children: <SignInRows {...device} /> },
            ]}
          />
          {showsCert && <CertDetailsModal cert={device.cert} onClose={() => setShowsCert(false)} />}
        </>
      )}
    </div>
  );
}

/** A registration that the web service made otherwise may lack parts of its sign-in. */
function SignInRows({ authSetting }: { authSetting?: Partial<DeviceSetting['authSetting']> }) {
  const oauth2 = authSetting?.oauth2setting;
  return (
    <Rows
      of={[
        ['devices.id', authSetting?.id],
        ['devices.type', authSetting?.type],
        ['devices.client-auth', authSetting?.clientAuthHost],
        ['devices.auth', oauth2?.authorizationEndpoint],
        ['devices.client', oauth2?.clientId],
        ['devices.issuer', oauth2?.issuer],
        ['devices.created', authSetting?.createdAt],
      ]}
    />
  );
}

function Rows({ of: rows }: { of: [key: string, value: unknown][] }) {
  const { t } = useScreenTools();
  return <MapData data={new Map(rows.map(([key, value]) => [t(key), value]))} />;
}
