import { useState } from 'react';
import { bridge } from '../../foundation/bridge';
import { useScreenTools, useStart } from '../../foundation/use-screen-tools';
import { HKWSpinner } from '../../foundation/widgets';
import { Accordion } from '../../kit';
import './user.css';

/** Holds the place of a page about the user: nothing leads here, and its texts are samples. */
export default function User() {
  const { t, pushToast } = useScreenTools();
  const [isLoading, setLoading] = useState(true);

  const loadPolicy = async () => {
    const reply = (await bridge.invoke('cert-profile', '')) as { error?: string } | undefined;
    const error = reply ? reply.error : 'Unknown Error';
    if (error) pushToast({ type: 'Error', message: t('user.profile-error', { error }) });
    setLoading(false);
  };
  // The main process doesn't answer on this channel yet.
  useStart(() => loadPolicy().catch(() => {}));

  if (isLoading) return <HKWSpinner />;
  const panel = { key: 'user', anchorId: 'user', headline: t('user.accordion'), view: <UserView /> };
  return (
    <>
      <h1>{t('user.title')}</h1>
      <Accordion showArrow accordionData={[panel]} />
    </>
  );
}

function UserView() {
  const { t } = useScreenTools();
  return (
    <table className="user-view">
      <thead>
        <tr>
          <th scope="col">{t('user.tableHeaders.id')}</th>
          <th scope="col">{t('label.name')}</th>
          <th scope="col">{t('user.tableHeaders.email')}</th>
        </tr>
      </thead>
      <tbody>
        <tr>
          <td>{t('user.tabledata.values')}</td>
          <td>{t('user.tabledata.name')}</td>
          <td>{t('user.tabledata.email')}</td>
        </tr>
      </tbody>
    </table>
  );
}
