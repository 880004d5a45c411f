import { type RefObject, useRef } from 'react';
import { useWindowEvent } from '../../kit/use-window-event';

/** Give the reference to an element: a press that ends outside it runs the callback. */
export function useOutsideClick<T extends HTMLElement>(callback: () => void): RefObject<T | null> {
  const ref = useRef<T>(null);
  useWindowEvent(['mouseup', 'touchend'], ({ target }) => {
    if (ref.current && !ref.current.contains(target as Node)) callback();
  });
  return ref;
}
