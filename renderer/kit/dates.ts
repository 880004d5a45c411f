import dayjs, { type Dayjs } from 'dayjs';
import 'dayjs/locale/de';
import 'dayjs/locale/es';
import 'dayjs/locale/fr';
import 'dayjs/locale/it';
import 'dayjs/locale/ja';
import 'dayjs/locale/ko';
import 'dayjs/locale/nl';
import 'dayjs/locale/pt';
import 'dayjs/locale/ru';
import 'dayjs/locale/zh-cn';
import 'dayjs/locale/zh-tw';
import advancedFormat from 'dayjs/plugin/advancedFormat';
import type { DateRange } from './types';

dayjs.extend(advancedFormat);

export const dateFormat = 'YYYY-MMM-DD';
export const dateWithTimeFormat = 'YYYY-MMM-DD HH:mm:ss';

/** Writes a date in the date library's current language, whichever was current when the date was made. */
export function formatDate(date: Dayjs | string, format: string): string {
  return dayjs(date).locale(dayjs.locale()).format(format);
}

function formatRange(range: DateRange | null | undefined, format: string): string {
  const [start, end] = range ?? [];
  if (!start && !end) return 'none';
  if (!start) return `before: ${formatDate(end!, format)}`;
  if (!end) return `after: ${formatDate(start, format)}`;
  return `${formatDate(start, format)} - ${formatDate(end, format)}`;
}

export const dateRangeFormatter = (range?: DateRange | null) => formatRange(range, dateFormat);
export const dateRangeWithTimeFormatter = (range?: DateRange | null) =>
  formatRange(range, dateWithTimeFormat);
