import { later } from '../../kit/later';
import type { RunScriptsProps } from './run-scripts-dialog';

/** Its table is most of what the window would have to load before it shows anything. */
export const RunScripts = later<RunScriptsProps>(
  async () => (await import('./run-scripts-dialog')).RunScriptsDialog,
);
