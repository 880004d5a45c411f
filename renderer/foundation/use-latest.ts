import { useCallback, useRef } from 'react';

/** For work that can begin again before it has ended. Each beginning gives a question: is it still the latest? */
export function useLatest(): () => () => boolean {
  const latest = useRef(0);
  return useCallback(() => {
    const number = ++latest.current;
    return () => number === latest.current;
  }, []);
}
