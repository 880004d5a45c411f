import { format, transports } from 'winston';
import type { LoggerConfig } from '../../../common/configuration';
import { LOG_LEVELS, Logger, type LogLevel } from '../logger';
import { DailyFile } from './daily-file';
import { type DailyRotateConfig, formatTime } from './log-files';
import { cleanupRotatedLogs } from './retention';

const DEFAULT_TIMESTAMP = 'YYYY-MM-DD HH:mm:ss.SSS';

/** The library would write nothing at all, not even errors, at a level that it doesn't know. */
export function toLogLevel(text: string | undefined): LogLevel {
  return LOG_LEVELS.find((level) => level === String(text).toLowerCase()) ?? 'info';
}

/** The `logger` section of the settings, as the logging library takes it. */
export class InternalLoggerConfig {
  readonly level: LogLevel;
  readonly timestamp: string;
  readonly dailyRotateConfig: DailyRotateConfig | undefined;
  private readonly dailyRotate: InstanceType<typeof transports.Stream> | undefined;
  private readonly console: InstanceType<typeof transports.Console> | undefined;
  private cleanupInProgress: Promise<void> | undefined;

  constructor(
    settings: Partial<LoggerConfig> = {},
    private readonly now: () => Date = () => new Date(),
  ) {
    this.level = toLogLevel(settings.format?.level);
    this.timestamp = String(settings.format?.timestamp ?? DEFAULT_TIMESTAMP);
    // The console itself survives a terminal that has gone; the stream under it would end the program.
    if (settings.console?.enable) this.console = new transports.Console({ forceConsole: true });
    this.dailyRotateConfig = settings.dailyRotate;
    if (settings.dailyRotate) {
      const stream = new DailyFile(settings.dailyRotate, now).on('new', () => void this.cleanup());
      this.dailyRotate = new transports.Stream({ stream });
    }
  }

  get transports() {
    return [this.console, this.dailyRotate].filter((output) => output !== undefined);
  }

  get format() {
    return format.combine(this.formatTimestamp(), this.formatPrintf());
  }

  formatTimestamp() {
    return format.timestamp({ format: () => formatTime(this.now(), this.timestamp) });
  }

  formatPrintf() {
    return format.printf(
      ({ timestamp, level, moduleName, message }) => `${timestamp} [${level}] ${moduleName}.${message}`,
    );
  }

  /** Deletes expired log files. Whoever asks while that runs waits for the same run. */
  cleanup(): Promise<void> {
    if (!this.dailyRotateConfig) return Promise.resolve();
    this.cleanupInProgress ??= cleanupRotatedLogs(
      this.dailyRotateConfig,
      this.today(),
      Logger.getLogger('Logger'),
    )
      .catch((error) => console.log('InternalLoggerConfig.cleanup():Failed: ', error))
      .finally(() => {
        this.cleanupInProgress = undefined;
      });
    return this.cleanupInProgress;
  }

  /** Local midnight. */
  private today(): Date {
    const now = this.now();
    return new Date(now.getFullYear(), now.getMonth(), now.getDate());
  }
}
