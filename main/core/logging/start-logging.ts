import { existsSync, mkdirSync } from 'node:fs';
import { createLogger } from 'winston';
import type { LoggerConfig } from '../../../common/configuration';
import { Logger } from '../logger';
import { InternalLoggerConfig, toLogLevel } from './internal-logger-config';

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
    write: (level, moduleName, message) => void root.log({ level, moduleName, message }),
  });
  console.log('Logger.setConfig():LEAVE');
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
