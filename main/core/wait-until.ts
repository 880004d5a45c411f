import { Misc } from './misc';

interface Patience {
  limitMs: number;
  /** Between two looks. */
  pollMs: number;
}

/** Whether it is reached within the limit. That doesn't go by the clock, which can be set back meanwhile. */
export async function waitUntil(isReached: () => boolean, { limitMs, pollMs }: Patience): Promise<boolean> {
  const end = performance.now() + limitMs;
  while (!isReached()) {
    if (performance.now() >= end) return false;
    await Misc.sleep(pollMs);
  }
  return true;
}
