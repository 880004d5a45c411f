import { defineConfig } from 'vitest/config';

/** The tests that need Windows. Wine plays it. */
export default defineConfig({
  test: {
    root: import.meta.dirname,
    include: ['*.windows.ts'],
    testTimeout: 120_000,
    hookTimeout: 300_000,
    silent: 'passed-only',
  },
});
