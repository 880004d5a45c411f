/*
 * Turns the filter map of the context into removable tags and draws them as a bar, which is absent
 * while no entry is in force. Tags are derived anew on each drawing and never stored; removing one
 * or clearing all goes through onFilterChange. The keyboard focus is moved before that call,
 * because the button that holds it may vanish with the change.
 */
import { faXmark } from '@fortawesome/free-solid-svg-icons';
import { useRef } from 'react';
import { FilterContext, useTableContext } from '../../contexts';
import { t } from '../../i18n';
import { Icon } from '../../icon';
import type { AppliedFilterTag, TableColumn, TableFilters } from '../../types';
import { titleText } from '../column';

/** One tag for each entry, column by column in the order of the map. */
export function getAppliedFilterTags(
  filters: TableFilters | undefined,
  columns: TableColumn[],
): AppliedFilterTag[] {
  // A column whose filter was removed can keep its key with undefined as value; the default turns
  // that into an empty list and thus no tag.
  return Object.entries(filters ?? {}).flatMap(([field, entries = []]) => {
    // An entry whose column is not in the list still gets its tag, with an empty label, so that it
    // can be removed.
    const column = columns.find(({ key }) => key === field);
    return entries.map((value) => ({ label: column ? titleText(column) : '', field, value }));
  });
}

/** The bar with every filter in force. */
export function AppliedFilters({ columns }: { columns: TableColumn[] }) {
  const { filters, onFilterChange, tableRef } = useTableContext(FilterContext, 'AppliedFilters');
  const clearRef = useRef<HTMLButtonElement>(null);
  const tags = getAppliedFilterTags(filters, columns);
  if (tags.length === 0) return null;

  /** The bar goes with its last filter: the keyboard continues at the heads under which it stood. */
  const leave = () => tableRef.current?.querySelector<HTMLElement>('.kit-table-heads button')?.focus();
  const clear = () => {
    leave();
    onFilterChange();
  };
  const remove = ({ field, value }: AppliedFilterTag) => {
    // Entries are compared as objects, not by value: the tag carries the very entry from the map,
    // so one of two equal entries goes and the other stays.
    const entries = filters?.[field]?.filter((entry) => entry !== value);
    // The tag's button goes with it: the keyboard continues at the bar's own.
    if (tags.length > 1) clearRef.current?.focus();
    else leave();
    // The map is passed whole, with the other columns unchanged. An emptied list becomes undefined
    // rather than an empty array.
    onFilterChange({ ...filters, [field]: entries?.length ? entries : undefined });
  };
  // Counts names within one drawing. Two entries with the same field, function and label get keys
  // ending in 1 and 2, as React needs distinct keys among siblings. The map starts empty each
  // time, so keyOf must run once per tag.
  const keys = new Map<string, number>();
  const keyOf = ({ field, value }: AppliedFilterTag) => {
    const name = `${field} ${value.func} ${value.label}`;
    keys.set(name, (keys.get(name) ?? 0) + 1);
    return `${name} ${keys.get(name)}`;
  };
  return (
    <div className="kit-table-line kit-applied-filters">
      <strong>{t('table.appliedFilters', 'Applied filters')}</strong>
      <button type="button" ref={clearRef} className="kit-text-button" onClick={clear}>
        {t('table.clearAll', 'Clear all')}
      </button>
      <div className="kit-applied-tags">
        {tags.map((tag) => (
          <AppliedTag key={keyOf(tag)} tag={tag} onDelete={remove} />
        ))}
      </div>
    </div>
  );
}

export function AppliedTag({
  tag,
  onDelete,
}: {
  tag: AppliedFilterTag;
  onDelete(tag: AppliedFilterTag): void;
}) {
  const { label, value } = tag;
  return (
    <span className="kit-applied-tag">
      <span>{label}:</span>
      <span className="kit-applied-tag-value" title={value.label}>
        {value.label}
      </span>
      <button
        type="button"
        className="kit-icon-button"
        aria-label={`${t('common.remove', 'Remove')} ${label} ${value.label} ${t('common.filter', 'Filter')}`}
        onClick={() => onDelete(tag)}
      >
        <Icon icon={faXmark} />
      </button>
    </span>
  );
}
