/*
 * Checks that table settings survive storing and reading, that damaged entries are reduced to
 * their sound parts, and that a failing storage does not throw. A map stands in for the browser's
 * storage, and is emptied and put in place anew before each test.
 */
import { beforeEach, describe, expect, it, vi } from 'vitest';
import { getTableDataFromLocalStorage, saveTableDataToLocalStorage } from './storage';

const entries = new Map<string, string>();
const empty = { meta: {}, visibleColumns: [] };

beforeEach(() => {
  entries.clear();
  vi.stubGlobal('localStorage', {
    // The browser's storage answers null for a missing key, where a map gives undefined.
    getItem: (key: string) => entries.get(key) ?? null,
    setItem: (key: string, text: string) => entries.set(key, text),
  });
});

describe('stored table', () => {
  it('comes back whole, with what only its owner knows', () => {
    const record = {
      meta: {
        currentPage: 2,
        pageSize: 25,
        sort: { columnKey: 'name', order: 'ascend' as const },
        filters: { name: [{ value: 'kim', label: 'Kim', func: 'has' as never }], status: undefined },
        ownersField: [1],
      },
      visibleColumns: ['name'],
    };
    saveTableDataToLocalStorage('certificates', record);
    expect([...entries.keys()]).toEqual(['hvnexus-table/certificates']);
    // `status: undefined` is lost in JSON, but `toEqual` ignores undefined fields, so the records
    // still count as equal.
    expect(getTableDataFromLocalStorage('certificates')).toEqual(record);
  });

  // Each text is put into the storage directly, past the saving function. In the case of damaged
  // fields, the page "x" and the size -1 are dropped while the total of 3 remains.
  it.each([
    { name: 'no entry', text: undefined, record: empty },
    { name: 'an empty text', text: '', record: empty },
    { name: 'no JSON', text: '{"meta":{"curr', record: empty },
    { name: 'null', text: 'null', record: empty },
    { name: 'a list', text: '[1]', record: empty },
    {
      name: 'columns that are no texts',
      text: '{"visibleColumns":["a",1]}',
      record: { meta: {}, visibleColumns: ['a'] },
    },
    {
      name: 'damaged fields beside sound ones',
      text: '{"meta":{"currentPage":"x","pageSize":-1,"sort":{},"filters":{"a":[null]},"totalItems":3},"visibleColumns":{}}',
      record: { meta: { totalItems: 3 }, visibleColumns: [] },
    },
    {
      name: 'a date range without its dates',
      text: '{"meta":{"filters":{"validTo":[{"value":null,"label":"March","func":"bt"}]}}}',
      record: empty,
    },
  ])('is read from $name without harm', ({ text, record }) => {
    if (text !== undefined) entries.set('hvnexus-table/certificates', text);
    expect(getTableDataFromLocalStorage('certificates')).toEqual(record);
  });

  it('costs no error when the storage is full', () => {
    const warn = vi.spyOn(console, 'warn').mockReturnValue();
    // Replaces the storage of `beforeEach` for this test by one that refuses each write.
    vi.stubGlobal('localStorage', {
      setItem: () => {
        throw new Error('quota');
      },
    });
    saveTableDataToLocalStorage('certificates', empty);
    expect(warn).toHaveBeenCalledOnce();
  });
});
