import type { Cryptoki } from './types';

/** The calls of each library that run beside the event loop. */
const running = new WeakMap<Cryptoki, Set<Promise<unknown>>>();

/** Meanwhile the library may hold up whoever calls it. */
export function isBusy(lib: Cryptoki): boolean {
  return (running.get(lib)?.size ?? 0) > 0;
}

/**
 * For whoever is about to close sessions, or the library: to do so under a call that runs could end the whole program.
 */
export async function waitForCalls(lib: Cryptoki): Promise<void> {
  while (isBusy(lib)) await Promise.allSettled(running.get(lib)!);
}

/** Gives the outcome of a call beside the event loop, and keeps account of it until then. */
export async function runCall<T>(lib: Cryptoki, call: (lib: Cryptoki) => Promise<T>): Promise<T> {
  const calls = running.get(lib) ?? new Set();
  running.set(lib, calls);
  const outcome = call(lib);
  calls.add(outcome);
  try {
    return await outcome;
  } finally {
    calls.delete(outcome);
  }
}
