import { existsSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';

export { preferredLanguages } from './languages';
export { type Registry, registry } from './registry';

/** What the program runs on, where its files lie, and which languages the user prefers. */

export type Platform = 'win' | 'mac' | 'lin';

/** The variable that poses as another platform. Only a development run honours it. */
const PLATFORM_OVERRIDE = 'HKW_PLATFORM';

export function isDevelopment(): boolean {
  return process.env.NODE_ENV === 'development';
}

/** Read at each call, so that a test or a development run can pose as another platform. */
export function platform(): Platform {
  const override = process.env[PLATFORM_OVERRIDE];
  if (isDevelopment() && (override === 'win' || override === 'mac' || override === 'lin')) return override;
  if (process.platform === 'win32') return 'win';
  return process.platform === 'darwin' ? 'mac' : 'lin';
}

/** The folder that holds package.json: the nearest one above this module, built or not. */
function findApplicationFolder(): string {
  let folder = dirname(fileURLToPath(import.meta.url));
  while (!existsSync(join(folder, 'package.json'))) {
    const parent = dirname(folder);
    if (parent === folder) throw new Error('package.json of the program was not found');
    folder = parent;
  }
  return folder;
}

const applicationFolder = findApplicationFolder();

/** Where the program was started. On Windows it works in another folder soon after. */
export const startFolder = process.cwd();

export const appPaths = {
  /** True when the program runs from its installed package rather than from a source checkout. */
  isPackaged: existsSync(join(applicationFolder, 'packaged')),
  /** The program's own folder: package.json, assets and, in a checkout, libs. */
  application: applicationFolder,
  /** Where an installed program keeps its libraries, helper programs and assets. */
  resources: applicationFolder,
  executable: process.execPath,
} as const;

let version: string | undefined;

/** The program's version, as package.json gives it. */
export function appVersion(): string {
  version ??= (
    JSON.parse(readFileSync(join(applicationFolder, 'package.json'), 'utf8')) as { version: string }
  ).version;
  return version;
}
