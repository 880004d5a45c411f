import { existsSync } from 'node:fs';
import { join, parse } from 'node:path';
import { createCryptoki } from '../companions/hvswkeystore';
import type * as load from '../platform/cryptoki/load';

/** The file from which the library of a device learns what is plugged in. */
export const settingsOf = (library: string) => join(parse(library).dir, `${parse(library).name}.json`);

/**
 * For tests, in place of the loader of libraries: the sources of the software key store play it and the devices,
 * so that nothing must be built first. Other libraries load as ever.
 */
export const loadFromSources = async (original: () => Promise<typeof load>): Promise<typeof load> => {
  const { loadCryptoki } = await original();
  return {
    loadCryptoki: (path) => {
      const isOurs = path.includes('hvswkeystore') || existsSync(settingsOf(path));
      return isOurs ? createCryptoki(path) : loadCryptoki(path);
    },
  };
};
