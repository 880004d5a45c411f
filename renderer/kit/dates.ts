import type { Locale } from 'antd/es/locale';
import de from 'antd/es/locale/de_DE';
import en from 'antd/es/locale/en_US';
import es from 'antd/es/locale/es_ES';
import fr from 'antd/es/locale/fr_FR';
import it from 'antd/es/locale/it_IT';
import ja from 'antd/es/locale/ja_JP';
import ko from 'antd/es/locale/ko_KR';
import nl from 'antd/es/locale/nl_NL';
import pt from 'antd/es/locale/pt_PT';
import ru from 'antd/es/locale/ru_RU';
import zhCN from 'antd/es/locale/zh_CN';
import zhTW from 'antd/es/locale/zh_TW';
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
import { type KitLanguage, resolvedLanguage } from './i18n';
import type { DateRange } from './types';

dayjs.extend(advancedFormat);

/** The control kit's own texts. Its calendars take their month names from the date library's locales above. */
export const controlLocales: Record<KitLanguage, Locale> = {
  en,
  de,
  es,
  fr,
  it,
  ja,
  ko,
  pt,
  ru,
  nl,
  'zh-CN': zhCN,
  'zh-TW': zhTW,
};

/** In the kit's language. It also names what the kit's own texts have no word for. */
export const controlLocale = controlLocales[resolvedLanguage];

export type PickerLocale = NonNullable<Locale['DatePicker']>;

export const locales = Object.fromEntries(
  Object.entries(controlLocales).map(([language, { DatePicker }]) => [language, DatePicker]),
) as Record<KitLanguage, PickerLocale>;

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
