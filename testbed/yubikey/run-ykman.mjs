import { join } from 'node:path';

/** Called with the folder of the device, then as the real program is. */
const [folder, ...args] = process.argv.slice(2);
const { BUILT_YKMAN: built } = process.env;
const { ykman } = built
  ? await import(built)
  : (await (await import('vite')).runnerImport(join(import.meta.dirname, 'ykman.ts'))).module;
try {
  process.stdout.write(ykman(folder, args));
} catch (error) {
  process.stderr.write(`${error.message}\n`);
  process.exitCode = 1;
}
