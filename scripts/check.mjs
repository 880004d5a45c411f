import { bin, ensurePackages, run } from './setup.mjs';

/** `npm run check`: types, lint and format. */
ensurePackages();
run('The type check', [bin.tsc, '-p', '.']);
run('The lint', [bin.biome, 'check', '--error-on-warnings', '.']);
