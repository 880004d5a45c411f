import dayjs from 'dayjs';
import { createInstance } from 'i18next';
import resourcesToBackend from 'i18next-resources-to-backend';
import { initReactI18next } from 'react-i18next';
import cert from '../locales/en/cert.json';
import common from '../locales/en/common.json';
import { Misc } from './misc';

/** The texts of this window. The kit has texts of its own, in another instance. */
export const i18n = createInstance();

const loadCatalogue = (language: string, namespace: string) =>
  import(`../locales/${language}/${namespace}.json`);

/** Call it after each change of the language. */
export function handleLangChange(error?: unknown): void {
  if (error) {
    console.error('i18n.handleLangChange(): Error changing language:', Misc.getErrMsg(error));
    return;
  }
  console.log('i18n.handleLangChange(): Language changed to:', i18n.language);
  dayjs.locale(i18n.language);
  // Screen readers choose their voice by it, and the browser the forms of Chinese characters.
  document.documentElement.lang = i18n.language;
}

export async function startTranslation(): Promise<void> {
  await i18n
    .use(resourcesToBackend(loadCatalogue))
    .use(initReactI18next)
    .init({
      // Every window begins in English. The other languages are fetched when they are wanted.
      resources: { en: { common, cert } },
      partialBundledLanguages: true,
      ns: ['common', 'cert'],
      defaultNS: 'common',
      lng: 'en',
      fallbackLng: 'en',
      interpolation: { escapeValue: false },
      debug: true,
    });
  console.log('i18n: Initialized');
  handleLangChange();
}

/** Texts that the language lacks stay English. A setting made by hand can name a region too, such as "de-CH". */
export async function switchLanguage(tag: string): Promise<void> {
  const [language] = tag.split('-', 1);
  if (language !== i18n.language) await i18n.changeLanguage(language, handleLangChange);
}
