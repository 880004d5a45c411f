import { useEffect, useRef } from 'react';
import { useWindowEvent } from '../kit/use-window-event';

const CONTROLS = ':is(button, a[href], input, [role=link])';
const nameOf = (control: Element) => control.ariaLabel || control.textContent;
const lineOf = (control: Element) => control.closest('[role=row]')?.textContent;

/**
 * For a page or a list whose controls can go while one of them has the keyboard, with the row of a table for instance:
 * the one of the same name in its row gets it then, or in the one that has taken its place, once nothing is loading.
 */
export function useKeptFocus(isLoading = false): void {
  const place = useRef<{ control: Element; region: Element; name: string; row: number }>(undefined);
  useWindowEvent(['focusin'], ({ target }) => {
    const control = target as Element;
    const region = control.matches(CONTROLS) && control.closest('main, .notices');
    if (!region) return;
    const name = nameOf(control);
    const alike = [...region.querySelectorAll(CONTROLS)].filter((each) => nameOf(each) === name);
    place.current = { control, region, name, row: alike.indexOf(control) };
  });
  useEffect(() => {
    if (isLoading || !place.current || place.current.control.isConnected) return;
    // In an open dialog, or wherever the user has gone meanwhile.
    if (document.activeElement !== document.body) return;
    const { control: last, region, name, row } = place.current;
    const controls = [...region.querySelectorAll<HTMLElement>(CONTROLS)];
    const alike = controls.filter((control) => nameOf(control) === name);
    const line = lineOf(last);
    // Several rows can read the same.
    const same = line && [alike[row], ...alike].find((control) => control && lineOf(control) === line);
    // The row can have been the last one, or the only one. Who reads elsewhere on the page by now goes on there.
    (same || (alike[row] ?? alike.at(-1) ?? controls[0]))?.focus({ preventScroll: true });
  });
}
