import { useCallback, useRef } from 'react';

/**
 * For loads that can overtake each other. Each beginning gives a question for the moment of its answer: does it count, or
 * has a later load been answered first?
 */
export function useNewestAnswer(): () => () => boolean {
  const begun = useRef(0);
  const answered = useRef(0);
  return useCallback(() => {
    const number = ++begun.current;
    return () => {
      if (number < answered.current) return false;
      answered.current = number;
      return true;
    };
  }, []);
}
