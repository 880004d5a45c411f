import { useEffect, useRef } from 'react';

const findControls = () => [...document.querySelectorAll<HTMLElement>('main :is(button, a[href], input)')];
const nameOf = (control: Element) => control.ariaLabel || control.textContent;

/**
 * For a page whose controls can go while one of them has the keyboard, with the row of a table for instance: the one of
 * the same name in the same row gets it then, once the page no longer loads.
 */
export function useKeptFocus(isLoading: boolean): void {
  const place = useRef<{ control: Element; name: string; row: number }>(undefined);
  useEffect(() => {
    const remember = ({ target }: FocusEvent) => {
      const control = findControls().find((each) => each === target);
      if (!control) return;
      const name = nameOf(control);
      const alike = findControls().filter((each) => nameOf(each) === name);
      place.current = { control, name, row: alike.indexOf(control) };
    };
    document.addEventListener('focusin', remember);
    return () => document.removeEventListener('focusin', remember);
  }, []);
  useEffect(() => {
    if (isLoading || !place.current || place.current.control.isConnected) return;
    // In an open dialog, or wherever the user has gone meanwhile.
    if (document.activeElement !== document.body) return;
    const { name, row } = place.current;
    const controls = findControls();
    const alike = controls.filter((control) => nameOf(control) === name);
    // The row can have been the last one, or the only one.
    (alike[row] ?? alike.at(-1) ?? controls[0])?.focus();
  });
}
