import { once } from './once';

/** A module's own logger. Each call writes one line. */
export interface ModuleLogger {
  error(message: string): void;
  warn(message: string): void;
  info(message: string): void;
  debug(message: string): void;
  silly(message: string): void;
  /** Ask before building a costly text. */
  isDebugEnabled(): boolean;
  isSillyEnabled(): boolean;
}

/** Most severe first. A logger writes the lines of its level and of those before it. */
export const LOG_LEVELS = ['error', 'warn', 'info', 'http', 'verbose', 'debug', 'silly'] as const;

export type LogLevel = (typeof LOG_LEVELS)[number];

/** Where the lines of all modules go. Its level is the only one there is. */
interface LogTarget {
  level: string;
  write(level: LogLevel, moduleName: string, message: string): void;
}

/** Serves until `startLogging` has read the settings, and in tests. */
function consoleTarget(): LogTarget {
  return {
    level: 'warn',
    write(level, moduleName, message) {
      if (LOG_LEVELS.indexOf(level) > LOG_LEVELS.indexOf(this.level as LogLevel)) return;
      console.log(`[${level}] ${moduleName}.${message}`);
    },
  };
}

/**
 * Modules ask for their logger while they load, before there are any settings. So this file imports nothing,
 * and the loggers find their target at each line.
 */
export class Logger {
  static readonly getInstance = once(() => new Logger());
  private target = consoleTarget();

  static getLogger(name: string): ModuleLogger {
    return Logger.getInstance().doGetLogger(name);
  }

  /** Holds for every module at once. */
  static setLogLevel(newLevel: string): void {
    Logger.getInstance().target.level = newLevel;
  }

  setTarget(target: LogTarget): void {
    this.target = target;
  }

  doGetLogger(name: string): ModuleLogger {
    const write = (level: LogLevel) => (message: string) => this.target.write(level, name, message);
    return {
      error: write('error'),
      warn: write('warn'),
      info: write('info'),
      debug: write('debug'),
      silly: write('silly'),
      isDebugEnabled: () => this.target.level === 'debug' || this.target.level === 'silly',
      isSillyEnabled: () => this.target.level === 'silly',
    };
  }
}
