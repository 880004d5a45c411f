import type { ReactNode } from 'react';

/** The order of the HTML standard: the first flag that is set names the error. */
const FLAGS = [
  'valueMissing',
  'typeMismatch',
  'patternMismatch',
  'tooLong',
  'tooShort',
  'rangeUnderflow',
  'rangeOverflow',
  'stepMismatch',
  'badInput',
  'customError',
] as const satisfies (keyof ValidityState)[];

/** Messages of a field, by the name of the validity flag that they explain. */
export type FieldErrors = Partial<Record<(typeof FLAGS)[number], string>>;

/** The message for the first validity flag that is set; empty when the field is valid. */
export function mapError(validity: Partial<ValidityState>, label: ReactNode, errors?: FieldErrors): string {
  const flag = FLAGS.find((name) => validity[name]);
  if (!flag) return '';
  const message = errors?.[flag];
  if (message) return message;
  if (typeof label !== 'string') return '';
  console.warn(`Missing error message for ${label}`);
  return `${label} is invalid.`;
}
