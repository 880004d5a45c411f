import { setTimeout as delay } from 'node:timers/promises';

const LIMIT_MS = 60_000;

/** Tries again until it works. After a minute, the last failure counts. */
export async function until<T>(attempt: () => T | Promise<T>): Promise<T> {
  const end = Date.now() + LIMIT_MS;
  for (;;) {
    try {
      return await attempt();
    } catch (error) {
      if (Date.now() > end) throw error;
      await delay(50);
    }
  }
}
