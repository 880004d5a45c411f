/** A module's own logger. Each call writes one line. */
export interface ModuleLogger {
  error(message: string): void;
  warn(message: string): void;
  info(message: string): void;
  debug(message: string): void;
  silly(message: string): void;
  /** Ask before building a costly text. */
  isSillyEnabled(): boolean;
}

export class Logger {
  static getLogger(name: string): ModuleLogger {
    const write = (level: string) => (message: string) => {
      if (level === 'error' || level === 'warn') console.log(`[${level}] ${name}.${message}`);
    };
    return {
      error: write('error'),
      warn: write('warn'),
      info: write('info'),
      debug: write('debug'),
      silly: write('silly'),
      isSillyEnabled: () => false,
    };
  }
}
