/*
 * Draws the top of the table: the select-all box, a head for each drawn column, the settings
 * toggle, and beneath them the filters of hidden columns, the applied filters and the offer to
 * select all pages. Which rows are selected, how they are sorted and which columns show comes from
 * the contexts, and clicks go back through the callbacks found there. Only drawn columns get a
 * head, while the settings and the applied filters work on the full list. Heads are memoized and
 * read the sort from its context themselves, so a page change needn't redraw them.
 */
import { faCaretDown, faCaretUp } from '@fortawesome/free-solid-svg-icons';
import { type ComponentType, type CSSProperties, memo, type ReactNode } from 'react';
import { classNames } from '../class-names';
import {
  ColumnContext,
  SelectionContext,
  SortingContext,
  type SortingContextValue,
  useTableContext,
} from '../contexts';
import { Checkbox } from '../form/checkbox';
import { t } from '../i18n';
import { Icon } from '../icon';
import { Tooltip } from '../tooltip';
import type { RowKey, TableColumn } from '../types';
import { DefaultHeaderTitleComponent, type DrawnColumn, isDerivedColumn, titleText } from './column';
import { AdditionalFilters } from './filters/additional-filters';
import { AppliedFilters } from './filters/applied-filters';
import { HeaderFilterIcon } from './filters/header-filter-icon';
import { SelectAll } from './select-all';
import { type ColumnListProps, TableSettingsToggle } from './table-settings';

export interface TableHeaderProps {
  columns: DrawnColumn[];
  /** One for each drawn column. */
  styles: CSSProperties[];
  /**
   * Includes the columns that are hidden at the moment, which the settings must still offer.
   */
  allColumns: TableColumn[];
  getRowKey(row: object): RowKey;
  hideSettingsToggle?: boolean;
  TableColumnToggleListComponent?: ComponentType<ColumnListProps>;
  pinFirstCol?: boolean;
  /** The rows of all pages, where the table offers to select them. */
  allRows?: object[];
}

export function TableHeader(props: TableHeaderProps) {
  const { columns, styles, allColumns, getRowKey, pinFirstCol, allRows = [] } = props;
  const { items, selectedKeys, onSelect, disableCheckBoxes } = useTableContext(
    SelectionContext,
    'TableHeader',
  );
  const { isColumnVisible } = useTableContext(ColumnContext, 'TableHeader');
  // Their filters have no head to stand in, so they are passed to the additional filters below the
  // heads.
  const hiddenColumns = allColumns.filter((column) => !isColumnVisible(column));

  const selectedCount = selectedKeys?.length ?? 0;
  // Compared by number alone. With 57 keys chosen over all pages and 10 rows on this one the box
  // counts as partly checked, not as checked.
  const isAllSelected = selectedCount > 0 && selectedCount === items.length;
  // With 10 rows on the page, 0 to 9 selected keys lead to all 10 being selected, and 10 or more
  // to none. So a selection over all pages is cleared by one click. An empty page without a
  // selection changes nothing, and so does a table that was given no keys or no callback.
  const toggleAll = () => {
    if (!onSelect || !selectedKeys) return;
    if (selectedCount < items.length) onSelect(items.map(getRowKey));
    else if (selectedCount > 0) onSelect([]);
  };

  // Styles match the drawn columns by index, and the pinned column is the first drawn one,
  // whichever that is. The settings are told to leave out the additional filters when no hidden
  // column has a filter to offer.
  return (
    // biome-ignore-start lint/a11y/useSemanticElements: rows of flexible width are no table elements.
    // biome-ignore-start lint/a11y/useFocusableInteractive: the controls inside take the focus.
    <div role="rowgroup" className="kit-table-header">
      <div role="row" className="kit-table-heads">
        {!disableCheckBoxes && (
          <div role="columnheader" className="kit-table-check">
            <Checkbox
              aria-label={t('table.selectAllRows', 'Select all rows')}
              checked={isAllSelected}
              indeterminate={selectedCount > 0 && !isAllSelected}
              onChange={toggleAll}
            />
          </div>
        )}
        {columns.map((column, index) => (
          <TableColumnHeader
            key={column.key}
            column={column}
            style={styles[index]}
            isPinned={pinFirstCol && index === 0}
          />
        ))}
        {!props.hideSettingsToggle && (
          <div role="columnheader" className="kit-table-settings-head">
            <TableSettingsToggle
              columns={allColumns}
              isAdditionalFilterHidden={!hiddenColumns.some((column) => 'renderFilter' in column)}
              TableColumnToggleListComponent={props.TableColumnToggleListComponent}
            />
          </div>
        )}
      </div>
      <AdditionalFilters columns={hiddenColumns} />
      <AppliedFilters columns={allColumns} />
      {allRows.length > 0 && <SelectAll rows={allRows} getRowKey={getRowKey} />}
    </div>
    // biome-ignore-end lint/a11y/useSemanticElements: as above.
    // biome-ignore-end lint/a11y/useFocusableInteractive: as above.
  );
}

