/*
 * Shows a table whose owner does the work on the data. The table reports filters, sorting and page
 * through onChange as one meta object; usePage turns that into the rows that match and the slice
 * to show, and both go back to the table. The number of matching rows is added to meta at
 * rendering and not stored, so it can't lag behind the filters.
 */
import dayjs from 'dayjs';
import { useMemo, useState } from 'react';
import {
  FilterFn,
  type RowAction,
  type RowKey,
  Table,
  type TableFilterEntry,
  type TableMeta,
} from '../../index';
import { type Certificate, certificates, columns, getRowKey } from '../certificates';
import { say } from '../say';

export const title = 'Table';

/**
 * Entries for one column are alternatives: one match is enough. Text is searched without regard to
 * case, so 'KIM' finds 'Kim'. A single value must be strictly equal, type included.
 */
function passes(row: Certificate, key: string, entries: TableFilterEntry[]): boolean {
  const field = row[key as keyof Certificate];
  return entries.some(({ func, value }) => {
    if (func === FilterFn.has) return String(field).toLowerCase().includes(String(value).toLowerCase());
    if (!Array.isArray(value)) return field === value;
    // An array is a range with both ends included. The ends become milliseconds, so the field has
    // to be something Number can turn into milliseconds as well.
    const [from, to] = value.map((end) => dayjs(end).valueOf());
    return Number(field) >= from! && Number(field) <= to!;
  });
}

/** What the owner of a table does: filters, sorts and cuts out the page. */
function usePage(meta: TableMeta) {
  const { filters, sort, currentPage, pageSize } = meta;
  const rows = useMemo(() => {
    // Different columns must all match. A column with an empty list is let through here, because
    // some() on an empty list is false and would hide every row.
    const passed = certificates.filter((row) =>
      Object.entries(filters ?? {}).every(([key, entries]) => !entries?.length || passes(row, key, entries)),
    );
    if (!sort) return passed;
    const key = sort.columnKey as keyof Certificate;
    const direction = sort.order === 'ascend' ? 1 : -1;
    // Sorting in place is harmless as filter has made a new array; on certificates itself it would
    // lose the original order. The comparison gives -1, 1 or 0, and a direction of -1 turns it
    // round. Equal rows keep their order.
    return passed.sort((a, b) => direction * (a[key] < b[key] ? -1 : Number(a[key] > b[key])));
  }, [filters, sort]);
  // Separate from the step above, so turning a page only slices again. Page 2 with 25 rows takes
  // positions 25 to 49.
  const items = useMemo(
    () => rows.slice((currentPage - 1) * pageSize, currentPage * pageSize),
    [rows, currentPage, pageSize],
  );
  return { rows, items };
}

export default function Certificates() {
  const [meta, setMeta] = useState<TableMeta>({ currentPage: 1, pageSize: 25 });
  const { rows, items } = usePage(meta);
  const [lastAction, setLastAction] = useState('');
  // Built once, so the table gets the same function at each render. The empty list of dependencies
  // is enough because React keeps a state setter the same.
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
  // The form is there to show whether a control in the table submits it: the text below then turns
  // to 'submitted'.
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
