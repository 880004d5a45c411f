import { isRecord } from '../../../common/is-record';
import { Logger } from '../../core/logger';
import { t } from '../../locales';

const log = Logger.getLogger('hkwWebClient');

/**
 * The answer, if it is a record that has these members. Without them the program can do nothing with it, and it
 * counts as none. Members that the program doesn't name stay on the record. Null, anywhere in it, counts as absent.
 */
export function toRecord<T extends object>(answer: unknown, ...needed: (keyof T & string)[]): T | undefined {
  const record = tidy(answer);
  return isRecord(record) && needed.every((name) => record[name]) ? (record as T) : undefined;
}

/** The items that are such records: one that isn't must not cost all the others. No answer counts as an empty list. */
export function toList<T extends object>(answer: unknown, ...needed: (keyof T & string)[]): T[] {
  if (!answer) return [];
  if (!Array.isArray(answer)) {
    log.error('toList():The answer is no list');
    throw new Error(t('error.hkw-web.resp-no-body'));
  }
  const items = answer.filter((item) => item !== null);
  const records = items.map((item) => toRecord<T>(item, ...needed)).filter((record) => record !== undefined);
  if (records.length < items.length) {
    log.error(`toList():Left out ${items.length - records.length} malformed records of ${items.length}`);
  }
  return records;
}

/**
 * Without nulls, and with texts for ids: some web services number their records, but ids also travel in addresses and
 * through clients. Changes the records themselves: to copy thousands would hold everybody up.
 */
function tidy(value: unknown): unknown {
  if (Array.isArray(value)) return value.filter((item) => item !== null).map(tidy);
  if (!isRecord(value)) return value;
  for (const [name, member] of Object.entries(value)) {
    if (member === null) delete value[name];
    else if (typeof member === 'object') value[name] = tidy(member);
    else if (typeof member === 'number' && /^id$|Id$/.test(name)) value[name] = String(member);
  }
  return value;
}
