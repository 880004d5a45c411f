import { useEffect, useEffectEvent } from 'react';

/** Hands every click in the document to `handler`, which decides itself whether it lies outside. */
export function useHandleOutsideClick(handler: (event: MouseEvent) => void): void {
  const onClick = useEffectEvent(handler);
  useEffect(() => {
    const listener = (event: MouseEvent) => onClick(event);
    document.addEventListener('mousedown', listener);
    return () => document.removeEventListener('mousedown', listener);
  }, []);
}
