import { type Context, createContext, type RefObject, useContext } from 'react';
import type { PaginationSettings, RowKey, SortOrder, TableColumn, TableFilters, TableMeta } from './types';

export interface FormContextValue {
  /** Adds one field error and gives back the operation that takes it away again. */
  registerError(): () => void;
  errorCount: number;
}

function warnOutsideForm(): void {
  console.warn('Default form context in use, did you forget to use FormContext.Provider?');
}

export const FormContext = createContext<FormContextValue>({
  registerError: () => {
    warnOutsideForm();
    return warnOutsideForm;
  },
  errorCount: 0,
});

export interface PaginationContextValue {
  settings: PaginationSettings;
  onPageChange(change: Partial<TableMeta>): void;
}

export interface SortingContextValue {
  columnKey?: string;
  order?: SortOrder;
  onSortChange(key: string, order: SortOrder | undefined): void;
}

export interface FilterContextValue {
  filters?: TableFilters;
  /** Lays the map over the current filters; without an argument it clears them all. */
  onFilterChange(change?: TableFilters): void;
  /** The one open pop-up: '' for none, a column's key, or `configMenuKey`. */
  openedFilter: string;
  openFilter(key: string): void;
  openedAdditionalFilters: boolean;
  setOpenedAdditionalFilters(open: boolean): void;
  tableRef: RefObject<HTMLDivElement | null>;
}

export interface SelectionContextValue {
  items: object[];
  selectedKeys?: RowKey[];
  onSelect?(keys: RowKey[]): void;
  disableCheckBoxes: boolean;
}

export interface ColumnContextValue {
  isColumnVisible(column: TableColumn): boolean;
  toggleColumns(columns: TableColumn[]): void;
}

export const PaginationContext = createContext<PaginationContextValue | undefined>(undefined);
export const SortingContext = createContext<SortingContextValue | undefined>(undefined);
export const FilterContext = createContext<FilterContextValue | undefined>(undefined);
export const SelectionContext = createContext<SelectionContextValue | undefined>(undefined);
export const ColumnContext = createContext<ColumnContextValue | undefined>(undefined);

/** Reads a context that only the table supplies. A table part drawn elsewhere fails at once. */
export function useTableContext<T>(
  context: Context<T | undefined>,
  component: string,
  rule = 'should not be used directly.',
): T {
  const value = useContext(context);
  if (value === undefined) throw new Error(`${component} ${rule}`);
  return value;
}
