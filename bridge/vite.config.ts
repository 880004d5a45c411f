import { defineConfig } from 'vite';

/** One plain script: the desktop layer puts it into each page before the page's own. */
export default defineConfig({
  root: import.meta.dirname,
  build: {
    lib: { entry: 'bridge.ts', formats: ['iife'], name: 'bridge', fileName: () => 'bridge.js' },
    outDir: '../dist/bridge',
    emptyOutDir: true,
  },
});
