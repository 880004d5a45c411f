import { useState } from 'react';
import type { TableColumn } from '../../types';
import './filters.css';

/** A column's filter, in the box in which its lists and calendars open. */
export function ColumnFilter({ column }: { column: TableColumn }) {
  const [box, setBox] = useState<HTMLDivElement | null>(null);
  if (!column.renderFilter) return null;
  return (
    <div ref={setBox} className="kit-column-filter">
      {box && column.renderFilter(box)}
    </div>
  );
}
