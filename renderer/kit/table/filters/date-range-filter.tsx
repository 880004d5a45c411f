/*
 * Links a date range picker to one column's entry in the filter context. The shown range is read
 * from the context, and a new choice is written back with a formatted label, after which the open
 * filter is closed.
 */
import { FilterContext, useTableContext } from '../../contexts';
import { dateRangeFormatter, dateRangeWithTimeFormatter } from '../../dates';
import { DateRangePicker, type DateRangePickerProps } from '../../form/date-picker';
import { t } from '../../i18n';
import { type DateRange, FilterFn } from '../../types';

/**
 * The value is left out because the context supplies it.
 */
export interface DateRangeFilterProps extends Omit<DateRangePickerProps, 'value'> {
  columnKey: string;
  /** The element in which the calendar opens. */
  popupContainer?: HTMLElement | null;
}

export function DateRangeFilter({ columnKey, popupContainer, ...rest }: DateRangeFilterProps) {
  const { filters, onFilterChange, openFilter } = useTableContext(
    FilterContext,
    'DateRangeFilter',
    'should not be used outside of a table component.',
  );
  // A column holds one range at most here, so only the first entry is read.
  const range = filters?.[columnKey]?.[0]?.value;

  const onChange: DateRangePickerProps['onChange'] = (dates) => {
    if (!dates) {
      onFilterChange({ [columnKey]: undefined });
      return;
    }
    const [start, end] = dates;
    // Without times, whole days count: 3 May to 5 May runs from the first moment of the 3rd to the
    // last of the 5th. A missing end stays undefined.
    const value: DateRange = rest.showTime ? [start, end] : [start?.startOf('day'), end?.endOf('day')];
    const label = rest.showTime ? dateRangeWithTimeFormatter(value) : dateRangeFormatter(value);
    onFilterChange({ [columnKey]: [{ value, label, func: FilterFn.bt }] });
    openFilter('');
  };

  return (
    <DateRangePicker
      placeholder={[
        t('table.inputs.placeholders.startDate', 'Start date'),
        t('table.inputs.placeholders.endDate', 'End date'),
      ]}
      getPopupContainer={(field) => popupContainer ?? field.ownerDocument.body}
      value={Array.isArray(range) ? range : null}
      onChange={onChange}
      {...rest}
    />
  );
}
