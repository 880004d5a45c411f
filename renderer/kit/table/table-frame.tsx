/*
 * Joins header, body and footer into one scrolling table and supplies the contexts through which
 * they, and a bar above, share its state. A change made in any of them arrives as a part of the
 * meta, is merged into the whole, handed to the owner and, where the table has a storage name,
 * saved. The owner's new props then bring the change back down to be drawn. On mount the saved
 * state takes the same path before the first paint, starting on page 1. Column visibility is kept
 * apart from the meta but lies in the same storage entry, so the two are written together.
 */
import {
  type ComponentType,
  type CSSProperties,
  type MouseEvent,
  type ReactNode,
  type RefObject,
  useEffectEvent,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react';
import { classNames } from '../class-names';
import {
  ColumnContext,
  FilterContext,
  PaginationContext,
  SelectionContext,
  SortingContext,
} from '../contexts';
import { getTableDataFromLocalStorage, saveTableDataToLocalStorage } from '../storage';
import {
  type ActionType,
  PaginationType,
  type RowAction,
  type RowKey,
  type SortOrder,
  type TableColumn,
  type TableFilters,
  type TableMeta,
} from '../types';
import { type CellWidth, columnStyles, type DrawnColumn, leastRowWidth } from './column';
import { getAppliedFilterTags } from './filters/applied-filters';
import { TableBody } from './table-body';
import { TableFooter } from './table-footer';
import { TableHeader } from './table-header';
import type { ColumnListProps } from './table-settings';
import { useMeasuredWidths } from './use-measured-widths';
import { useStable } from './use-stable';
import { useVisibleColumns, type VisibleColumnsOptions } from './use-visible-columns';
import './table.css';

// Functions of a row are written as methods, as in `TableColumn`.
export interface TableFrameProps<Row extends object = object> extends VisibleColumnsOptions {
  columns: TableColumn<Row>[];
  /** The rows to show, in this order: the table never filters, sorts or pages them itself. */
  items: Row[];
  meta: TableMeta;
  getRowKey(row: Row): RowKey;
  /** Receives every change as a complete new meta, with the element that scrolls. */
  onChange(meta: TableMeta, tableRef: RefObject<HTMLDivElement | null>): void;
  getActions?(row: Row): RowAction[];
  getBulkActions?(row: Row): RowAction[];
  actionType?: ActionType;
  actionsButtonsQuantity?: number;
  selectedRowKeys?: RowKey[];
  onRowSelect?(keys: RowKey[]): void;
  className?: string;
  id?: string;
  disableCheckBoxes?: boolean;
  loading?: boolean;
  paginationType?: PaginationType;
  TableColumnToggleListComponent?: ComponentType<ColumnListProps>;
  onItemsCounterFetch?(event: MouseEvent): void;
  pinFirstCol?: boolean;
  defaultCellWidth?: CellWidth;
  isAutoCellWidth?: boolean;
  /** All rows of all pages. With them the table offers to select them all. */
  displayAllSelectedSection?: Row[];
}

export interface FrameExtras {
  /** Stands above the table and shares its state. */
  topBar?: ReactNode;
  /**
   * Asks for a table without settings in its header line. They are also left out while the table
   * waits for rows or columns.
   */
  hideSettingsToggle?: boolean;
}

/**
 * Put on a column as it is drawn, it takes the place of the head's title, sorter and filter.
 */
const renderSkeletonLoading = () => <span className="kit-table-skeleton" />;

/** The table without its top bar. It keeps which columns and which pop-up are open; all else is the owner's. */
export function TableFrame<Row extends object>(props: TableFrameProps<Row> & FrameExtras) {
  const { columns, meta, items, saveDataName, loading = false, onRowSelect, selectedRowKeys } = props;
  const { paginationType, pinFirstCol, defaultCellWidth, isAutoCellWidth = false } = props;
  const tableRef = useRef<HTMLDivElement>(null);
  // The key of the open pop-up, or an empty text for none. As one value serves all filters and the
  // settings menu, opening one closes the other.
  const [openedFilter, openFilter] = useState('');
  const [openedAdditionalFilters, setOpenedAdditionalFilters] = useState(false);
  const { visibleKeys, isChanging, toggleColumns, restoreColumns } = useVisibleColumns(props);

  // The change is laid over the current meta. A field given as undefined replaces the old value,
  // which is how all filters are taken away at once.
  const onMetaChange = useStable((change: Partial<TableMeta>) => {
    const newMeta = { ...meta, ...change };
    props.onChange(newMeta, tableRef);
    if (!saveDataName) return;
    // Columns already stored are carried over, since this write replaces the whole entry. Where
    // none are stored yet, the ones now visible are written.
    const { visibleColumns } = getTableDataFromLocalStorage(saveDataName);
    saveTableDataToLocalStorage(saveDataName, {
      meta: newMeta,
      visibleColumns: visibleColumns.length > 0 ? visibleColumns : visibleKeys,
    });
  });
  const onSortChange = useStable((columnKey: string, order: SortOrder) =>
    onMetaChange({ sort: { columnKey, order } }),
  );
  // Filters merge by column: a change to one leaves the others as they were. Without an argument
  // all of them go. The tags are worked out from the merged result and travel in the same change,
  // so tags and filters can't drift apart. The current page stays untouched.
  const onFilterChange = useStable((change?: TableFilters) => {
    const filters = change && { ...meta.filters, ...change };
    onMetaChange({ filters, appliedFiltersTags: getAppliedFilterTags(filters, columns) });
  });

  const isWaiting = loading || isChanging;
  // The order follows the column list and not the visible keys, and a key without a column simply
  // draws nothing. While waiting, each column becomes a copy of equal flexible width with a
  // skeleton. The memo keeps the column objects the same between renders, on which the memoized
  // heads rely.
  const drawnColumns = useMemo(() => {
    const visible: DrawnColumn[] = columns.filter(({ key }) => visibleKeys.includes(key));
    return isWaiting
      ? visible.map((column) => ({ ...column, flexWidth: 1, renderSkeletonLoading }))
      : visible;
  }, [columns, visibleKeys, isWaiting]);
  // Measuring pauses while skeletons stand in the cells, as their widths would say nothing about
  // the content.
  const measuredWidths = useMeasuredWidths(tableRef, isAutoCellWidth && !isWaiting, visibleKeys);
  // One style per drawn column, in the same order: header and body look them up by index.
  const styles = useMemo(
    () => columnStyles(drawnColumns, { measuredWidths, defaultCellWidth, pinFirstCol }),
    [drawnColumns, measuredWidths, defaultCellWidth, pinFirstCol],
  );

  // As an effect event it sees the current meta and columns without making the effect below run
  // again for each new meta, which would undo the user's changes.
  const restore = useEffectEvent((name: string) => {
    // Read before onMetaChange, which writes to the same entry.
    const stored = getTableDataFromLocalStorage(name);
    // Filters set by the owner win as a whole over the stored ones; the two are not mixed. The
    // tags are then computed anew for whichever set was taken.
    const hasOwnFilters = Object.keys(meta.filters ?? {}).length > 0;
    const filters = { ...(hasOwnFilters ? meta.filters : stored.meta.filters) };
    onMetaChange({
      ...stored.meta,
      filters,
      appliedFiltersTags: getAppliedFilterTags(filters, columns),
      currentPage: 1,
    });
    restoreColumns(stored.visibleColumns);
  });
  // A layout effect, so the state it sets is applied before the browser paints and the unrestored
  // table doesn't flash up.
  useLayoutEffect(() => {
    if (saveDataName) restore(saveDataName);
  }, [saveDataName]);

  const [isScrolled, setScrolled] = useState(false);
  // A ref, because remembering the position must not cause another render.
  const lastLeft = useRef(0);
  // The event also comes from scrolling up and down. Comparing with the last left offset tells the
  // two apart: at an unchanged 40 an open filter stays, from 40 to 60 it closes. Going back to 0
  // leaves it open too.
  const onScroll = () => {
    const left = tableRef.current?.scrollLeft ?? 0;
    setScrolled(left > 0);
    if (left > 0 && left !== lastLeft.current) openFilter('');
    lastLeft.current = left;
  };

  // Taken apart into plain values so that a new meta with an equal sort, after a page change for
  // instance, keeps the same context value and spares the heads a render.
  const { columnKey, order } = meta.sort ?? {};
  const sorting = useMemo(() => ({ columnKey, order, onSortChange }), [columnKey, order, onSortChange]);
  const { filters } = meta;
  const filtering = useMemo(
    () => ({
      filters,
      onFilterChange,
      openedFilter,
      openFilter,
      openedAdditionalFilters,
      setOpenedAdditionalFilters,
      tableRef,
    }),
    [filters, onFilterChange, openedFilter, openedAdditionalFilters],
  );
  // Loading switches selection off as well, whatever the owner asked for.
  const disableCheckBoxes = loading || Boolean(props.disableCheckBoxes);
  const selection = useMemo(
    () => ({ items, selectedKeys: selectedRowKeys, onSelect: onRowSelect, disableCheckBoxes }),
    [items, selectedRowKeys, onRowSelect, disableCheckBoxes],
  );
  // Judges by the visible keys of this render, so its readers need the function that comes with
  // the latest context value.
  const isColumnVisible = ({ key }: TableColumn) => visibleKeys.includes(key);

  const scrollsByItself =
    paginationType === PaginationType.LOAD_MORE || paginationType === PaginationType.INFINITE_SCROLL;
  // The top bar stands inside the contexts but outside the scrolling element. For the header the
  // owner's props are spread first, so that the drawn columns and the stricter settings flag after
  // them take precedence.
  return (
    <PaginationContext value={{ settings: meta, onPageChange: onMetaChange }}>
      <SortingContext value={sorting}>
        <FilterContext value={filtering}>
          <SelectionContext value={selection}>
            <ColumnContext value={{ isColumnVisible, toggleColumns }}>
              {props.topBar}
              {/* biome-ignore lint/a11y/useSemanticElements: rows of flexible width are no table elements. */}
              <div
                role="table"
                ref={tableRef}
                id={props.id}
                className={classNames(
                  'kit-table',
                  scrollsByItself && 'kit-table-scrolling',
                  isScrolled && 'kit-table-scrolled',
                  openedAdditionalFilters && 'kit-table-filtering',
                  !disableCheckBoxes && 'kit-table-selectable',
                  !props.hideSettingsToggle && 'kit-table-adjustable',
                  pinFirstCol && 'kit-table-pinning',
                  props.className,
                )}
                style={{ '--kit-table-width': leastRowWidth(styles) } as CSSProperties}
                onScroll={onScroll}
              >
                <TableHeader
                  {...props}
                  columns={drawnColumns}
                  styles={styles}
                  allColumns={columns}
                  hideSettingsToggle={props.hideSettingsToggle || isWaiting}
                  allRows={props.displayAllSelectedSection}
                />
                <TableBody
                  columns={drawnColumns}
                  styles={styles}
                  items={items}
                  getRowKey={props.getRowKey}
                  getActions={props.getActions}
                  getBulkActions={props.getBulkActions}
                  actionType={props.actionType}
                  actionsButtonsQuantity={props.actionsButtonsQuantity}
                  pinFirstCol={pinFirstCol}
                />
                <TableFooter
                  paginationType={paginationType}
                  tableRef={tableRef}
                  onItemsCounterFetch={props.onItemsCounterFetch}
                />
              </div>
            </ColumnContext>
          </SelectionContext>
        </FilterContext>
      </SortingContext>
    </PaginationContext>
  );
}