/**
 * The values that aria-sort accepts, which also end the spoken name of the sort button.
 */
type SortState = 'none' | 'ascending' | 'descending';

/**
 * A column counts as sorted only if the sort names it and also has an order; a key alone still
 * gives 'none'.
 */
function sortStateOf({ key }: TableColumn, { columnKey, order }: SortingContextValue): SortState {
  if (key !== columnKey || !order) return 'none';
  return order === 'ascend' ? 'ascending' : 'descending';
}

/**
 * A derived column is never sortable, even when its definition has a sorter.
 */
const hasSorter = (column: TableColumn) => Boolean(column.sorter) && !isDerivedColumn(column);

export interface TableColumnHeaderProps {
  column: DrawnColumn;
  style?: CSSProperties;
  isPinned?: boolean;
}

/** Drawn again only when the sort, its filter or the column itself changes, not with every page. */
export const TableColumnHeader = memo(({ column, style, isPinned }: TableColumnHeaderProps) => {
  // Reading the context here gets past the memo: a changed sort redraws the head though its props
  // are the same.
  const sorting = useTableContext(SortingContext, 'TableColumnHeader');
  // The capital letter matters, since JSX would take a lowercase name for an HTML element.
  const Title = column.HeaderTitleComponent ?? DefaultHeaderTitleComponent;
  // A skeleton replaces title, sorter and filter together. Without a sorter aria-sort is left off
  // altogether, because 'none' would announce the column as sortable.
  return (
    // biome-ignore lint/a11y/useSemanticElements: rows of flexible width are no table elements.
    // biome-ignore lint/a11y/useFocusableInteractive: the buttons inside take the focus.
    <div
      role="columnheader"
      data-column={column.key}
      className={classNames('kit-table-head', isPinned && 'kit-table-pinned')}
      style={style}
      aria-sort={hasSorter(column) ? sortStateOf(column, sorting) : undefined}
    >
      {column.renderSkeletonLoading?.() ?? (
        <>
          <TableSorter column={column}>
            <Title column={column} />
          </TableSorter>
          {column.renderFilter && !isDerivedColumn(column) && <HeaderFilterIcon column={column} />}
        </>
      )}
    </div>
  );
});

/**
 * A column that can't be sorted gets its title in a plain span, with no button to focus or press.
 */
export function TableSorter({ column, children }: { column: TableColumn; children: ReactNode }) {
  const sorting = useTableContext(SortingContext, 'TableSorter');
  if (!hasSorter(column)) return <span className="kit-table-title">{children}</span>;
  // There is one order for the whole table. Beginning unsorted, a click on a first column gives
  // ascend, a click on a second one descend, and another on that one ascend.
  const { columnKey, order, onSortChange } = sorting;
  // The arrows light up only on the sorted column, although the order itself decides the next
  // click on every column.
  const isSorted = column.key === columnKey;
  return (
    <Tooltip
      title={
        order === 'ascend'
          ? t('common.sortDescend', 'Sort descending')
          : t('common.sortAscend', 'Sort ascending')
      }
      // It lies over what stands above the table, which must stay within reach.
      styles={{ root: { pointerEvents: 'none' } }}
    >
      <button
        type="button"
        id={`${column.key}Sorter`}
        className={classNames('kit-table-title kit-table-sorter', isSorted && 'kit-table-sorted')}
        aria-label={`Sort ${titleText(column)} by ${sortStateOf(column, sorting)}`}
        // The order turns around whichever column it belongs to, as the tooltip says.
        onClick={() => onSortChange(column.key, order === 'ascend' ? 'descend' : 'ascend')}
      >
        <span>{children}</span>
        <span className="kit-table-arrows">
          <Icon
            icon={faCaretUp}
            className={classNames(isSorted && order === 'ascend' && 'kit-table-arrow-on')}
          />
          <Icon
            icon={faCaretDown}
            className={classNames(isSorted && order !== 'ascend' && 'kit-table-arrow-on')}
          />
        </span>
      </button>
    </Tooltip>
  );
}
