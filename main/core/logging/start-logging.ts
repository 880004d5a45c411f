import { existsSync, mkdirSync } from 'node:fs';
import { createLogger } from 'winston';
import type { LoggerConfig } from '../../../common/configuration';
import { Logger, type LogLevel } from '../logger';
import { InternalLoggerConfig, toLogLevel } from './internal-logger-config';

/** Errors quote what a caller has sent, and any web page can send megabytes again and again. */
const LONGEST_MESSAGE = 10_000;

/** Sends the lines of all modules where the settings say. Until then they go to the console. */
export function startLogging(settings: Partial<LoggerConfig> | undefined, now?: () => Date): void {
  console.log('Logger.setConfig():ENTER');
  const config = new InternalLoggerConfig(settings, now);
  if (config.dailyRotateConfig) makeFolder(config.dailyRotateConfig.dirname);
  console.log(`Logger.setConfig():LogLevel = ${config.level}`);
  const { level, format, transports } = config;
  // Without an output the library would keep every line in memory.
  const root = createLogger({ level, format, transports, silent: transports.length === 0 });
  Logger.getInstance().setTarget({
    get level() {
      return root.level;
    },
    set level(level) {
      root.level = toLogLevel(level);
    },
    write: (level, moduleName, message) =>
      void root.log({ level, moduleName, message: shorten(level, message) }),
  });
  console.log('Logger.setConfig():LEAVE');
}

/** Whoever turns on more than the usual levels wants to see everything. */
function shorten(level: LogLevel, message: string): string {
  const isUsual = level === 'error' || level === 'warn' || level === 'info';
  if (!isUsual || message.length <= LONGEST_MESSAGE) return message;
  return `${message.slice(0, LONGEST_MESSAGE)}... (${message.length} characters)`;
}

function makeFolder(folder: string): void {
  if (existsSync(folder)) {
    console.log(`Logger.setConfig():Exists ${folder}`);
    return;
  }
  console.log(`Logger.setConfig():Make Directory:${folder}`);
  try {
    mkdirSync(folder, { recursive: true });
  } catch (error) {
    // The program can do without a log file, and the folder is tried again at each line.
    console.error('Logger.setConfig():Failed to make the directory:', error);
  }
}
