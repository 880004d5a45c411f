import react from '@vitejs/plugin-react';
import { defineConfig } from 'vite';

export default defineConfig({
  root: import.meta.dirname,
  base: '/',
  plugins: [react()],
  // Whatever the surroundings say: React's form for developers takes more than twice as long for every page.
  define: { 'process.env.NODE_ENV': '"production"' },
  oxc: { jsx: { runtime: 'automatic', development: false } },
  build: {
    outDir: '../dist/renderer',
    emptyOutDir: true,
    target: 'chrome120',
    // For the developer tools. The browser can't fetch them from a file of their own.
    sourcemap: process.env['HKW_ENABLE_DEVTOOL']?.toLowerCase() === 'true' && 'inline',
    license: { fileName: 'licenses.md' },
    rolldownOptions: {
      // A component's file does nothing when it loads: what no window shows at once can come later.
      treeshake: { moduleSideEffects: (id) => (id.endsWith('.tsx') ? false : undefined) },
      // The English texts come with the script, though every language can be fetched.
      checks: { ineffectiveDynamicImport: false },
    },
    // One style sheet in one order: components use each other's classes.
    cssCodeSplit: false,
    // The pages come from this machine: a large file costs nothing on the way.
    chunkSizeWarningLimit: Number.POSITIVE_INFINITY,
  },
});
