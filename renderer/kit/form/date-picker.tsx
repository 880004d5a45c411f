/*
 * Wraps the control kit's date and range pickers in the kit's field frame, with the same icons,
 * format and keyboard handling for both. `usePickerSettings` builds the shared settings; each
 * picker spreads them first and the caller's props after them, so the caller wins. The exception
 * is `onOpenChange`, set once more at the end because it already calls the caller's handler
 * itself. Stored ranges pass through `readDate` before they reach the control.
 */
import { faCalendar } from '@fortawesome/free-regular-svg-icons';
import {
  faAngleLeft,
  faAngleRight,
  faAnglesLeft,
  faAnglesRight,
  faXmark,
} from '@fortawesome/free-solid-svg-icons';
import { DatePicker as AntdDatePicker, type GetProps } from 'antd';
import dayjs, { type Dayjs } from 'dayjs';
import type { KeyboardEvent } from 'react';
import { classNames } from '../class-names';
import { locales } from '../control-locales';
import { formatDate } from '../dates';
import { resolvedLanguage, t } from '../i18n';
import { Icon } from '../icon';
import type { DateRange } from '../types';
import { useCalendarKeys } from './calendar-keys';
import { type FieldFrameProps, FormFieldContainer } from './form-field-container';

interface PickerFrameProps extends FieldFrameProps {
  /**
   * Called on each render of the picker; an empty text means no error.
   */
  validate?(): string;
}

type AntdDatePickerProps = GetProps<typeof AntdDatePicker<Dayjs>>;
type AntdRangePickerProps = GetProps<typeof AntdDatePicker.RangePicker>;

export interface DatePickerProps extends Omit<AntdDatePickerProps, 'value'>, PickerFrameProps {
  value?: Dayjs | null;
}

export interface DateRangePickerProps extends Omit<AntdRangePickerProps, 'value'>, PickerFrameProps {
  /** Texts are read as dates: a range that was stored comes back as texts. */
  value?: DateRange | null;
}

/** In the field the Enter key opens the calendar. It would send the form around it as well. */
function keepFromForm(event: KeyboardEvent<HTMLElement>): void {
  // Runs on the frame around the picker, after the key has bubbled up from the field. The check
  // for an input leaves Enter alone on the calendar button, where it has to work as a click.
  if (event.key === 'Enter' && (event.target as Element).matches('input')) event.preventDefault();
}

const FIELD_FORMAT = 'DD-MMM-YYYY';

/** Moved until it is whole in view: on its field's other side it could leave the window. */
const CALENDAR_PLACES: GetProps<typeof AntdDatePicker>['builtinPlacements'] = {
  bottomLeft: { points: ['tl', 'bl'], overflow: { shiftX: true, adjustY: true, shiftY: true } },
};

interface GivenSettings {
  /**
   * Unknown because a range picker also takes a pair, one flag for each end. The calendar button
   * is disabled by a plain `true` alone, so a pair leaves it usable.
   */
  disabled?: unknown;
  /**
   * Any truthy value renames the calendar's confirm button, on a copy of the locale so that the
   * shared object stays as it is.
   */
  showTime?: unknown;
  onOpenChange?(isOpen: boolean): void;
}

/** What both pickers set, unless the caller says otherwise. */
function usePickerSettings(buttonName: string, { disabled, showTime, onOpenChange }: GivenSettings) {
  // The hook's own `onOpenChange` stays behind in `calendar`, since it must be joined with the
  // caller's handler of the same name.
  const { onFieldKeyDown, panelRender, ...calendar } = useCalendarKeys();
  const locale = locales[resolvedLanguage];
  return {
    picker: 'date' as const,
    // A function can write a date but not read one back from typed text, which fits the read-only
    // input below.
    format: (date: Dayjs) => formatDate(date, FIELD_FORMAT),
    builtinPlacements: CALENDAR_PLACES,
    inputReadOnly: true,
    allowClear: { clearIcon: <Icon icon={faXmark} /> },
    prevIcon: <Icon icon={faAngleLeft} />,
    nextIcon: <Icon icon={faAngleRight} />,
    superPrevIcon: <Icon icon={faAnglesLeft} />,
    superNextIcon: <Icon icon={faAnglesRight} />,
    suffix: (
      <button
        type="button"
        className="kit-calendar-button"
        aria-label={buttonName}
        disabled={disabled === true}
        onKeyDown={onFieldKeyDown}
      >
        <Icon icon={faCalendar} />
      </button>
    ),
    locale: showTime ? { ...locale, lang: { ...locale.lang, ok: 'Apply' } } : locale,
    onKeyDown: onFieldKeyDown,
    panelRender,
    // The hook goes first: on closing it moves the focus from the calendar back to the field, so
    // the caller's handler runs after that and can still move it elsewhere.
    onOpenChange: (isOpen: boolean) => {
      calendar.onOpenChange(isOpen);
      onOpenChange?.(isOpen);
    },
  };
}

export function DatePicker({ label, help, validate, className, value, ...rest }: DatePickerProps) {
  const buttonName = value
    ? `${t('datePicker.chooseDateMessage', 'Choose date, the selected date is')} ${formatDate(value, 'MMM Do YYYY')}`
    : t('datePicker.chooseDate', 'Choose date');
  const settings = usePickerSettings(buttonName, rest);
  return (
    <FormFieldContainer label={label} help={help} error={validate?.()} onKeyDown={keepFromForm}>
      <AntdDatePicker
        {...settings}
        className={classNames('kit-picker kit-size-s', value && 'kit-picker-filled', className)}
        value={value}
        {...rest}
        onOpenChange={settings.onOpenChange}
      />
    </FormFieldContainer>
  );
}

/** A text that is no date, in a stored range for instance, counts as no date. */
function readDate(date: DateRange[number]): Dayjs | null {
  // The check for an empty date matters because `dayjs(undefined)` is the present moment, not an
  // invalid date.
  const parsed = date ? dayjs(date) : null;
  return parsed?.isValid() ? parsed : null;
}

export function DateRangePicker({ label, help, validate, className, value, ...rest }: DateRangePickerProps) {
  const settings = usePickerSettings(t('datePicker.chooseDate', 'Choose date'), rest);
  // A missing range is passed on as it is. Otherwise each end is read by itself: "2024-01-05" with
  // "abc" becomes that January day and null, so one bad end doesn't cost the other.
  const dates = value && ([readDate(value[0]), readDate(value[1])] as [Dayjs | null, Dayjs | null]);
  // Both ends must be readable; the half range above doesn't count as filled.
  const isFilled = Boolean(dates?.[0] && dates[1]);
  return (
    <FormFieldContainer label={label} help={help} error={validate?.()} onKeyDown={keepFromForm}>
      <AntdDatePicker.RangePicker
        {...settings}
        separator="→"
        className={classNames('kit-picker kit-size-m', isFilled && 'kit-picker-filled', className)}
        value={dates}
        {...rest}
        onOpenChange={settings.onOpenChange}
      />
    </FormFieldContainer>
  );
}
