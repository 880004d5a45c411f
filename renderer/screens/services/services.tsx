/*
 * Loads the program's services, lists them in a table and opens a dialog with what describeRecord
 * makes of the chosen one. The selected record comes from the loaded list, so the dialog shows the
 * state at loading, not the present one.
 */
import { useState } from 'react';
import type { ServiceRecord } from '../../../common/commands/program';
import { Misc } from '../../foundation/misc';
import { useScreenTools, useStart } from '../../foundation/use-screen-tools';
import {
  HKWModal,
  HKWSpinner,
  HKWTable,
  rowAction,
  statusColumn,
  textColumn,
} from '../../foundation/widgets';
import type { TableColumn } from '../../kit';
import { describeRecord } from './describe-record';

/** Lists what runs inside the program. */
export default function Services() {
  const { client, t, pushToast } = useScreenTools();
  const [isLoading, setLoading] = useState(true);
  const [services, setServices] = useState<ServiceRecord[]>([]);
  const [selected, setSelected] = useState<ServiceRecord>();

  useStart(async () => {
    try {
      const loaded = await client.getServices();
      // The index becomes the id as text and replaces any id the record brought; describeRecord
      // leaves it out of the dialog again.
      setServices(loaded.map((service) => ({ ...service, id: String(service.index) })));
    } catch (error) {
      pushToast({ type: 'Error', message: error });
    }
    // Reached after a failure too, so the spinner gives way to an empty table beside the toast.
    setLoading(false);
  });

  const columns: TableColumn<ServiceRecord>[] = [
    { ...textColumn('name', t('label.name')), displayRowActions: true },
    textColumn('type', t('services.table.type')),
    {
      key: 'startedAt',
      title: t('services.table.startedAt'),
      sorter: true,
      flexWidth: 1.5,
      // The argument is text in any case: a start that is null goes in as the word "null".
      render: ({ startedAt }) => Misc.convert(String(startedAt)),
    },
    statusColumn(t('services.table.status'), t),
  ];
  return (
    <div className="table-page">
      <h1>{t('services.title')}</h1>
      {isLoading ? (
        <HKWSpinner />
      ) : (
        <HKWTable
          items={services}
          columns={columns}
          getActions={(service) => [rowAction(t('services.actions.details'), () => setSelected(service))]}
          saveDataName="Keyward-UserStorage-Service"
          defaultSort={{ columnKey: 'type', order: 'ascend' }}
        />
      )}
      {selected && (
        <HKWModal
          title={t('services.detailsModalTitle')}
          mapData={describeRecord(selected)}
          onClose={() => setSelected(undefined)}
        />
      )}
    </div>
  );
}
