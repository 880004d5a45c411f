import { bin, ensurePackages, ensurePrograms, run } from './setup.mjs';

/** `npm test`: sets the machine up, checks, builds and runs all tests. Arguments go to the test runner. */
ensurePackages();
ensurePrograms({
  chromium: 'chromium',
  xvfb: 'Xvfb',
  dbus: 'dbus-daemon',
  'xdg-utils': 'xdg-open',
  openssl: 'openssl',
  'libglib2.0-bin': 'gio',
  zip: 'zip',
  'p7zip-full': '7z',
  lsof: 'lsof',
  'gnutls-bin': 'certtool',
  softhsm2: 'softhsm2-util',
  'default-jre-headless': 'keytool',
});
run('The check', ['scripts/check.mjs']);
run('The build', ['scripts/build.mjs']);
run('The test run', [bin.vitest, 'run', ...process.argv.slice(2)]);
