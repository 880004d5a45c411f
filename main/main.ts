import { join } from 'node:path';
import { useDesktop } from '../platform/desktop';
import { createDesktop } from '../platform/desktop/create';
import { appPaths } from '../platform/host';
import { HKW_HOME } from './core/context-utils';
import { StartupError } from './core/errors';
import { Logger } from './core/logger';
import { Misc } from './core/misc';
import { loadSequence } from './shell/load-sequence';

/** The entry of the main process. What happens at the start, and in which order, stands in ./shell. */

const desktop = createDesktop({
  name: 'Halvern Keyward',
  home: HKW_HOME,
  pages: join(appPaths.application, 'dist/renderer'),
  bridgeScript: join(appPaths.application, 'dist/bridge/bridge.js'),
  log: Logger.getLogger('Desktop'),
  devTools: process.env.HKW_ENABLE_DEVTOOL?.toLowerCase() === 'true',
  assumeOnline: Misc.isDev(),
  // Started by an address or at login, a development run must still be one.
  environment: Misc.isDev() ? developmentEnvironment() : undefined,
});
useDesktop(desktop);

function developmentEnvironment(): Record<string, string> {
  const names = ['NODE_ENV', 'HKW_PLATFORM', 'HKW_ENABLE_DEVTOOL', 'HKW_BROWSER', 'PATH'];
  return Object.fromEntries(names.map((name) => [name, process.env[name] ?? '']));
}

try {
  await loadSequence();
  desktop.start();
} catch (error) {
  console.error(error);
  const title = error instanceof StartupError ? error.title : 'Halvern Keyward - Application will exit';
  await desktop.showErrorBox(title, Misc.getErrMsg(error));
  desktop.exit(1);
}
