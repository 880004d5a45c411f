import { defineConfig } from 'vite';

/** The thread that stands in Windows' message loop. */
export default defineConfig({
  root: import.meta.dirname,
  build: {
    ssr: 'thread.ts',
    outDir: '../../../dist/win32',
    emptyOutDir: true,
    target: 'node20',
    sourcemap: true,
  },
});
