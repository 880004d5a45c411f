/*
 * Keeps the settings of tables in the browser's storage, one JSON entry for each table name.
 * Writing never throws to the caller, and reading checks each known field by itself, so one
 * damaged field is dropped without losing the others. Whatever was stored, the reader gets an
 * object and a list.
 */
import { FilterFn, type TableMeta } from './types';

/**
 * Part of each stored key: with another prefix, settings already saved are no longer found.
 */
export const SAVE_PREFIX = 'hvnexus-table';

export interface StoredTable {
  meta: Partial<TableMeta>;
  visibleColumns: string[];
}

const storageKey = (saveDataName: string) => `${SAVE_PREFIX}/${saveDataName}`;

export function saveTableDataToLocalStorage(saveDataName: string, record: StoredTable): void {
  try {
    localStorage.setItem(storageKey(saveDataName), JSON.stringify(record));
  } catch (error) {
    // A full or forbidden storage costs the user a remembered setting, not the table.
    console.warn(`The settings of table "${saveDataName}" could not be stored`, error);
  }
}

export function getTableDataFromLocalStorage(saveDataName: string): StoredTable {
  try {
    // `||` covers both a missing entry and an empty text, which `JSON.parse` would reject.
    const stored: unknown = JSON.parse(localStorage.getItem(storageKey(saveDataName)) || '{}');
    if (isRecord(stored)) {
      return { meta: readMeta(stored.meta), visibleColumns: readTexts(stored.visibleColumns) };
    }
  } catch {
    // Treated as no record: a damaged one would otherwise break the table at every opening.
  }
  return { meta: {}, visibleColumns: [] };
}

function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

function readTexts(value: unknown): string[] {
  return Array.isArray(value) ? value.filter((entry) => typeof entry === 'string') : [];
}

/**
 * Number texts fail as well: "25" is not an integer, so it is dropped and not converted.
 */
const isPositive = (value: unknown) => Number.isInteger(value) && Number(value) > 0;
const isFilterEntry = (entry: unknown) =>
  isRecord(entry) &&
  'value' in entry &&
  typeof entry.label === 'string' &&
  typeof entry.func === 'string' &&
  (entry.func !== FilterFn.bt || Array.isArray(entry.value));

/** What each field that the table itself reads must look like; the owner's own fields pass unchanged. */
const metaChecks: Record<string, (value: unknown) => boolean> = {
  currentPage: isPositive,
  pageSize: isPositive,
  // Zero is valid here, unlike for pages, since a table may be empty.
  totalItems: (value) => Number.isInteger(value) && Number(value) >= 0,
  sort: (value) =>
    isRecord(value) &&
    typeof value.columnKey === 'string' &&
    (value.order === 'ascend' || value.order === 'descend'),
  // One unsound entry drops the filters of all columns, not just its own.
  filters: (value) =>
    isRecord(value) &&
    Object.values(value).every((entries) => Array.isArray(entries) && entries.every(isFilterEntry)),
  appliedFiltersTags: (value) =>
    Array.isArray(value) && value.every((tag) => isRecord(tag) && isFilterEntry(tag.value)),
};

function readMeta(value: unknown): Partial<TableMeta> {
  if (!isRecord(value)) return {};
  // A field without a check gives undefined and passes through `?? true`; a failed check gives
  // false, which `??` leaves as it is.
  return Object.fromEntries(Object.entries(value).filter(([key, field]) => metaChecks[key]?.(field) ?? true));
}
