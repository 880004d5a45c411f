import { chmodSync } from 'node:fs';
import { builtinModules } from 'node:module';
import { join, resolve } from 'node:path';
import { build, defineConfig, type InlineConfig } from 'vite';

/** Linux stands in for macOS. */
const LIBRARIES = `../libs/${process.platform === 'win32' ? `win-${process.arch}` : 'mac'}`;

/** One file that runs by itself. */
function bundle(entry: string, file: string, output: object, outDir = LIBRARIES): InlineConfig {
  return {
    configFile: false,
    root: import.meta.dirname,
    logLevel: 'warn',
    build: {
      ssr: entry,
      outDir,
      emptyOutDir: false,
      target: 'node20',
      license: { fileName: `${file}.licenses.md` },
      rolldownOptions: { output: { codeSplitting: false, entryFileNames: file, ...output } },
    },
    ssr: { noExternal: true },
  };
}

const library = (entry: string, file: string, outDir?: string) =>
  bundle(entry, file, { format: 'cjs' }, outDir);

/**
 * A file without ending is a CommonJS or an ES module, as the nearest package.json says. This form runs as both.
 */
async function buildProgram(entry: string, name: string, outDir: string): Promise<void> {
  const output = {
    format: 'iife',
    banner: '#!/usr/bin/env node',
    globals: Object.fromEntries(
      builtinModules.map((module) => [`node:${module}`, `process.getBuiltinModule('node:${module}')`]),
    ),
  };
  await build(bundle(entry, name, output, outDir));
  chmodSync(join(outDir, name), 0o755);
}

let outDir = '';

export default defineConfig({
  ...library('hvswkeystore/index.ts', 'hvswkeystore.cjs'),
  plugins: [
    {
      name: 'other-outputs',
      configResolved(config) {
        outDir = resolve(config.root, config.build.outDir);
      },
      async closeBundle() {
        await build(library('hvswkeystore/system-store.ts', 'libpvpkcs11.cjs', outDir));
        await build(
          library('../testbed/signing-agent/index.ts', 'qre-pkcs11.cjs', join(outDir, 'qre-pkcs11/lib')),
        );
        await buildProgram('hvswkeystore/util.ts', 'hvswkeystore-util', outDir);
        await buildProgram('hvtlsclient/main.ts', 'hvtlsclient', outDir);
      },
    },
  ],
});
