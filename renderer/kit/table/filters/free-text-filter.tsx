/*
 * Holds the typed text locally and hands it to the filter context only on Enter or on the arrow
 * button. Both ways lead through one search function, which trims the text, stores an entry for
 * the column, empties the field and closes the open filter.
 */
import { faArrowRight, faMagnifyingGlass } from '@fortawesome/free-solid-svg-icons';
import { type ReactNode, useId, useState } from 'react';
import { EVENT_KEYS } from '../../constants';
import { FilterContext, useTableContext } from '../../contexts';
import { t } from '../../i18n';
import { Icon } from '../../icon';
import { FilterFn, type TableFilterEntry } from '../../types';

export interface FreeTextFilterProps {
  label?: ReactNode;
  columnKey: string;
  /** Adds each search to the column's entries instead of replacing them. */
  multiFilter?: boolean;
}

export function FreeTextFilter({ label, columnKey, multiFilter = false }: FreeTextFilterProps) {
  const { filters, onFilterChange, openFilter } = useTableContext(
    FilterContext,
    'FreeTextFilter',
    'should not be used outside of a table component.',
  );
  const [text, setText] = useState('');
  const id = useId();

  // Blank text leaves the filters as they are, yet still empties the field and closes the filter.
  const search = () => {
    const value = text.trim();
    if (value) {
      // Without multiFilter the list starts empty, so the new entry replaces the old ones. With
      // it, searching "abc" after "xyz" gives both.
      const known = multiFilter ? (filters?.[columnKey] ?? []) : [];
      const entry: TableFilterEntry = { value, label: text, func: FilterFn.has };
      // A repeated search adds no second entry: the trimmed values are compared, so "abc" and "
      // abc " count as the same.
      const isKnown = known.some((other) => other.value === value);
      onFilterChange({ [columnKey]: isKnown ? known : [...known, entry] });
    }
    setText('');
    openFilter('');
  };

  return (
    <div className="kit-filter">
      {label && (
        <label className="kit-field-label" htmlFor={id}>
          {label}
        </label>
      )}
      <div className="kit-search-box">
        <Icon icon={faMagnifyingGlass} />
        <input
          id={id}
          value={text}
          placeholder={t('table.inputs.placeholders.freeTextSearch', 'Input search text')}
          onChange={(event) => setText(event.target.value)}
          onPaste={(event) => {
            // The browser's own insertion is stopped, since the text is set here with its line
            // breaks taken out: "ab", a break and "cd" become "abcd".
            event.preventDefault();
            setText(event.clipboardData.getData('text/plain').replace(/[\r\n]+/g, ''));
          }}
          onKeyDown={(event) => {
            // While letters are being composed, in Japanese for instance, Enter belongs to the input method.
            if (event.key !== EVENT_KEYS.ENTER || event.nativeEvent.isComposing) return;
            // Keeps Enter from submitting a surrounding form and from reaching key handlers
            // further up.
            event.preventDefault();
            event.stopPropagation();
            search();
          }}
        />
        <button
          type="button"
          className="kit-icon-button kit-search-button"
          aria-label={t('common.filter', 'Filter')}
          onClick={search}
        >
          <Icon icon={faArrowRight} size="sm" />
        </button>
      </div>
    </div>
  );
}
