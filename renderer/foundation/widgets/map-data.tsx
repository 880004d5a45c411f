import { isValidElement } from 'react';
import './widgets.css';

/** Titles with their values, one to a line. */
export function MapData({ id, data }: { id?: string; data: ReadonlyMap<string, unknown> }) {
  return (
    <dl id={id} className="map-data">
      {[...data].map(([title, value]) => (
        <div key={title}>
          <dt>{title}</dt>
          <dd>{isValidElement(value) ? value : toText(value)}</dd>
        </div>
      ))}
    </dl>
  );
}

const toText = (value: unknown) => (Array.isArray(value) ? value.join(', ') : String(value ?? ''));
