import { type KeyboardEvent, type ReactNode, useRef } from 'react';

const CELL = '.ant-picker-cell-in-view';

const cellsOf = (element: Element) => [...element.querySelectorAll<HTMLElement>(CELL)];

/** The first month shown: a range picker shows two, and turning the page moves them by one. */
const daysOfFirstMonth = (panel: HTMLElement) =>
  cellsOf(panel.querySelector('.ant-picker-date-panel') ?? panel).length;

function focusCell(cell: HTMLElement | undefined): void {
  if (!cell) return;
  cell.tabIndex = -1;
  cell.focus();
}

/** `target` gives the cell to go to from the lengths of the first month before and after the turn. */
function turnPage(
  panel: HTMLElement,
  direction: 'prev' | 'next',
  target: (before: number, after: number) => number,
): void {
  const before = daysOfFirstMonth(panel);
  [...panel.querySelectorAll<HTMLElement>(`.ant-picker-header-${direction}-btn`)]
    .find((button) => button.style.visibility !== 'hidden')
    ?.click();
  // The new page is drawn once the running event has ended.
  requestAnimationFrame(() => focusCell(cellsOf(panel)[target(before, daysOfFirstMonth(panel))]));
}

/** Moves the focus by `step` cells, over the end of the month when need be. */
function moveBy(panel: HTMLElement, cell: HTMLElement, step: number): void {
  const cells = cellsOf(panel);
  const target = cells.indexOf(cell) + step;
  if (target < 0) turnPage(panel, 'prev', (_, after) => target + after);
  else if (target >= cells.length) turnPage(panel, 'next', (before) => target - before);
  else focusCell(cells[target]);
}

/**
 * Opens the control kit's calendar, which knows only the pointer, to the keyboard: the down key goes from the
 * field into the calendar, arrow and page keys move there, Enter chooses, Escape goes back.
 */
export function useCalendarKeys() {
  const panelRef = useRef<HTMLDivElement>(null);
  const fieldRef = useRef<HTMLElement>(null);

  const onFieldKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    const panel = panelRef.current;
    if (event.key !== 'ArrowDown') return;
    event.preventDefault();
    fieldRef.current = event.currentTarget;
    // Closed: a click opens it, and the next key press goes in.
    if (!panel?.checkVisibility()) return event.currentTarget.click();
    focusCell(
      panel.querySelector<HTMLElement>('.ant-picker-cell-selected') ??
        panel.querySelector<HTMLElement>('.ant-picker-cell-today') ??
        cellsOf(panel)[0],
    );
  };

  const onPanelKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    const panel = event.currentTarget;
    const cell = (event.target as HTMLElement).closest<HTMLElement>(CELL);
    if (!cell) return;
    const columns = cell.parentElement!.querySelectorAll('.ant-picker-cell').length;
    const position = cellsOf(panel).indexOf(cell);
    const sameDay = (_: number, after: number) => Math.min(position, after - 1);
    const moves: Record<string, () => void> = {
      ArrowLeft: () => moveBy(panel, cell, -1),
      ArrowRight: () => moveBy(panel, cell, 1),
      ArrowUp: () => moveBy(panel, cell, -columns),
      ArrowDown: () => moveBy(panel, cell, columns),
      PageUp: () => turnPage(panel, 'prev', sameDay),
      PageDown: () => turnPage(panel, 'next', sameDay),
      Enter: () => cell.click(),
      ' ': () => cell.click(),
      Escape: () => {
        fieldRef.current?.focus();
        fieldRef.current?.dispatchEvent(
          new window.KeyboardEvent('keydown', { key: 'Escape', bubbles: true }),
        );
      },
    };
    const move = moves[event.key];
    if (!move) return;
    event.preventDefault();
    event.stopPropagation();
    move();
  };

  const panelRender = (panel: ReactNode) => (
    // biome-ignore lint/a11y/noStaticElementInteractions: it listens for the cells inside.
    <div ref={panelRef} onKeyDown={onPanelKeyDown}>
      {panel}
    </div>
  );
  const onOpenChange = (isOpen: boolean) => {
    if (!isOpen && panelRef.current?.contains(document.activeElement)) fieldRef.current?.focus();
  };
  return { onFieldKeyDown, onOpenChange, panelRender };
}
