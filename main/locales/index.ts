import i18next, { type i18n, type TOptions } from 'i18next';
import en from './en.json';

/** The texts of the main process: dialogs, errors, notices, actions and menus. */

const NAMESPACE = 'translation';

/** Language code to catalogue. */
export const locales: Record<string, { [NAMESPACE]: object }> = {
  en: { [NAMESPACE]: en },
};

let instance: i18n | undefined;

/** Starts the translator, or starts it anew in another language. English stands in for absent texts. */
export function startTranslator(language: string): void {
  instance = i18next.createInstance();
  void instance.init({
    resources: locales,
    lng: language,
    fallbackLng: 'en',
    defaultNS: NAMESPACE,
    initAsync: false,
  });
}

/** The text of a key in the user's language. Errors raised before the start read in English. */
export function t(key: string, parameters?: TOptions): string {
  if (!instance) startTranslator('en');
  return instance!.t(key, parameters ?? {});
}

export function currentLanguage(): string {
  return instance?.language ?? 'en';
}
