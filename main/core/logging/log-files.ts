import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import type { LoggerConfig } from '../../../common/configuration';

/** How log files are named: keyward-20250304.log, then .1, .2 and so on, and .gz once nothing is written any more. */

export type DailyRotateConfig = LoggerConfig['dailyRotate'];

export const DATE_TOKEN = '%DATE%';
export const GZIP_EXTENSION = '.gz';

export interface LogFile {
  fullPath: string;
  name: string;
  /** The day as the name gives it. */
  dateText: string;
  /** 0 for the first file of a day. */
  counter: number;
  zipped: boolean;
}

/** Local time in a pattern of YYYY, MM, DD, HH, mm, ss and SSS. */
export function formatTime(time: Date, pattern: string): string {
  const values: Record<string, number> = {
    YYYY: time.getFullYear(),
    MM: time.getMonth() + 1,
    DD: time.getDate(),
    HH: time.getHours(),
    mm: time.getMinutes(),
    ss: time.getSeconds(),
    SSS: time.getMilliseconds(),
  };
  return pattern.replace(/YYYY|MM|DD|HH|mm|ss|SSS/g, (token) =>
    String(values[token]).padStart(token.length, '0'),
  );
}

function isRotationTail(tail: string): boolean {
  return /^(\.\d+)?(\.gz)?$/.test(tail);
}

/** The log files of a folder. Nothing else in it counts, and a folder that can't be read holds none. */
export function listLogFiles({ dirname, filename, datePattern }: DailyRotateConfig): LogFile[] {
  const [prefix, suffix] = filename.split(DATE_TOKEN, 2);
  if (prefix === undefined || suffix === undefined || !datePattern) return [];
  let names: string[];
  try {
    names = readdirSync(dirname);
  } catch {
    return [];
  }
  const dateEnd = prefix.length + datePattern.length;
  return names.flatMap((name) => {
    if (!name.startsWith(prefix) || !name.startsWith(suffix, dateEnd)) return [];
    const tail = name.slice(dateEnd + suffix.length);
    const dateText = name.slice(prefix.length, dateEnd);
    if (!isRotationTail(tail) || dateText.replace(/\d/g, '0') !== datePattern.replace(/[A-Za-z]/g, '0'))
      return [];
    return {
      fullPath: join(dirname, name),
      name,
      dateText,
      counter: Number(/^\.(\d+)/.exec(tail)?.[1] ?? 0),
      zipped: tail.endsWith(GZIP_EXTENSION),
    };
  });
}
