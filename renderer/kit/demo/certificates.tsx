import dayjs from 'dayjs';
import { DateRangeFilter, FilterFn, FreeTextFilter, SelectFilter, type TableColumn, Tag } from '../index';
import { say } from './say';

export interface Certificate {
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

export const certificates: Certificate[] = Array.from({ length: 5000 }, (_, index) => ({
  id: index + 1,
  name: `${names[index % names.length]} ${index + 1}`,
  serial: (0x5eaf00 + index * 7919).toString(16),
  status: index % 3 ? 'active' : 'inactive',
  validTo: new Date(2025, 0, 1 + (index % 900)),
  issuer: index % 2 ? 'Halvern Issuing CA 2' : 'Halvern Issuing CA 1',
}));

export const columns: TableColumn<Certificate>[] = [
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

export const getRowKey = ({ id }: Certificate) => id;
