/*
 * Draws the button that opens a column's filter in a pop-up and marks it while the column has
 * entries. Which filter is open is one value shared through the context, so opening one closes
 * another. Escape, the pop-up's own closing and a second click all reset that value.
 */
import { faFilter } from '@fortawesome/free-solid-svg-icons';
import { classNames } from '../../class-names';
import { FilterContext, useTableContext } from '../../contexts';
import { t } from '../../i18n';
import { Icon } from '../../icon';
import { Popup } from '../../popup';
import type { TableColumn } from '../../types';
import { useWindowEvent } from '../../use-window-event';
import { titleText } from '../column';
import { ColumnFilter } from './column-filter';

/** A click acts after every other handler of it, one of which may close another pop-up. */
const CLICK_MS = 10;

/** The funnel in a column's head. */
export function HeaderFilterIcon({ column }: { column: TableColumn }) {
  const { filters, openedFilter, openFilter } = useTableContext(FilterContext, 'HeaderFilterIcon');
  const isOpen = openedFilter === column.key;
  // A missing list and an empty one both count as not applied.
  const isApplied = Boolean(filters?.[column.key]?.length);

  // The listener is on the window, so Escape works wherever the focus is.
  useWindowEvent(['keydown'], ({ key }) => key === 'Escape' && openFilter(''));

  return (
    <span className="kit-anchored">
      <button
        type="button"
        className={classNames('kit-icon-button kit-funnel', isApplied && 'kit-funnel-applied')}
        aria-label={`${t('common.filterBy', 'Filter by')} ${titleText(column)}`}
        aria-expanded={isOpen}
        onClick={() => setTimeout(() => openFilter(isOpen ? '' : column.key), CLICK_MS)}
      >
        <Icon icon={faFilter} size="sm" />
      </button>
      {isOpen && (
        <Popup onClose={() => openFilter('')}>
          <ColumnFilter column={column} />
        </Popup>
      )}
    </span>
  );
}
