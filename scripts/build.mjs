import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { ensurePackages, root, run, windowsProgram } from './setup.mjs';

/** `npm run build`: the main process, the bridge script, the windows and the companions. */
ensurePackages();

/** The components that ship with the program. A running program compares "hkw" with its own version. */
const { version } = JSON.parse(readFileSync(join(root, 'package.json'), 'utf8'));
const components = {
  hkw: version,
  hvltoken: '1.2.0',
  hvlprovider: '1.2.0',
  qretoken: '1.0.0',
  qreprovider: '1.0.0',
};
writeFileSync(join(root, 'assets/version.json'), `${JSON.stringify(components, null, 2)}\n`);

const { build, runnerImport } = await import('vite');

const configurations = [
  'main/vite.config.ts',
  'main/glck/vite.config.ts',
  'platform/desktop/win32/vite.config.ts',
  'bridge/vite.config.ts',
  'renderer/vite.config.ts',
  'companions/vite.config.ts',
];

await Promise.all(
  configurations.map((configFile) => build({ configFile: join(root, configFile), logLevel: 'warn' })),
);

if (process.platform === 'win32') {
  const folder = join(root, `libs/win-${process.arch}`);
  for (const name of ['hvswkeystore-util', 'hvtlsclient']) {
    run(`Building ${name}.exe`, [
      'scripts/windows-program.mjs',
      join(folder, `${name}.exe`),
      join(folder, name),
    ]);
  }
  run(`Building ${windowsProgram}`, ['scripts/windows-program.mjs', join(root, windowsProgram)]);
}
if (process.platform === 'linux') {
  // Linux stands in for macOS.
  const load = async (file) => (await runnerImport(join(root, 'testbed', file))).module;
  const { writeMacPackages } = await load('mac-packages.ts');
  writeMacPackages(join(root, 'bin/mac'), components);
  const { writeAgentFiles } = await load('signing-agent/credentials.ts');
  await writeAgentFiles(join(root, 'libs/mac/qre-pkcs11'));
}
