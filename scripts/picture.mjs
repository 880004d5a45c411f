import { join } from 'node:path';
import { ensurePackages, ensurePrograms, root, run } from './setup.mjs';

/** Makes the picture of the README anew: the built program, signed in at the test service. For Linux. */
ensurePackages();
ensurePrograms({
  chromium: 'chromium',
  xvfb: 'Xvfb',
  dbus: 'dbus-daemon',
  'xdg-utils': 'xdg-open',
  'libglib2.0-bin': 'gio',
  lsof: 'lsof',
});
run('The build', ['scripts/build.mjs']);
const { runnerImport } = await import('vite');
const { module } = await runnerImport(join(root, 'testbed/harness/take-picture.ts'));
await module.takePicture(join(root, 'assets/dashboard.png'));
