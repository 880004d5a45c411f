import i18next, { type i18n, type LoggerModule, type TOptions } from 'i18next';
import type { TextKey } from '../../common/text-key';
import { Logger } from '../core/logger';

/** The texts of the main process: dialogs, errors, notices, actions and menus. */

const NAMESPACE = 'translation';

const catalogues = import.meta.glob<object>('./*.json', { eager: true, import: 'default' });

/** Language code to catalogue: each file beside this one is a language. */
const locales: Record<string, { [NAMESPACE]: object }> = Object.fromEntries(
  Object.entries(catalogues).map(([path, texts]) => [
    path.slice('./'.length, -'.json'.length),
    { [NAMESPACE]: texts },
  ]),
);

const log = Logger.getLogger('Translator');

/** The library reports keys without a text. Its objects are whole catalogues, so only its words are kept. */
const writeReport = (report: unknown[]) =>
  log.debug(report.filter((part) => typeof part === 'string').join(' '));
const reports: LoggerModule = { type: 'logger', log: writeReport, warn: writeReport, error: writeReport };

let instance: i18n | undefined;
const listeners = new Set<() => void>();

/** Starts the translator, or starts it anew in another language. English stands in for absent texts. */
export function startTranslator(language: string): void {
  instance = i18next.createInstance().use(reports);
  void instance.init({
    resources: locales,
    lng: language,
    fallbackLng: 'en',
    defaultNS: NAMESPACE,
    initAsync: false,
    debug: true,
  });
  for (const tell of listeners) tell();
}

/** For texts that stay on the screen. Returns the function that removes the listener. */
export function onLanguageChange(listener: () => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

/** The text of a key in the user's language. Errors raised before the start read in English. */
export function t(key: TextKey, parameters?: TOptions): string {
  if (!instance) startTranslator('en');
  return instance!.t(key, parameters ?? {});
}

export function currentLanguage(): string {
  return instance?.language ?? 'en';
}
