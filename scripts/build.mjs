import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { ensurePackages, root } from './setup.mjs';

/** `npm run build`: the main process, the bridge script, the windows and the companions. */
ensurePackages();
const { build } = await import('vite');

const configurations = [
  'main/vite.config.ts',
  'bridge/vite.config.ts',
  'renderer/vite.config.ts',
  'companions/hvswkeystore/vite.config.ts',
].filter((file) => existsSync(join(root, file)));

await Promise.all(
  configurations.map((configFile) => build({ configFile: join(root, configFile), logLevel: 'warn' })),
);
