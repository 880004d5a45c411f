import { useCallback, useLayoutEffect, useRef } from 'react';

/** A function that stays the same through all drawings and does the latest `work`. */
export function useStable<Args extends unknown[]>(work: (...args: Args) => void): (...args: Args) => void {
  const latest = useRef(work);
  useLayoutEffect(() => {
    latest.current = work;
  });
  return useCallback((...args: Args) => latest.current(...args), []);
}
