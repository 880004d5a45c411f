import { join } from 'node:path';
import { appPaths } from '../../platform/host';
import { Misc } from './misc';

/** The folder with the libraries and helper programs that ship with this one. */
export function libraryFolder(): string {
  return appPaths.isPackaged ? join(appPaths.resources, 'libs') : developmentLibraryFolder();
}

/** The same in a source checkout. */
export function developmentLibraryFolder(): string {
  return join(appPaths.application, 'libs', Misc.isMac() ? 'mac' : `win-${process.arch}`);
}

/** The folder with the installer packages that ship with the program. */
export function packageFolder(): string {
  if (appPaths.isPackaged) return appPaths.resources;
  return join(appPaths.application, 'bin', Misc.isMac() ? 'mac' : `win-${process.arch}`);
}
