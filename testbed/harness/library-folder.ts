import { homedir } from 'node:os';
import { join } from 'node:path';

/** Stands in for `main/core/library-paths` where tests build the programs that ship beside this one. */
export const libraryFolder = () => join(homedir(), 'libs');
export const developmentLibraryFolder = libraryFolder;
export const packageFolder = () => join(homedir(), 'packages');
