import { defineConfig } from 'vite';

/** The process that reads and writes containers. */
export default defineConfig({
  root: import.meta.dirname,
  build: {
    ssr: 'process.ts',
    outDir: '../../dist/glck',
    emptyOutDir: true,
    target: 'node20',
    sourcemap: true,
    license: { fileName: 'licenses.md' },
  },
  // It starts for each container: one file loads in half the time. A native module can't be part of it.
  ssr: { noExternal: true, external: ['koffi'] },
});
