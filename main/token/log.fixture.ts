import { beforeEach } from 'vitest';
import { Logger } from '../core/logger';

/** The lines that each test logs, down to the finest level. */
export function watchLog(): string[] {
  const lines: string[] = [];
  beforeEach(() => {
    lines.length = 0;
    Logger.getInstance().setTarget({ level: 'silly', write: (_level, _name, line) => lines.push(line) });
  });
  return lines;
}
