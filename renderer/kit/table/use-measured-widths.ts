import { type RefObject, useLayoutEffect, useState } from 'react';

const NONE: (number | undefined)[] = [];

/** The wider of the head and the first row's cell, for each column in its place. */
export function useMeasuredWidths(
  tableRef: RefObject<HTMLElement | null>,
  isWanted: boolean,
  visibleKeys: string[],
): (number | undefined)[] {
  const [widths, setWidths] = useState(NONE);
  // biome-ignore lint/correctness/useExhaustiveDependencies: other columns are the reason to measure again.
  useLayoutEffect(() => {
    const table = tableRef.current;
    if (!isWanted || !table) return;
    // For this moment the style sheet lets every cell take the width of its content.
    table.classList.add('kit-table-measured');
    const measure = (line: string) =>
      [...table.querySelectorAll(`${line} > [data-column]`)].map((cell) =>
        Math.ceil(cell.getBoundingClientRect().width),
      );
    const heads = measure('.kit-table-heads');
    const cells = measure('.tableRow:first-child');
    table.classList.remove('kit-table-measured');
    setWidths(heads.map((head, index) => cells[index] && Math.max(head, cells[index])));
  }, [tableRef, isWanted, visibleKeys]);
  return isWanted ? widths : NONE;
}
