import { faDownload, faRotateRight, faTrash } from '@fortawesome/free-solid-svg-icons';
import dayjs from 'dayjs';
import { useMemo, useState } from 'react';
import {
  ActionType,
  Button,
  DateRangeFilter,
  FilterFn,
  FreeTextFilter,
  Icon,
  PaginationType,
  type RowAction,
  type RowKey,
  SelectFilter,
  Table,
  type TableColumn,
  type TableFilterEntry,
  type TableMeta,
  Tag,
} from '../../index';
import { say } from '../say';

export const title = 'Table';

interface Certificate {
  id: number;
  name: string;
  serial: string;
  status: 'active' | 'inactive';
  validTo: Date;
  issuer: string;
}

const names = [
  'Kim Sato',
  'Anna-Lena Großmann-Österreicher, Abteilung Rechnungswesen und Steuern',
  '佐藤 花子',
  'Pat Moreau',
  'Ida Lindqvist',
];
const statuses = { active: say('Valid', 'Gültig', '有効'), inactive: say('Inactive', 'Inaktiv', '無効') };

const certificates: Certificate[] = Array.from({ length: 5000 }, (_, index) => ({
  id: index + 1,
  name: `${names[index % names.length]} ${index + 1}`,
  serial: (0x5eaf00 + index * 7919).toString(16),
  status: index % 3 ? 'active' : 'inactive',
  validTo: new Date(2025, 0, 1 + (index % 900)),
  issuer: index % 2 ? 'Halvern Issuing CA 2' : 'Halvern Issuing CA 1',
}));

const columns: TableColumn<Certificate>[] = [
  {
    key: 'name',
    title: say('Subject (CN)', 'Inhaber (CN)', 'サブジェクト (CN)'),
    flexWidth: 2,
    sorter: true,
    displayRowActions: true,
    renderFilter: () => <FreeTextFilter columnKey="name" label={say('Name', 'Name', '名前')} multiFilter />,
  },
  {
    key: 'validTo',
    title: say('Valid to', 'Gültig bis', '有効期限'),
    sorter: true,
    render: ({ validTo }) => dayjs(validTo).format('DD-MMM-YYYY'),
    renderFilter: (popupContainer) => (
      <DateRangeFilter
        columnKey="validTo"
        label={say('Select range', 'Zeitraum wählen', '期間を選択')}
        popupContainer={popupContainer}
      />
    ),
  },
  {
    key: 'status',
    title: say('Status', 'Status', 'ステータス'),
    sorter: true,
    render: ({ status }) => <Tag type={status}>{statuses[status]}</Tag>,
    renderFilter: () => (
      <SelectFilter
        columnKey="status"
        label={say('Status', 'Status', 'ステータス')}
        multi={false}
        minSearchLength={1}
        items={Object.entries(statuses).map(([value, label]) => ({ value, label, func: FilterFn.noe }))}
      />
    ),
  },
  {
    key: 'issuer',
    title: say('Issuer', 'Aussteller', '発行者'),
    renderFilter: () => (
      <SelectFilter
        columnKey="issuer"
        items={Array.from({ length: 11 }, (_, index) => ({
          value: `Halvern Issuing CA ${index + 1}`,
          label: `Halvern Issuing CA ${index + 1}`,
        }))}
      />
    ),
  },
  {
    key: 'serial',
    title: say('Serial number', 'Seriennummer', 'シリアル番号'),
    sorter: true,
    hidden: true,
    renderFilter: () => (
      <FreeTextFilter columnKey="serial" label={say('Serial number', 'Seriennummer', 'シリアル番号')} />
    ),
  },
  { key: 'kind', type: 'derived', title: say('Kind', 'Art', '種類'), sorter: true, render: () => 'X.509' },
];

function passes(row: Certificate, key: string, entries: TableFilterEntry[]): boolean {
  const field = row[key as keyof Certificate];
  return entries.some(({ func, value }) => {
    if (func === FilterFn.has) return String(field).toLowerCase().includes(String(value).toLowerCase());
    if (!Array.isArray(value)) return field === value;
    const [from, to] = value.map((end) => dayjs(end).valueOf());
    return Number(field) >= from! && Number(field) <= to!;
  });
}

