import { execFileSync, spawnSync } from 'node:child_process';
import { accessSync, constants, existsSync, statSync } from 'node:fs';
import { delimiter, dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';

/** What `npm start` and `npm test` need on a machine that has only Node.js and npm. */

export const root = join(dirname(fileURLToPath(import.meta.url)), '..');

/** On Windows the build makes it of Node.js, and it runs the main process. */
export const windowsProgram = 'Halvern Keyward.exe';

/** Ends the command with one plain line. */
export function giveUp(message, code = 1) {
  console.error(message);
  process.exit(code);
}

/** Installs the packages when there are none, or when the lock file is newer than they are. */
export function ensurePackages() {
  const installed = statSync(join(root, 'node_modules/.package-lock.json'), { throwIfNoEntry: false });
  if (installed && installed.mtimeMs >= statSync(join(root, 'package-lock.json')).mtimeMs) return;
  console.log('Installing packages…');
  const { status } = spawnSync('npm', ['ci', '--no-audit', '--no-fund', '--loglevel=error'], {
    cwd: root,
    stdio: ['ignore', 'inherit', 'inherit'],
    shell: process.platform === 'win32',
  });
  if (status !== 0) giveUp('The packages could not be installed: see the lines of npm above.');
}

function isOnPath(program) {
  return (process.env.PATH ?? '').split(delimiter).some((folder) => {
    try {
      accessSync(join(folder, program), constants.X_OK);
      return true;
    } catch {
      return false;
    }
  });
}

/**
 * Makes sure of programs that npm can't bring. `wanted` maps each Debian package to the file or program that
 * shows it is there. As root on Debian the missing ones are installed; elsewhere the user is told.
 * @param refuse ends the command where that fails
 */
export function ensurePrograms(wanted, refuse = giveUp) {
  const missing = Object.entries(wanted)
    .filter(([, sign]) => !(sign.startsWith('/') ? existsSync(sign) : isOnPath(sign)))
    .map(([name]) => name);
  if (missing.length === 0) return;
  const canInstall = process.platform === 'linux' && process.getuid?.() === 0 && isOnPath('apt-get');
  if (!canInstall) refuse(`Missing on this machine: ${missing.join(', ')}. Please install and try again.`);
  console.log(`Installing ${missing.join(', ')}…`);
  const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' };
  try {
    execFileSync('apt-get', ['update', '-q'], { env, stdio: 'ignore' });
    execFileSync('apt-get', ['install', '-y', '-q', '--no-install-recommends', ...missing], {
      env,
      stdio: 'pipe',
    });
  } catch (error) {
    refuse(`apt-get could not install ${missing.join(', ')}: ${error.stderr ?? error.message}`);
  }
}

/** Runs one of the project's own tools; ends the command when the tool fails. */
export function run(title, args, options = {}) {
  const { status } = spawnSync(process.execPath, args, { cwd: root, stdio: 'inherit', ...options });
  if (status !== 0) giveUp(`${title} failed.`);
}

export const bin = {
  tsc: join(root, 'node_modules/typescript/bin/tsc'),
  biome: join(root, 'node_modules/@biomejs/biome/bin/biome'),
  vitest: join(root, 'node_modules/vitest/vitest.mjs'),
};
