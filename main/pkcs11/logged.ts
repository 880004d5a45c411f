import type { ModuleLogger } from '../core/logger';

/** Runs one operation of a storage between its log lines, and tells how long it took. */
export function logged<T>(log: ModuleLogger, name: string, work: () => T): T {
  log.info(`${name}():ENTER`);
  const start = performance.now();
  const end = () => {
    log.info(`${name}():Elapsed time = ${(performance.now() - start).toFixed(2)} ms`);
    log.info(`${name}():LEAVE`);
  };
  let result: T | undefined;
  try {
    result = work();
    return result instanceof Promise ? (result.finally(end) as T) : result;
  } finally {
    if (!(result instanceof Promise)) end();
  }
}
