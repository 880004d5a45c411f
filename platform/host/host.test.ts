import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, describe, expect, it, vi } from 'vitest';
import { appPaths, appVersion, platform, preferredLanguages } from '.';

// Without this, the last case's NODE_ENV of 'production' would reach the later tests.
afterEach(() => vi.unstubAllEnvs());

describe('the platform', () => {
  // Falls back to 'lin' for any other system, as platform() itself does.
  const real = { win32: 'win', darwin: 'mac' }[process.platform as string] ?? 'lin';
  it.each([
    { mode: 'development', wanted: 'win', expected: 'win' },
    { mode: 'development', wanted: 'amiga', expected: real },
    { mode: 'production', wanted: 'win', expected: real },
  ])('is $expected in $mode with "$wanted" asked for', ({ mode, wanted, expected }) => {
    vi.stubEnv('NODE_ENV', mode);
    vi.stubEnv('HKW_PLATFORM', wanted);
    expect(platform()).toBe(expected);
  });
});

it('finds the program by its package file', () => {
  expect(existsSync(join(appPaths.application, 'package.json'))).toBe(true);
  // Holds as long as nothing named 'packaged' lies beside package.json.
  expect(appPaths.isPackaged).toBe(false);
  expect(appVersion()).toMatch(/^\d+\.\d+\.\d+$/);
});

describe('the preferred languages', () => {
  // In the first case LANGUAGE gives fr-CA and de, then LANG adds de-DE without its encoding; in
  // the second, LC_ALL keeps it-IT out.
  it.each([
    {
      name: 'the list before the locale',
      environment: { LANGUAGE: 'fr_CA:de', LANG: 'de_DE.UTF-8' },
      tags: ['fr-CA', 'de', 'de-DE'],
    },
    {
      name: 'the strongest locale variable',
      environment: { LC_ALL: 'ja_JP.UTF-8', LANG: 'it_IT@euro' },
      tags: ['ja-JP'],
    },
    { name: 'nothing from a locale without language', environment: { LANG: 'C.UTF-8' }, tags: [] },
  ])('of Linux give $name', ({ environment, tags }) => {
    expect(preferredLanguages(environment, 'linux')).toEqual(tags);
  });

  it('of macOS and Windows come from their settings', () => {
    expect(preferredLanguages({}, 'darwin', () => '(\n    "de-CH",\n    en\n)\n')).toEqual(['de-CH', 'en']);
    // A NUL separates the tags here.
    expect(preferredLanguages({}, 'win32', undefined, () => 'de-CH\0en')).toEqual(['de-CH', 'en']);
  });

  it('are one at least when the settings of the system can not be read', () => {
    const run = () => {
      throw new Error('not there');
    };
    // Only the count is checked, not which language is the fallback.
    expect(preferredLanguages({}, 'darwin', run)).toHaveLength(1);
    expect(preferredLanguages({}, 'win32', run, () => undefined)).toHaveLength(1);
  });
});