/** What the owner of a table does: filters, sorts and cuts out the page. */
function usePage(meta: TableMeta) {
  const { filters, sort, currentPage, pageSize } = meta;
  const rows = useMemo(() => {
    const passed = certificates.filter((row) =>
      Object.entries(filters ?? {}).every(([key, entries]) => !entries?.length || passes(row, key, entries)),
    );
    if (!sort) return passed;
    const key = sort.columnKey as keyof Certificate;
    const direction = sort.order === 'ascend' ? 1 : -1;
    return passed.sort((a, b) => direction * (a[key] < b[key] ? -1 : Number(a[key] > b[key])));
  }, [filters, sort]);
  const items = useMemo(
    () => rows.slice((currentPage - 1) * pageSize, currentPage * pageSize),
    [rows, currentPage, pageSize],
  );
  return { rows, items };
}

const getRowKey = ({ id }: Certificate) => id;

function Certificates() {
  const [meta, setMeta] = useState<TableMeta>({ currentPage: 1, pageSize: 100 });
  const { rows, items } = usePage(meta);
  const [lastAction, setLastAction] = useState('');
  const getActions = useMemo(() => {
    const note = (name: string) => (key: RowKey) => setLastAction(`${name} ${key}`);
    return ({ status }: Certificate): RowAction[] => [
      { title: say('Show', 'Anzeigen', '表示'), isVisible: true, onClick: note('show') },
      { title: say('Renew', 'Erneuern', '更新'), isVisible: status === 'active', onClick: note('renew') },
      {
        title: say('Export', 'Exportieren', 'エクスポート'),
        isVisible: true,
        onClick: note('export'),
        children: [{ title: 'PEM', onClick: note('pem') }, { title: 'PKCS #12' }],
      },
      { title: say('Delete', 'Löschen', '削除'), isVisible: true, disabled: true, onClick: note('delete') },
    ];
  }, []);
  return (
    <form onSubmit={() => setLastAction('submitted')}>
      <Table
        id="certificates"
        columns={columns}
        items={items}
        meta={{ ...meta, totalItems: rows.length }}
        onChange={setMeta}
        getRowKey={getRowKey}
        getActions={getActions}
        actionsButtonsQuantity={0}
        saveDataName="demo-certificates"
        disableCheckBoxes
      />
      <output id="last-action">{lastAction}</output>
    </form>
  );
}

const people = certificates.slice(0, 57);

function Selection() {
  const [meta, setMeta] = useState<TableMeta>({ currentPage: 1, pageSize: 10, totalItems: people.length });
  const [selected, setSelected] = useState<RowKey[]>([]);
  const [lastAction, setLastAction] = useState('');
  const [isLoading, setLoading] = useState(false);
  const [isBulk, setBulk] = useState(false);
  const note = (name: string) => (key: RowKey) => setLastAction(`${name} ${key}`);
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
        getBulkActions={({ id }) => actions.map((action) => ({ ...action, isVisible: id % 2 === 1 }))}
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
            handleShowNotification: () => setLastAction('copied'),
            apiData: {
              method: 'GET',
              authentications: [
                {
                  authentication_type: 'API_KEY',
                  base_url: 'https://api.keyward.example/certificates',
                  headers: [{ header: 'X-API-Key' }, { header: 'Accept', value: 'application/json' }],
                },
                { authentication_type: 'other', base_url: 'https://client.keyward.example', headers: [] },
              ],
            },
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

function Growing({ type }: { type: PaginationType }) {
  const [meta, setMeta] = useState<TableMeta>({ currentPage: 1, pageSize: 25, totalItems: people.length });
  const end = meta.currentPage * meta.pageSize;
  return (
    <div id={type}>
      <Table
        columns={columns.slice(0, 3)}
        items={people.slice(0, end)}
        meta={{ ...meta, haveNextPage: end < people.length }}
        onChange={setMeta}
        getRowKey={getRowKey}
        paginationType={type}
        onItemsCounterFetch={() => setMeta({ ...meta, itemsCountFetched: people.length })}
        disableCheckBoxes
        isAutoCellWidth
      />
    </div>
  );
}

export default function Tables() {
  return (
    <>
      <Certificates />
      <Selection />
      <Growing type={PaginationType.LOAD_MORE} />
      <Growing type={PaginationType.INFINITE_SCROLL} />
      <Table
        columns={columns}
        items={[]}
        meta={{ currentPage: 1, pageSize: 10, totalItems: 0 }}
        onChange={() => {}}
        getRowKey={getRowKey}
      />
    </>
  );
}
