import { LANGUAGE_ENTRY } from '../i18n';

/** The language asked for, whether or not the kit has its texts yet. */
export const demoLanguage = localStorage.getItem(LANGUAGE_ENTRY) ?? 'en';

/** Sample texts in the three languages in which we look at the kit: German is long, Japanese has other letters. */
export function say(english: string, german: string, japanese: string): string {
  if (demoLanguage === 'de') return german;
  return demoLanguage === 'ja' ? japanese : english;
}
