/*
 * Deletes the rotated log files that `maxFiles` no longer covers. Without a usable setting nothing
 * is listed or deleted; otherwise file names become dates, the current day is left out, and the
 * rest is judged by age or number. Callers must pass `today` as local midnight, because it is
 * compared with such dates to the millisecond.
 */
import { rm } from 'node:fs/promises';
import type { ModuleLogger } from '../logger';
import { Misc } from '../misc';
import { type DailyRotateConfig, type LogFile, listLogFiles } from './log-files';

/** Which log files of earlier days go, and when. Those of the current day always stay. */

interface RotatedLog extends Pick<LogFile, 'fullPath' | 'name'> {
  /** Local midnight of the day in the name. */
  date: Date;
}

interface Retention {
  unit: 'days' | 'count';
  value: number;
}

/** "7d" keeps seven days before today, "5" keeps five files. */
export function parseMaxFiles(maxFiles: string | undefined): Retention | undefined {
  if (!maxFiles) return undefined;
  // Without a match `number` is undefined and becomes NaN, which fails `value > 0` just as "0"
  // does: both mean that nothing is deleted.
  const [, number, days] = /^(\d+)(d?)$/.exec(maxFiles.trim().toLowerCase()) ?? [];
  const value = Number(number);
  return value > 0 ? { unit: days ? 'days' : 'count', value } : undefined;
}

function parseDate(dateText: string, datePattern: string): Date | undefined {
  const read = (token: string) => {
    const at = datePattern.indexOf(token);
    const digits = at < 0 ? '' : dateText.slice(at, at + token.length);
    return /^\d+$/.test(digits) ? Number(digits) : 0;
  };
  const [year, month, day] = [read('YYYY'), read('MM'), read('DD')];
  const date = new Date(year, month - 1, day);
  // `Date` rolls impossible parts over instead of failing: 2024-02-30 becomes March 1 and is
  // refused here. A part that `read` gave as 0 fails too.
  const isReal = date.getFullYear() === year && date.getMonth() === month - 1 && date.getDate() === day;
  return isReal ? date : undefined;
}

function listRotatedLogs(config: DailyRotateConfig, today: Date): RotatedLog[] {
  return listLogFiles(config).flatMap(({ fullPath, name, dateText }) => {
    const date = parseDate(dateText, config.datePattern);
    return date && date.getTime() !== today.getTime() ? { fullPath, name, date } : [];
  });
}

function selectExpired(files: readonly RotatedLog[], { unit, value }: Retention, today: Date): RotatedLog[] {
  if (unit === 'days') {
    // With 7 on May 10 this is midnight of May 3: the file of May 3 stays, that of May 2 goes.
    const cutOff = new Date(today.getFullYear(), today.getMonth(), today.getDate() - value);
    return files.filter((file) => file.date < cutOff);
  }
  // With 5, four rotated files stay beside the current day's; with 1, none does. Within one day
  // the greater name counts as newer.
  const newestFirst = [...files].sort(
    (a, b) => b.date.getTime() - a.date.getTime() || (a.name < b.name ? 1 : -1),
  );
  // The current day's file is the first of those that stay.
  return newestFirst.slice(value - 1);
}

export async function cleanupRotatedLogs(
  config: DailyRotateConfig,
  today: Date,
  log: ModuleLogger,
): Promise<void> {
  if (!config.enable) {
    log.debug('cleanupRotatedLogs():dailyRotate is not enabled, nothing to clean up.');
    return;
  }
  const retention = parseMaxFiles(config.maxFiles);
  if (!retention) {
    log.debug(
      `cleanupRotatedLogs():maxFiles=${config.maxFiles} is not set or invalid, keeping all log files.`,
    );
    return;
  }
  const files = listRotatedLogs(config, today);
  const expired = selectExpired(files, retention, today);
  log.info(
    `cleanupRotatedLogs():Found ${files.length} rotated log file(s), ${expired.length} expired by maxFiles=${config.maxFiles}.`,
  );
  for (const { fullPath, name } of expired) {
    // A file that can't be removed is logged and doesn't stop the deletion of those after it.
    try {
      await rm(fullPath);
      log.info(`cleanupRotatedLogs():Deleted expired log file ${name}`);
    } catch (error) {
      log.error(`cleanupRotatedLogs():Failed to delete ${name}: ${Misc.getErrMsg(error)}`);
    }
  }
}
