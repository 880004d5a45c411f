import { useCallback, useEffect, useRef } from 'react';

const findControls = () => [...document.querySelectorAll<HTMLElement>('main :is(button, a[href], input)')];
const nameOf = (control: Element) => control.ariaLabel || control.textContent;

/**
 * For a page that gives way to a spinner while it loads anew. Call what it gives before that: afterwards the keyboard
 * is where it was, at the control of the same name in the same row.
 */
export function useKeptFocus(isLoading: boolean): () => void {
  const place = useRef<{ name: string; row: number }>(undefined);
  useEffect(() => {
    if (isLoading || !place.current) return;
    const { name, row } = place.current;
    place.current = undefined;
    // The user has gone elsewhere meanwhile.
    if (document.activeElement !== document.body) return;
    const controls = findControls();
    const alike = controls.filter((control) => nameOf(control) === name);
    // The row can have been the last one, or the only one.
    (alike[row] ?? alike.at(-1) ?? controls[0])?.focus();
  }, [isLoading]);
  return useCallback(() => {
    const focused = findControls().find((control) => control === document.activeElement);
    if (!focused) return;
    const name = nameOf(focused);
    const alike = findControls().filter((control) => nameOf(control) === name);
    place.current = { name, row: alike.indexOf(focused) };
  }, []);
}
