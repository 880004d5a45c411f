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
import { type KitLanguage, resolvedLanguage } from './i18n';

/** The control kit's own texts. Its calendars take their month names from the date library's locales, which dates.ts loads. */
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
