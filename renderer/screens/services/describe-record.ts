/** What says nothing to a reader. */
const LEFT_OUT = ['id', 'apipath', 'lock', 'server'];

/** Any record as titles and texts, in the order of its fields. */
export function describeRecord(record: object): Map<string, string> {
  const fields = Object.entries(record).filter(([name]) => !LEFT_OUT.includes(name));
  return new Map(fields.map(([name, value]) => [describeName(name), describeValue(name, value)]));
}

function describeName(name: string): string {
  return name === 'message' ? '' : name.charAt(0).toUpperCase() + name.slice(1);
}

function describeValue(name: string, value: unknown): string {
  if (value === true) return 'True';
  if (value === false || value === '') return 'False';
  if (typeof value !== 'object') return String(value);
  return value === null ? '' : JSON.stringify(value, undefined, name === 'setting' ? 2 : undefined);
}
