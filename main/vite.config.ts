/*
 * Bundles `main.ts` for Node 20 into `dist/main`, emptying that folder first.
 */
import { defineConfig } from 'vite';

export default defineConfig({
  root: import.meta.dirname,
  build: {
    ssr: 'main.ts',
    outDir: '../dist/main',
    emptyOutDir: true,
    target: 'node20',
    sourcemap: true,
  },
});
