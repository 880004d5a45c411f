import type { CSSProperties, ReactNode } from 'react';
import type { TableColumn } from '../types';

export type CellWidth = number | string;

/** A column as the table draws it. While the table waits, a placeholder stands for each cell. */
export interface DrawnColumn extends TableColumn {
  renderSkeletonLoading?(): ReactNode;
}

export function isDerivedColumn(column: TableColumn): boolean {
  return column.type === 'derived';
}

export function DefaultHeaderTitleComponent({ column }: { column: TableColumn }) {
  return <>{column.title}</>;
}

/** The title where only text will do, in names and tags. */
export function titleText({ title }: TableColumn): string {
  return typeof title === 'string' || typeof title === 'number' ? String(title) : '';
}

const MIN_WIDTH = '100px';
const PINNED_MIN_WIDTH = '350px';

export interface WidthRules {
  measuredWidths: (number | undefined)[];
  defaultCellWidth?: CellWidth;
  pinFirstCol?: boolean;
}

/** Variables that the style sheet gives to the column's head and cells alike. */
export type ColumnStyle = CSSProperties & {
  '--column-flex': string;
  '--column-min': string;
  '--column-max': string;
};

const cssLength = (width: CellWidth) => (typeof width === 'number' ? `${width}px` : width);

/** A width that is set beats the share of the row; a later rule takes the place of the earlier. */
export function columnStyles(columns: TableColumn[], rules: WidthRules): ColumnStyle[] {
  return columns.map(({ flexWidth = 1, fixedWidth }, index) => {
    const width = fixedWidth ?? rules.defaultCellWidth ?? rules.measuredWidths[index];
    const minWidth = rules.pinFirstCol && index === 0 ? PINNED_MIN_WIDTH : MIN_WIDTH;
    return {
      '--column-flex': `${flexWidth} ${flexWidth} 0`,
      '--column-min': cssLength(width ?? minWidth),
      '--column-max': cssLength(width ?? 'none'),
    };
  });
}

/** Rows are at least as wide as the least widths of their cells together. */
export function leastRowWidth(styles: ColumnStyle[]): string {
  const widths = styles.map((style) => style['--column-min']);
  return `calc(${['var(--kit-table-left)', ...widths, 'var(--kit-table-right)'].join(' + ')})`;
}
