import dayjs from 'dayjs';
import {
  type DateRange,
  FilterFn,
  type TableFilterEntry,
  type TableFilters,
  type TableSort,
} from '../../kit';

type Fields = Record<string, unknown>;

/** The rows that pass every filtered column; in a column one of its entries is enough. */
export function filterRows<Row extends object>(rows: readonly Row[], filters: TableFilters = {}): Row[] {
  const columns = Object.entries(filters).filter(([, entries]) => entries?.length);
  return rows.filter((row) =>
    columns.every(([key, entries = []]) => entries.some((entry) => passes((row as Fields)[key], entry))),
  );
}

const plain = (value: unknown) =>
  String(value ?? '')
    .trim()
    .toLowerCase();

function passes(field: unknown, { func, value }: TableFilterEntry): boolean {
  switch (func) {
    case FilterFn.has:
      return plain(field).includes(plain(value));
    case FilterFn.eq:
      return plain(field) === plain(value);
    case FilterFn.bt:
      return isWithin(field, value as DateRange);
    default:
      // No filter of the kit writes another one.
      return true;
  }
}

/** The range's own dates count: its label is written in the language of the window. */
function isWithin(field: unknown, [start, end]: DateRange): boolean {
  const date = dayjs(field as string | Date);
  if (!field || !date.isValid()) return false;
  return (!start || !date.isBefore(dayjs(start))) && (!end || !date.isAfter(dayjs(end).endOf('day')));
}

/** Rows without the value come last, in whichever direction. */
export function sortRows<Row extends object>(
  rows: readonly Row[],
  sort: TableSort | undefined,
  language: string,
): Row[] {
  if (!sort) return [...rows];
  const { compare } = new Intl.Collator(language, { sensitivity: 'base' });
  const direction = sort.order === 'descend' ? -1 : 1;
  return [...rows].sort((left, right) => {
    const a = (left as Fields)[sort.columnKey] as string | number | undefined;
    const b = (right as Fields)[sort.columnKey] as string | number | undefined;
    const missing = Number(a == null) - Number(b == null);
    if (missing !== 0 || a == null || b == null) return missing;
    if (typeof a === 'string' && typeof b === 'string') return direction * compare(a, b);
    return direction * (Number(a > b) - Number(a < b));
  });
}
