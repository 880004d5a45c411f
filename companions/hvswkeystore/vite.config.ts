/*
 * Builds three files into one folder: the exported configuration makes `hvswkeystore.cjs`, and its
 * plugin then runs two nested builds for `libpvpkcs11.cjs` and the command line utility. The
 * folder passes from `configResolved` to `closeBundle` through `outDir`.
 */
import { chmodSync } from 'node:fs';
import { builtinModules } from 'node:module';
import { join, resolve } from 'node:path';
import { build, defineConfig, type InlineConfig } from 'vite';

const UTILITY = 'hvswkeystore-util';

/** One file that runs by itself. */
function bundle(entry: string, output: object, outDir = '../../libs/mac'): InlineConfig {
  return {
    configFile: false,
    root: import.meta.dirname,
    logLevel: 'warn',
    build: {
      ssr: entry,
      outDir,
      emptyOutDir: false,
      target: 'node20',
      rolldownOptions: { output: { codeSplitting: false, ...output } },
    },
    ssr: { noExternal: true },
  };
}

const library = (entry: string, file: string, outDir?: string) =>
  bundle(entry, { format: 'cjs', entryFileNames: file }, outDir);

/**
 * A file without ending is a CommonJS or an ES module, as the nearest package.json says. This form runs as both.
 */
const utilityOutput = {
  format: 'iife',
  entryFileNames: UTILITY,
  banner: '#!/usr/bin/env node',
  globals: Object.fromEntries(
    builtinModules.map((name) => [`node:${name}`, `process.getBuiltinModule('node:${name}')`]),
  ),
};

let outDir = '';

export default defineConfig({
  ...library('index.ts', 'hvswkeystore.cjs'),
  plugins: [
    {
      name: 'other-outputs',
      configResolved(config) {
        // Made absolute from the resolved configuration, so a folder given on the command line
        // holds for the nested builds as well.
        outDir = resolve(config.root, config.build.outDir);
      },
      async closeBundle() {
        await build(library('system-store.ts', 'libpvpkcs11.cjs', outDir));
        await build(bundle('util.ts', utilityOutput, outDir));
        // Must follow the build that writes the file; without the execute bits the shell couldn't
        // start it by its `#!` line.
        chmodSync(join(outDir, UTILITY), 0o755);
      },
    },
  ],
});
