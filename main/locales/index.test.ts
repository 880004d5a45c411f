import { beforeEach, expect, it } from 'vitest';
import type { TextKey } from '../../common/text-key';
import { currentLanguage, startTranslator, t } from '.';

beforeEach(() => startTranslator('de'));

it.each([
  { name: 'a text of the language', key: 'menu.exit', text: 'Beenden' },
  { name: 'English for a text that the language lacks', key: 'operations.resume', text: 'resume' },
  { name: 'the key for a text that nobody has', key: 'error.nowhere', text: 'error.nowhere' },
])('gives $name', ({ key, text }) => {
  expect(t(key as TextKey)).toBe(text);
});

it.each([
  { language: 'de-CH', exit: 'Beenden' },
  { language: 'pt', exit: 'Exit' },
])('serves $language with "$exit"', ({ language, exit }) => {
  startTranslator(language);
  expect([currentLanguage(), t('menu.exit')]).toEqual([language, exit]);
});

it('escapes a plain value for HTML and inserts a dashed one as it is', () => {
  startTranslator('en');
  const value = '<b>&"';
  expect(t('error.no-profile-found', { profileId: value })).toBe(
    'No profile found with id &lt;b&gt;&amp;&quot;',
  );
  expect(t('error.profiles-exception', { error: value })).toBe(`Cannot obtain profiles: "${value}"`);
});

it('leaves the place of an absent value empty and ignores values without a place', () => {
  startTranslator('en');
  expect(t('about.copyright', { endyear: 2031, days: 30 })).toContain('© 2031 Halvern');
  expect(t('error.no-profile-found', { profileId: undefined })).toBe('No profile found with id ');
});
