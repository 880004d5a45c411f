/*
 * Offers the table's settings menu in two places, as a toggle at the end of the header line and as
 * a button in a bar above. Both show the same menu, with a list for showing and hiding columns
 * and, where a hidden column has a filter, an entry for the additional filters. They differ in
 * where the open state lives: the bar's button goes by the key in the filter context, while the
 * toggle has a flag of its own and reports to that key. The key outlasts a redrawn header, which
 * lets a new toggle take the focus back.
 */
import { faAngleLeft } from '@fortawesome/free-solid-svg-icons';
import { type ComponentType, useId, useLayoutEffect, useRef, useState } from 'react';
import { configMenuKey } from '../constants';
import { ColumnContext, type ColumnContextValue, FilterContext, useTableContext } from '../contexts';
import { Checkbox } from '../form/checkbox';
import { t } from '../i18n';
import { Icon, SvgTableSettingsIcon } from '../icon';
import { moveByArrowKeys, Popup } from '../popup';
import type { TableColumn } from '../types';
import { BarMenu } from './bar-menu';
import './table-settings.css';

export interface ColumnListProps {
  /** The columns that the user may show and hide. */
  columns: TableColumn[];
  /**
   * Handed over as a prop, so a list supplied from outside can read and change visibility without
   * looking up the context.
   */
  columnContext: ColumnContextValue;
}

interface SettingsProps {
  /** All columns of the table. */
  columns: TableColumn[];
  /**
   * Replaces the built-in list of check boxes and receives the same props.
   */
  TableColumnToggleListComponent?: ComponentType<ColumnListProps>;
}

interface SettingsMenuProps extends SettingsProps {
  isAdditionalFilterHidden: boolean;
}

/** Both forms of the settings name the same component when they stand outside a table. */
function useSettingsContexts() {
  const filtering = useTableContext(FilterContext, 'TableSettingsToggle');
  const columnContext = useTableContext(ColumnContext, 'TableSettingsToggle');
  return { ...filtering, columnContext };
}

/** The settings at the end of the table's header line. */
export function TableSettingsToggle(props: SettingsMenuProps) {
  const { openedFilter, openFilter } = useSettingsContexts();
  const [isOpen, setOpen] = useState(false);
  const buttonRef = useRef<HTMLButtonElement>(null);
  // Keeps the toggle's flag and the shared key in step. Setting the key also closes an open
  // filter, since the table holds just one.
  const change = (open: boolean) => {
    setOpen(open);
    openFilter(open ? configMenuKey : '');
  };

  // A column choice draws the header anew and so closes the menu: whoever made it goes on from the button.
  const wasOpen = useRef(openedFilter === configMenuKey);
  useLayoutEffect(() => {
    // The ref holds what was true on the first render, so this applies to a toggle that appears
    // while the key still names the menu, and not to one opened later. Clearing the key afterwards
    // keeps the next toggle from taking the focus without cause.
    if (!wasOpen.current) return;
    buttonRef.current?.focus();
    openFilter('');
  }, [openFilter]);

  return (
    <span className="kit-anchored">
      <button
        type="button"
        ref={buttonRef}
        className="kit-icon-button"
        aria-label="Table settings"
        aria-expanded={isOpen}
        onClick={() => change(!isOpen)}
      >
        <SvgTableSettingsIcon />
      </button>
      {isOpen && (
        <Popup onClose={() => change(false)} placement="bottomRight">
          <SettingsMenu {...props} />
        </Popup>
      )}
    </span>
  );
}

/** The settings in the bar above the table. */
export function TableSettingsButton(props: SettingsProps) {
  // Going by the shared key alone, this form stays open when a column choice redraws the header,
  // and several choices can follow one another.
  const { openedFilter, openFilter, columnContext } = useSettingsContexts();
  const isOpen = openedFilter === configMenuKey;
  return (
    <BarMenu
      tip={t('table.report.tooltip.filterTable', 'Additional filters and columns')}
      name={t('table.settings', 'Table settings')}
      icon={<SvgTableSettingsIcon />}
      isOpen={isOpen}
      onClick={() => openFilter(isOpen ? '' : configMenuKey)}
      onClose={() => openFilter('')}
    >
      <SettingsMenu
        {...props}
        isAdditionalFilterHidden={
          !props.columns.some((column) => 'renderFilter' in column && !columnContext.isColumnVisible(column))
        }
      />
    </BarMenu>
  );
}

/** A click so soon after the pointer's arrival belongs to the same move of the hand. */
const ARRIVAL_MS = 300;

/**
 * Works on the contexts directly, so it behaves alike in both places; just the question of whether
 * hidden filters exist is answered by the caller.
 */
function SettingsMenu({ columns, isAdditionalFilterHidden, ...props }: SettingsMenuProps) {
  const { openedAdditionalFilters, setOpenedAdditionalFilters, openFilter, columnContext } =
    useSettingsContexts();
  const ColumnList = props.TableColumnToggleListComponent ?? TableColumnToggleList;
  const [isListOpen, setListOpen] = useState(false);
  // Infinitely long ago until the pointer first arrives, so a click by keyboard is never taken for
  // part of an arrival and simply toggles the list.
  const arrival = useRef(Number.NEGATIVE_INFINITY);
  return (
    <ul className="kit-menu" onMouseLeave={() => setListOpen(false)}>
      <li>
        <button
          type="button"
          className="kit-menu-entry"
          aria-expanded={isListOpen}
          onMouseEnter={(event) => {
            // Hovering opens the list, and a click right after would close it again. With an
            // arrival at 1000 ms, a click at 1100 ms leaves it open, while one at 1500 ms toggles
            // it.
            arrival.current = event.timeStamp;
            setListOpen(true);
          }}
          onClick={(event) => setListOpen(event.timeStamp - arrival.current < ARRIVAL_MS || !isListOpen)}
        >
          <Icon icon={faAngleLeft} />
          {t('settingsToggle.addColumns', 'Add columns')}
        </button>
        {isListOpen && (
          <div className="kit-popup-box kit-side-list kit-column-list">
            <ColumnList
              columns={columns.filter(({ notManageable }) => !notManageable)}
              columnContext={columnContext}
            />
          </div>
        )}
      </li>
      {!isAdditionalFilterHidden && (
        <li>
          <button
            type="button"
            className="kit-menu-entry"
            aria-expanded={openedAdditionalFilters}
            onMouseEnter={() => setListOpen(false)}
            onClick={() => {
              // The panel's state belongs to the table and so remains when the menu is gone.
              // Clearing the key closes the menu in the bar.
              setOpenedAdditionalFilters(!openedAdditionalFilters);
              openFilter('');
            }}
          >
            {t('settingsToggle.additionalFilters', 'Additional filters')}
          </button>
        </li>
      )}
    </ul>
  );
}

/**
 * The first column offered can't be switched off, so one column at least remains visible through
 * this list. Columns marked as not manageable were already taken out by the menu.
 */
export function TableColumnToggleList({ columns, columnContext }: ColumnListProps) {
  // Two tables on a page may share column keys; the prefix keeps the ids of their check boxes
  // apart.
  const id = useId();
  return (
    <ul className="kit-menu" onKeyDown={moveByArrowKeys}>
      {columns.map((column, index) => (
        <li key={column.key}>
          <Checkbox
            id={`${id}${column.key}`}
            className="kit-menu-entry"
            label={column.title}
            value={column.key}
            checked={columnContext.isColumnVisible(column)}
            disabled={index === 0}
            onChange={() => columnContext.toggleColumns([column])}
          />
        </li>
      ))}
    </ul>
  );
}
