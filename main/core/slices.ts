import { setImmediate as nextTurn } from 'node:timers/promises';

/** Whoever waits may need several turns, as a request of the local API does. */
const SLICE_MS = 15;

/** For long work: gives a function to await between two steps, which lets others have their turn now and then. */
export function startSlices(): () => Promise<void> {
  let end = performance.now() + SLICE_MS;
  return async () => {
    if (performance.now() < end) return;
    await nextTurn();
    end = performance.now() + SLICE_MS;
  };
}
