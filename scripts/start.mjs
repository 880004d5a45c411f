import { spawn } from 'node:child_process';
import { constants } from 'node:os';
import { delimiter, join } from 'node:path';
import { ensurePackages, ensurePrograms, giveUp, root, run, windowsProgram } from './setup.mjs';
import { startWorld } from './world.mjs';

/** `npm start`: sets the machine up, builds and starts the program as a development run. */
const isLinux = process.platform === 'linux';
if (isLinux && !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY) {
  giveUp('No display: start this in a graphical session, or set DISPLAY (for example: xvfb-run npm start).');
}
ensurePackages();
const { runnerImport } = await import('vite');
const { findBrowser } = (await runnerImport(join(root, 'platform/desktop/find-browser.ts'))).module;
const browser = findBrowser() ? {} : { chromium: 'chromium' };
if (isLinux) ensurePrograms({ ...browser, 'xdg-utils': 'xdg-open', lsof: 'lsof' });
else ensurePrograms(browser);

// Developer tools would open with every window of a development run.
const env = { NODE_ENV: 'development', HKW_ENABLE_DEVTOOL: 'false', ...process.env };
if (isLinux) {
  // Linux stands in for macOS: the program then runs its real roads, with the tools that macOS would have.
  env.HKW_PLATFORM ??= 'mac';
  env.PATH = [join(root, 'testbed/mac-tools'), env.PATH].join(delimiter);
}
Object.assign(env, await startWorld());
run('The build', ['scripts/build.mjs'], { env });

// The program itself waits in the tray; whoever starts it to work on it wants to see its window.
const args = process.argv.length > 2 ? process.argv.slice(2) : ['hvkeyward://dashboard'];
const isWindows = process.platform === 'win32';
const command = isWindows ? join(root, windowsProgram) : process.execPath;
const program = spawn(command, ['--enable-source-maps', 'dist/main/main.js', ...args], {
  cwd: root,
  stdio: isWindows ? 'pipe' : 'inherit',
  env,
});
// A program without a console can't write to that of another one.
program.stdout?.pipe(process.stdout);
program.stderr?.pipe(process.stderr);
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => program.kill(signal));
program.on('exit', (code, signal) => process.exit(code ?? 128 + constants.signals[signal]));
