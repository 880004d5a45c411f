/*
 * Shows a line once at least as many rows are selected as the current items number, and offers to
 * extend the selection to the rows of all pages or to clear it. It keeps no state: the counts come
 * from the selection context, and the new keys go back through onSelect.
 */
import { SelectionContext, useTableContext } from '../contexts';
import { t } from '../i18n';
import type { RowKey } from '../types';

export interface SelectAllProps {
  /** The rows of all pages. */
  rows: object[];
  getRowKey(row: object): RowKey;
}

export function SelectAll({ rows, getRowKey }: SelectAllProps) {
  const { items, selectedKeys = [], onSelect } = useTableContext(SelectionContext, 'SelectAll');
  const count = selectedKeys.length;
  // With 20 items on the page and 95 rows in all, 19 selected keys show nothing, 20 offer to
  // select all 95, and 95 offer to clear.
  if (count === 0 || !onSelect || items.length > count) return null;
  const isAllSelected = count === rows.length;
  const selected = isAllSelected
    ? t('table.selectBulkAll.allSelectedAcrossAllPages', 'rows selected across all pages.')
    : t('table.selectBulkAll.allSelectedOnThisPage', 'rows selected on this page.');
  return (
    <div className="kit-table-line kit-table-select-all">
      <span role="status">{`${t('table.selectBulkAll.all', 'All')} ${count} ${selected}`}</span>
      <button
        type="button"
        className="kit-text-button"
        onClick={() => onSelect(isAllSelected ? [] : rows.map(getRowKey))}
      >
        {isAllSelected
          ? t('table.selectBulkAll.clearSelection', 'Clear selection')
          : `${t('table.selectBulkAll.selectAll', 'Select all')} ${rows.length} ${t('table.selectBulkAll.selectAcrossAllPages', 'rows across all pages')}`}
      </button>
    </div>
  );
}
