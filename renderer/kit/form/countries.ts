import { type Country, getCountries } from 'react-phone-number-input';

/** Countries under a general trade embargo. */
export const blockedCountries: Country[] = ['CU', 'IR', 'KP', 'SY'];

export function getSupportedCountries(): Country[] {
  return getCountries().filter((country) => !blockedCountries.includes(country));
}
