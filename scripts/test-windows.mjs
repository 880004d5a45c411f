import { spawnSync } from 'node:child_process';
import { join } from 'node:path';
import { bin, ensurePackages, ensurePrograms, giveUp, root, run } from './setup.mjs';

/** `npm run test:windows`: builds, and runs the tests that need Windows, which Wine plays. */

/** The exit code of a run that tested nothing, since this machine can't have what it needs. */
const NOT_TESTED = 75;
const refuse = (reason) => giveUp(`Windows was NOT tested. ${reason}`, NOT_TESTED);

if (process.platform !== 'linux' || process.arch !== 'x64') refuse('It takes Linux on an x64 processor.');
ensurePackages();
ensurePrograms(
  {
    wine: 'wine',
    chromium: 'chromium',
    xvfb: 'Xvfb',
    openssl: 'openssl',
    locales: '/usr/share/i18n/locales',
  },
  refuse,
);
const folder = join(root, 'testbed/windows');
// These packages say that they are for Windows, and npm refuses them elsewhere.
const { status } = spawnSync('npm', ['ci', '--force', '--no-audit', '--no-fund', '--loglevel=error'], {
  cwd: folder,
  stdio: 'inherit',
});
if (status !== 0) refuse('Its packages could not be installed: see the lines of npm above.');
run('The build', ['scripts/build.mjs']);
const config = join(folder, 'vitest.config.ts');
run('The test run on Windows', [bin.vitest, 'run', '--config', config, ...process.argv.slice(2)]);
