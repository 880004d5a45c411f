import { join } from 'node:path';
import { appPaths } from '../../platform/host';
import { Misc } from './misc';

/** The folder with the PKCS#11 libraries in a source checkout. */
export function developmentLibraryFolder(): string {
  return join(appPaths.application, 'libs', Misc.isMac() ? 'mac' : `win-${process.arch}`);
}
