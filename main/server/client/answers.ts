import { isRecord } from '../../../common/is-record';

/**
 * The answer, if it is a record that has these members. Without them the program can do nothing with it, and it
 * counts as none. Members that the program doesn't name stay on the record.
 */
export function toRecord<T extends object>(answer: unknown, ...needed: (keyof T & string)[]): T | undefined {
  return isRecord(answer) && needed.every((name) => answer[name]) ? (answer as T) : undefined;
}

/** No answer counts as an empty list, and no item as none. */
export function toList<T extends object>(answer: unknown): T[] {
  if (!answer) return [];
  const items = Array.isArray(answer) ? answer.filter((item) => item !== null) : [undefined];
  if (items.every(isRecord)) return items as T[];
  throw new Error('The web service has not answered with a list');
}
