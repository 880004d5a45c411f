/*
 * Draws a closable line of filters beside the table, or nothing while the filter context says it
 * is closed. Columns without a filter, and derived ones, are left out; ColumnFilter draws each of
 * the rest. The open state lives in the context, so the close button only resets it there.
 */
import { faXmark } from '@fortawesome/free-solid-svg-icons';
import { FilterContext, useTableContext } from '../../contexts';
import { t } from '../../i18n';
import { Icon } from '../../icon';
import type { TableColumn } from '../../types';
import { isDerivedColumn } from '../column';
import { ColumnFilter } from './column-filter';

/** The filters of columns that are out of view. */
export function AdditionalFilters({ columns }: { columns: TableColumn[] }) {
  const { openedAdditionalFilters, setOpenedAdditionalFilters } = useTableContext(
    FilterContext,
    'AdditionalFilters',
  );
  // Closing takes the filters off the page, so text typed but not yet searched is lost with their
  // local state.
  if (!openedAdditionalFilters) return null;
  return (
    <div className="kit-table-line kit-additional-filters">
      <button
        type="button"
        className="kit-icon-button"
        aria-label={t('table.closeAdditionalFilters', 'Close additional filters')}
        aria-expanded
        onClick={() => setOpenedAdditionalFilters(false)}
      >
        <Icon icon={faXmark} size="lg" />
      </button>
      {columns
        .filter((column) => column.renderFilter && !isDerivedColumn(column))
        .map((column) => (
          <ColumnFilter key={column.key} column={column} />
        ))}
    </div>
  );
}
