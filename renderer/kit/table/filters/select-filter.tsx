/*
 * Offers a column's options in a list, with one or several choices, and keeps the chosen ones as
 * entries in the filter context. Only the open state and the search text are local; the check
 * marks are derived from the entries on each drawing. The same list is drawn in place when the
 * filter is open in a column head, and in a pop-up of its own elsewhere.
 */
import { faCheck, faChevronDown, faMagnifyingGlass } from '@fortawesome/free-solid-svg-icons';
import { Input, Spin } from 'antd';
import { type FocusEvent, type ReactNode, useEffect, useId, useRef, useState } from 'react';
import { DEFAULT_INPUT_MIN_CHARACTERS } from '../../constants';
import { FilterContext, useTableContext } from '../../contexts';
import { Checkbox } from '../../form/checkbox';
import { Icon } from '../../icon';
import { moveByArrowKeys, Popup } from '../../popup';
import { ThemeProvider } from '../../theme-provider';
import { FilterFn, type TableFilterEntry } from '../../types';

/**
 * Extra fields are copied into the filter entry along with the value and label.
 */
export interface SelectFilterOption {
  value: string | number;
  label: string;
  [field: string]: unknown;
}

export interface SelectFilterProps {
  label?: ReactNode;
  columnKey: string;
  items?: SelectFilterOption[];
  /** Several choices at a time. */
  multi?: boolean;
  /** Length from which the search text narrows the list. */
  minSearchLength?: number;
  /**
   * Hears every change of the search text, even one shorter than minSearchLength.
   */
  onSearchChanged?(text: string): void;
  isFetching?: boolean;
  /**
   * Called when the focus leaves both the filter and its list, not on moves between their
   * controls.
   */
  onBlur?(event: FocusEvent): void;
}

/**
 * With 10 items there is no search field, with 11 there is. A caller that listens to the search
 * gets the field at any length.
 */
const MOST_ITEMS_WITHOUT_SEARCH = 10;

export function SelectFilter(props: SelectFilterProps) {
  const { label, columnKey, items = [], multi = true, onSearchChanged, isFetching = false, onBlur } = props;
  const { minSearchLength = DEFAULT_INPUT_MIN_CHARACTERS } = props;
  const { filters, onFilterChange, openedFilter, openFilter, tableRef } = useTableContext(
    FilterContext,
    'SelectFilter',
    'should not be used outside of a table component.',
  );
  const [isListOpen, setListOpen] = useState(false);
  const [searchText, setSearchText] = useState('');
  // A ref rather than state, because only the blur handler reads it and a change needs no new
  // drawing.
  const isPointerOver = useRef(false);
  const rootRef = useRef<HTMLDivElement>(null);
  const listRef = useRef<HTMLDivElement>(null);
  const labelId = useId();

  const entries = filters?.[columnKey] ?? [];
  // Tells the two places apart: the context names this column only while its filter is open in the
  // head.
  const isInHeader = openedFilter === columnKey;
  // With a minimum of 3, "ab" leaves the list whole and "abc" narrows it, ignoring case.
  const isNarrowed = searchText !== '' && searchText.length >= minSearchLength;
  const shownItems = isNarrowed
    ? items.filter((item) => item.label.toLowerCase().includes(searchText.toLowerCase()))
    : items;

  const closeList = () => {
    setListOpen(false);
    setSearchText('');
  };

  // A checked item is taken out, in single mode too; an unchecked one is added, or replaces the
  // entry in single mode. From A and B, choosing B leaves A, and choosing A then gives undefined,
  // not an empty list. Only a new single choice closes the list and the filter.
  const choose = (item: SelectFilterOption, isChecked: boolean) => {
    // The function is set after the spread, so a field of that name in the item cannot override
    // it.
    const entry: TableFilterEntry = { ...item, func: FilterFn.eq };
    let chosen = multi ? [...entries, entry] : [entry];
    if (isChecked) chosen = entries.filter(({ value }) => value !== item.value);
    onFilterChange({ [columnKey]: chosen.length > 0 ? chosen : undefined });
    if (isChecked || multi) return;
    closeList();
    openFilter('');
  };

  // The list is checked apart from the root because it may be drawn in a pop-up. A press on a spot
  // that takes no focus has no next element, so the pointer's place decides: while it is over the
  // filter, the list stays open.
  const onFocusLeft = (event: FocusEvent) => {
    const next = event.relatedTarget;
    const stays = rootRef.current?.contains(next) || (next && listRef.current?.contains(next));
    if (stays || isPointerOver.current) return;
    closeList();
    onBlur?.(event);
  };

  // Beside the table the list stands still, while a table scrolled sideways moves its filter away.
  const isListOutside = isListOpen && !isInHeader;
  useEffect(() => {
    const table = tableRef.current;
    if (!isListOutside || !table) return;
    // Scrolling down with the table at its left edge leaves the list open, as scrollLeft is 0
    // then.
    const close = () => table.scrollLeft > 0 && setListOpen(false);
    table.addEventListener('scroll', close);
    return () => table.removeEventListener('scroll', close);
  }, [isListOutside, tableRef]);

  const list = (
    <div ref={listRef} className="kit-select-filter-list">
      {(items.length > MOST_ITEMS_WITHOUT_SEARCH || onSearchChanged) && (
        <Input
          prefix={<Icon icon={faMagnifyingGlass} />}
          placeholder="Filter"
          aria-label="Filter"
          value={searchText}
          allowClear={isNarrowed}
          onChange={(event) => {
            onSearchChanged?.(event.target.value);
            setSearchText(event.target.value);
          }}
        />
      )}
      <ul className="kit-menu" onKeyDown={moveByArrowKeys}>
        {shownItems.map((item) => {
          // Values are compared strictly, so the number 1 and the text "1" are different choices.
          const isChecked = entries.some(({ value }) => value === item.value);
          const onChange = () => choose(item, isChecked);
          return (
            <li key={item.value} title={item.label}>
              {multi ? (
                <Checkbox
                  className="kit-menu-entry"
                  label={item.label}
                  checked={isChecked}
                  onChange={onChange}
                />
              ) : (
                <button type="button" className="kit-menu-entry" aria-pressed={isChecked} onClick={onChange}>
                  {item.label}
                  {isChecked && <Icon icon={faCheck} />}
                </button>
              )}
            </li>
          );
        })}
      </ul>
    </div>
  );

  return (
    <ThemeProvider>
      <Spin spinning={isFetching}>
        {/* biome-ignore lint/a11y/noStaticElementInteractions: it watches the focus of the controls inside. */}
        <div
          ref={rootRef}
          className="kit-filter"
          onBlur={onFocusLeft}
          onMouseEnter={() => {
            isPointerOver.current = true;
          }}
          onMouseLeave={() => {
            isPointerOver.current = false;
          }}
        >
          {label && (
            <span className="kit-field-label" id={labelId}>
              {label}
            </span>
          )}
          <span className="kit-anchored">
            <button
              type="button"
              className="kit-list-button kit-select-filter"
              aria-describedby={label ? labelId : undefined}
              aria-expanded={isListOpen}
              onClick={() => (isListOpen ? closeList() : setListOpen(true))}
            >
              <span>{(!multi && entries[0]?.label) || 'Select filter'}</span>
              <Icon icon={faChevronDown} size="sm" />
            </button>
            {isListOutside && <Popup onClose={closeList}>{list}</Popup>}
          </span>
          {isListOpen && isInHeader && list}
        </div>
      </Spin>
    </ThemeProvider>
  );
}
