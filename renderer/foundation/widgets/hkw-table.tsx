import { useMemo, useState } from 'react';
import { useTranslation } from 'react-i18next';
import {
  getTableDataFromLocalStorage,
  type RowAction,
  type RowKey,
  saveTableDataToLocalStorage,
  Table,
  type TableColumn,
  type TableMeta,
  type TableSort,
  type TableTopButtons,
} from '../../kit';
import { filterRows, sortRows } from './table-rows';

export interface HKWTableProps<Row extends object> {
  items: readonly Row[];
  columns: TableColumn<Row>[];
  getActions?(row: Row): RowAction[];
  /** Under this name the user's choice of columns, filters and order is kept. */
  saveDataName?: string;
  /** By `id` unless said otherwise. */
  defaultSort?: TableSort;
  /** Other rows leave the page and the order that the user has chosen. */
  keepsView?: boolean;
  /** Keys of columns that show even if the user has hidden them. */
  forceShowColumns?: readonly string[];
  topButtons?: TableTopButtons;
  className?: string;
  onRowSelect?(keys: RowKey[]): void;
  selectedRowKeys?: RowKey[];
}

const PAGE_SIZE = 100;
const BY_ID: TableSort = { columnKey: 'id', order: 'ascend' };

function rowKey(row: object): RowKey {
  const { id, index } = row as { id?: RowKey; index?: RowKey };
  return id ?? index ?? '';
}

/** The table of the screens. It filters, sorts and pages the items itself. */
export function HKWTable<Row extends object>(props: HKWTableProps<Row>) {
  const { saveDataName, forceShowColumns = [] } = props;
  const forced = forceShowColumns.join();
  // The kit reads what is stored when a table opens, so a new forced column opens the table anew.
  return <OpenTable key={`${saveDataName} ${forced}`} {...props} />;
}

function OpenTable<Row extends object>({
  items,
  saveDataName,
  defaultSort = BY_ID,
  keepsView = false,
  forceShowColumns,
  ...table
}: HKWTableProps<Row>) {
  const { i18n } = useTranslation();
  useState(() => saveDataName && forceShowColumns && showStored(saveDataName, forceShowColumns));
  const defaults: TableMeta = { currentPage: 1, pageSize: PAGE_SIZE, sort: defaultSort };
  const [meta, setMeta] = useState(defaults);

  // Unless the table keeps its view, other rows begin at the default order again. The first ones don't: the kit has
  // just brought back what the user had chosen.
  const keys = useMemo(() => items.map(rowKey).join(), [items]);
  const [lastKeys, setLastKeys] = useState(keys);
  if (keys !== lastKeys) {
    setLastKeys(keys);
    if (lastKeys !== '' && !keepsView) setMeta({ ...meta, ...defaults });
  }

  const { filters, sort, pageSize } = meta;
  const found = useMemo(
    () => sortRows(filterRows(items, filters), sort, i18n.language),
    [items, filters, sort, i18n.language],
  );
  const lastPage = Math.max(1, Math.ceil(found.length / pageSize));
  const currentPage = Math.min(meta.currentPage, lastPage);
  // Whose page has gone stays on the one before, also when there are more rows again.
  if (currentPage !== meta.currentPage) setMeta({ ...meta, currentPage });
  const shown = useMemo(
    () => found.slice((currentPage - 1) * pageSize, currentPage * pageSize),
    [found, currentPage, pageSize],
  );
  return (
    <Table
      {...table}
      items={shown}
      meta={{ ...meta, currentPage, totalItems: found.length }}
      getRowKey={rowKey}
      actionsButtonsQuantity={0}
      disableCheckBoxes
      saveDataName={saveDataName}
      onChange={(next, tableRef) => {
        setMeta(next.filters === filters ? next : { ...next, currentPage: 1 });
        // Another page, order or filter is read from its beginning.
        tableRef.current?.scrollTo({ top: 0 });
      }}
    />
  );
}

function showStored(saveDataName: string, columns: readonly string[]): void {
  const { meta, visibleColumns } = getTableDataFromLocalStorage(saveDataName);
  // Without a stored list the table shows the columns that aren't hidden.
  if (visibleColumns.length === 0) return;
  const all = [...new Set([...visibleColumns, ...columns])];
  saveTableDataToLocalStorage(saveDataName, { meta, visibleColumns: all });
}
