import { createInstance, type Resource } from 'i18next';
import LanguageDetector from 'i18next-browser-languagedetector';

/** The languages that the kit has texts for. The windows' own texts live in another instance. */
export const kitLanguages = [
  'de',
  'en',
  'es',
  'fr',
  'it',
  'ja',
  'ko',
  'pt',
  'ru',
  'nl',
  'zh-CN',
  'zh-TW',
] as const;
export type KitLanguage = (typeof kitLanguages)[number];

/** Name of the entry that keeps the language, in web storage as well as in the cookie. */
export const LANGUAGE_ENTRY = 'kit-language';
const YEAR_IN_MINUTES = 365 * 24 * 60;

const catalogues = import.meta.glob<Resource[string][string]>('./locales/*.json', {
  eager: true,
  import: 'default',
});

const resources: Resource = {};
for (const language of kitLanguages) {
  const common = catalogues[`./locales/${language}.json`];
  if (common) resources[language] = { common };
}

const instance = createInstance();

// All texts are in memory, so the language stands as soon as `init` returns.
void instance.use(LanguageDetector).init({
  resources,
  fallbackLng: 'en',
  ns: ['common'],
  defaultNS: 'common',
  debug: false,
  interpolation: { escapeValue: false },
  detection: {
    order: ['localStorage', 'cookie', 'sessionStorage', 'navigator'],
    caches: ['localStorage', 'cookie'],
    lookupLocalStorage: LANGUAGE_ENTRY,
    lookupCookie: LANGUAGE_ENTRY,
    lookupSessionStorage: LANGUAGE_ENTRY,
    cookieMinutes: YEAR_IN_MINUTES,
  },
});

/** The text under a dotted key, else its English text, else `defaultText`. */
export function t(key: string, defaultText?: string): string {
  return instance.t(key, { defaultValue: defaultText });
}

/** The language whose texts are in use. It never changes while a window lives. */
export const resolvedLanguage: KitLanguage =
  kitLanguages.find((language) => language === instance.resolvedLanguage) ?? 'en';
