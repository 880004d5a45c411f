import { join } from 'node:path';
import { build } from 'vite';
import { libraryFolder } from './library-folder';

/** Builds the programs that ship beside this one to where `library-folder` says. */
export async function buildCompanions(): Promise<void> {
  const configFile = join(import.meta.dirname, '../../companions/vite.config.ts');
  await build({ configFile, logLevel: 'warn', build: { outDir: libraryFolder() } });
}
