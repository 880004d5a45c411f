/*
 * Shows a table with row selection, row and bulk actions, a loading state and the tools above the
 * table. Page, selection, loading and kind of action are separate states held here and passed
 * down. Actions and tools write what happened into one text, which is printed below the table next
 * to the selected keys, so a later event replaces an earlier one.
 */
import { faDownload, faRotateRight, faTrash } from '@fortawesome/free-solid-svg-icons';
import { useState } from 'react';
import {
  ActionType,
  type ApiData,
  Button,
  Icon,
  type RowAction,
  type RowKey,
  Table,
  type TableMeta,
} from '../../index';
import { certificates, columns, getRowKey } from '../certificates';
import { say } from '../say';

export const title = 'Table with selection and tools';

const people = certificates.slice(0, 57);

/**
 * Sample data for the API helper. It has a header without a value beside one with a value, and a
 * second entry with no headers, so the different cases can be seen.
 */
const apiData: ApiData = {
  method: 'GET',
  authentications: [
    {
      authentication_type: 'API_KEY',
      base_url: 'https://api.keyward.example/certificates',
      headers: [{ header: 'X-API-Key' }, { header: 'Accept', value: 'application/json' }],
    },
    { authentication_type: 'other', base_url: 'https://client.keyward.example', headers: [] },
  ],
};

export default function Selection() {
  const [meta, setMeta] = useState<TableMeta>({ currentPage: 1, pageSize: 10, totalItems: people.length });
  // Kept apart from meta, so setting another page doesn't by itself clear the selection.
  const [selected, setSelected] = useState<RowKey[]>([]);
  const [lastAction, setLastAction] = useState('');
  const [isLoading, setLoading] = useState(false);
  const [isBulk, setBulk] = useState(false);
  // Takes the name first and the row's key later, when the table calls the handler: note('renew')
  // called with key 12 prints 'renew 12'.
  const note = (name: string) => (key: RowKey) => setLastAction(`${name} ${key}`);
  // The first action leaves out isVisible, and the export is visible but disabled, so both ways of
  // withholding an action are covered.
  const actions: RowAction[] = [
    { title: 'Hidden', icon: 'H', onClick: note('hidden') },
    {
      title: say('Renew', 'Erneuern', '更新'),
      icon: <Icon icon={faRotateRight} />,
      isVisible: true,
      onClick: note('renew'),
    },
    {
      title: say('Export', 'Exportieren', 'エクスポート'),
      icon: <Icon icon={faDownload} />,
      isVisible: true,
      disabled: true,
      onClick: note('export'),
    },
    {
      title: say('Delete', 'Löschen', '削除'),
      icon: <Icon icon={faTrash} />,
      isVisible: true,
      onClick: note('delete'),
    },
  ];
  // The caller cuts out the page: with 57 rows, page 6 takes rows 50 to 60 and gets the last 7.
  // Columns without a flexWidth are fixed at 220. Bulk actions are copies that stay visible only
  // for odd ids, so a selection of mixed rows has actions that don't fit them all; the row actions
  // themselves are left unchanged. The section for selected rows gets the whole list, since a
  // selected row may be on another page.
  return (
    <div id="selection">
      <Table
        columns={columns
          .slice(0, 5)
          .map((column) => ({ ...column, fixedWidth: column.flexWidth ? undefined : 220 }))}
        items={people.slice((meta.currentPage - 1) * meta.pageSize, meta.currentPage * meta.pageSize)}
        meta={meta}
        onChange={setMeta}
        getRowKey={getRowKey}
        getActions={() => actions}
        getBulkActions={({ id }) =>
          actions.map((action) => ({ ...action, isVisible: action.isVisible && id % 2 === 1 }))
        }
        actionType={isBulk ? ActionType.BULK : ActionType.ROW}
        selectedRowKeys={selected}
        onRowSelect={setSelected}
        displayAllSelectedSection={people}
        loading={isLoading}
        pinFirstCol
        topButtons={{
          actionButtons: (
            <>
              <Button
                type="button"
                small
                buttonType="secondary"
                id="loading"
                onClick={() => setLoading(!isLoading)}
              >
                {say('Load', 'Laden', '読み込む')}
              </Button>
              <Button type="button" small buttonType="secondary" id="bulk" onClick={() => setBulk(!isBulk)}>
                {say('Bulk', 'Mehrere', '一括')}
              </Button>
            </>
          ),
          isTableSettingsButton: true,
          isApiHelperButton: true,
          apiHelperButtonProps: {
            // The tools have no row, so they write a bare word where the row actions add a key.
            handleShowNotification: () => setLastAction('copied'),
            apiData,
          },
          reportButtonProps: {
            quantity: 1234,
            onDownloadTableData: () => setLastAction('download'),
            onCreateReport: () => setLastAction('report'),
          },
        }}
      />
      <output id="selected">{selected.join()}</output> <output id="selection-action">{lastAction}</output>
    </div>
  );
}
