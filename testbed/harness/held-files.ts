import { vi } from 'vitest';

/** Nothing while nobody reads the files. */
let known: Set<unknown> | undefined;

/**
 * Meanwhile a virus scanner holds each file for a moment, as it may on Windows: the first try to rename or remove one is
 * refused.
 */
export async function withHeldFiles<T>(work: () => Promise<T>): Promise<T> {
  known = new Set();
  try {
    return await work();
  } finally {
    known = undefined;
  }
}

type Change = (path: unknown, ...rest: unknown[]) => unknown;

/** For `vi.mock`: `node:fs` or `node:fs/promises` with files that `withHeldFiles` can hold. */
export async function holdable<Files extends object>(original: () => Promise<Files>): Promise<Files> {
  const files = await original();
  const changes = Object.entries(files).filter(([name]) => /^(rm|rename)(Sync)?$/.test(name));
  const wrapped = changes.map(([name, change]: [string, Change]) => [
    name,
    (path: unknown, ...rest: unknown[]) => {
      if (!known || known.has(path)) return change(path, ...rest);
      known.add(path);
      // Whoever tries again looks first whether this is Windows. Everything else stays on this system.
      vi.spyOn(process, 'platform', 'get').mockReturnValueOnce('win32');
      const refusal = Object.assign(new Error(`EBUSY: resource busy or locked, ${path}`), { code: 'EBUSY' });
      if (name.endsWith('Sync')) throw refusal;
      return Promise.reject(refusal);
    },
  ]);
  return { ...files, ...Object.fromEntries(wrapped) };
}
