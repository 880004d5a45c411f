import type { Dayjs } from 'dayjs';
import type { ComponentType, ReactNode } from 'react';

export enum FormSize {
  XXL = 'xxl',
  XL = 'xl',
  L = 'l',
  M = 'm',
  S = 's',
  XS = 'xs',
}

export enum InputType {
  EMAIL = 'email',
  FILE = 'file',
  IMAGE = 'image',
  NUMBER = 'number',
  PASSWORD = 'password',
  RANGE = 'range',
  SEARCH = 'search',
  TELEPHONE = 'tel',
  AUTOCOMPLETE = 'autocomplete',
  TEXT = 'text',
  URL = 'url',
}

export enum ButtonType {
  PRIMARY = 'primary',
  SECONDARY = 'secondary',
  TERTIARY = 'tertiary',
  DESTRUCTIVE = 'destructive',
  DESTRUCTIVEOUTLINE = 'destructive-outline',
  BORDERLESS = 'borderless',
  SUCCESS = 'success',
}

export enum PageLevelBannerType {
  INFO = 'info',
  SUCCESS = 'success',
  WARNING = 'warning',
  ERROR = 'error',
}

export enum TagType {
  ACTIVE = 'active',
  INFO = 'info',
  WARNING = 'warning',
  INACTIVE = 'inactive',
  DANGER = 'danger',
}

export enum AccordionTypes {
  STANDARD = 'standard',
  BORDERED = 'bordered',
  TILED = 'tiled',
}

export enum SpinnerSizeTypes {
  SMALL = 'sm',
  LARGE = 'lg',
}

export enum SpinnerAlignmentTypes {
  LEFT = 'left',
  CENTER = 'center',
}

export enum SpinnerColorTypes {
  BLUE = 'blue',
  WHITE = 'white',
  GRAY = 'gray',
}

export enum CardSizeTypes {
  SMALL = 'small',
  MEDIUM = 'medium',
  LARGE = 'large',
}

/** Which actions a table row offers. */
export enum ActionType {
  BULK = 'bulk',
  ROW = 'row',
}

export enum PaginationType {
  PAGINATOR = 'PAGINATOR',
  LOAD_MORE = 'LOAD_MORE',
  INFINITE_SCROLL = 'INFINITE_SCROLL',
}

/** How the owner of a table compares a row with a filter entry. The kit's filters write `has`, `eq` and `bt`. */
export enum FilterFn {
  eq = 'eq',
  noe = 'noe',
  has = 'has',
  st = 'st',
  tl = 'tl',
  bt = 'bt',
}

export enum ControlType {
  DROPDOWN = 'dropdown',
  BUTTON = 'button',
}

export type RowKey = string | number;

/** One end is absent in an open range. A range that comes back from storage holds ISO texts. */
export type DateRange = [start: Dayjs | string | null | undefined, end: Dayjs | string | null | undefined];

export interface TableFilterEntry {
  value: string | number | DateRange;
  label: string;
  func: FilterFn;
}

/** A column whose last entry was removed stays in the map with an absent list. */
export type TableFilters = Record<string, TableFilterEntry[] | undefined>;

export interface AppliedFilterTag {
  label: string;
  field: string;
  value: TableFilterEntry;
}

export type SortOrder = 'ascend' | 'descend';

export interface TableSort {
  columnKey: string;
  order: SortOrder;
}

export interface PaginationSettings {
  currentPage: number;
  pageSize: number;
  totalItems?: number;
  haveNextPage?: boolean;
  isItemsCountFetching?: boolean;
  itemsCountFetched?: number;
}

export interface TableMeta extends PaginationSettings {
  sort?: TableSort;
  filters?: TableFilters;
  appliedFiltersTags?: AppliedFilterTag[];
}

// Functions of a row are written as methods, so that a column of certificates also serves as a column of
// any rows.
export interface TableColumn<Row extends object = object> {
  key: string;
  title?: ReactNode;
  render?(row: Row): ReactNode;
  /** "derived": the cells always come from `render`, and the column has neither sort button nor filter. */
  type?: string;
  sorter?: boolean;
  renderFilter?(popupContainer: HTMLElement | null): ReactNode;
  hidden?: boolean;
  flexWidth?: number;
  fixedWidth?: number | string;
  HeaderTitleComponent?: ComponentType<{ column: TableColumn }>;
  displayRowActions?: boolean;
  hideTooltip?: boolean;
  notManageable?: boolean;
}

export interface RowSubAction {
  title: ReactNode;
  onClick?(key: RowKey): void;
}

export interface RowAction {
  title?: ReactNode;
  icon?: ReactNode;
  onClick(key: RowKey): void;
  /** An action without it isn't shown. */
  isVisible?: boolean;
  disabled?: boolean;
  children?: RowSubAction[];
}
