import type { ModuleLogger } from '../core/logger';

/** The value at a path such as "firmwareVersion.major". */
const valueAt = (record: object, path: string) =>
  path.split('.').reduce<unknown>((value, name) => (value as Record<string, unknown>)[name], record);

/** Whether both records agree in all `fields`. Each difference is logged. */
export function compareFields(own: object, other: object, fields: string[], log: ModuleLogger): boolean {
  const different = fields.filter((field) => valueAt(own, field) !== valueAt(other, field));
  for (const field of different) {
    log.debug(`${field}=${valueAt(own, field)}`);
    log.debug(`${field}=${valueAt(other, field)}`);
  }
  return different.length === 0;
}

export const VERSION_FIELDS = [
  'firmwareVersion.major',
  'firmwareVersion.minor',
  'hardwareVersion.major',
  'hardwareVersion.minor',
];
