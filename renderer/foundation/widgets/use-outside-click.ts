import { type RefObject, useEffect, useEffectEvent, useRef } from 'react';

const ENDS = ['mouseup', 'touchend'] as const;

/** Give the reference to an element: a press that ends outside it runs the callback. */
export function useOutsideClick<T extends HTMLElement>(callback: () => void): RefObject<T | null> {
  const ref = useRef<T>(null);
  const run = useEffectEvent(callback);
  useEffect(() => {
    const listener = ({ target }: Event) => {
      if (ref.current && !ref.current.contains(target as Node)) run();
    };
    for (const end of ENDS) document.addEventListener(end, listener);
    return () => {
      for (const end of ENDS) document.removeEventListener(end, listener);
    };
  }, []);
  return ref;
}
