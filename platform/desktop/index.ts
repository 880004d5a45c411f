import type { Desktop } from './types';

let current: Desktop | undefined;

/** The desktop that the program runs on. The entry code, or a test, has set it. */
export function desktop(): Desktop {
  if (!current) throw new Error('No desktop is in use yet');
  return current;
}

export function useDesktop(implementation: Desktop): void {
  current = implementation;
}
