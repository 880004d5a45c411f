import type { TableColumn } from '../types';

export function isDerivedColumn(column: TableColumn): boolean {
  return column.type === 'derived';
}

export function DefaultHeaderTitleComponent({ column }: { column: TableColumn }) {
  return <>{column.title}</>;
}
