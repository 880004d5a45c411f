import { defineConfig } from 'vitest/config';

export default defineConfig({
  test: {
    include: ['**/*.test.{ts,tsx}'],
    exclude: ['**/node_modules/**', 'dist/**', 'libs/**', 'out/**'],
    // PINs and key pairs cost much time on a busy machine.
    testTimeout: 60_000,
    hookTimeout: 60_000,
    silent: 'passed-only',
    globalSetup: ['testbed/harness/site.ts'],
    setupFiles: ['testbed/harness/isolate.ts'],
  },
});
