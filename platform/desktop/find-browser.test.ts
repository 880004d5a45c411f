/*
 * Checks which program findBrowser picks on three systems, with a made-up environment and a
 * made-up list of existing files, so the browsers installed on the testing machine don't matter.
 */
import { expect, it } from 'vitest';
import { findBrowser } from './find-browser';

/**
 * Spelled exactly as findBrowser puts the paths together, because the check compares whole
 * strings.
 */
const mac = '/Applications/Microsoft Edge.app/Contents/MacOS/Microsoft Edge';
const windows = 'C:\\Program Files\\Google\\Chrome\\Application\\chrome.exe';

// In the first case /a/chromium and /b/chromium are tried before /a/google-chrome, so /b/chromium
// wins although its folder comes later on PATH.
it.each([
  {
    name: 'the first name in the list before the first folder on PATH',
    environment: {},
    system: 'linux',
    there: ['/a/google-chrome', '/b/chromium'],
    found: '/b/chromium',
  },
  {
    name: 'the path in the setting',
    environment: { HKW_BROWSER: '/own/browser' },
    system: 'linux',
    there: ['/own/browser', '/b/chromium'],
    found: '/own/browser',
  },
  {
    name: 'the program on PATH that the setting names',
    environment: { HKW_BROWSER: 'mine' },
    system: 'linux',
    there: ['/a/mine', '/b/chromium'],
    found: '/a/mine',
  },
  {
    name: 'nothing when the setting names no program',
    environment: { HKW_BROWSER: '/absent' },
    system: 'linux',
    there: ['/b/chromium'],
    found: undefined,
  },
  { name: 'an application of macOS', environment: {}, system: 'darwin', there: [mac], found: mac },
  {
    name: 'a program of Windows',
    environment: { ProgramFiles: 'C:\\Program Files' },
    system: 'win32',
    there: [windows],
    found: windows,
  },
] as const)('finds $name', ({ environment, system, there, found }) => {
  const isThere = (path: string) => (there as readonly string[]).includes(path);
  // The case's environment is spread last and could replace PATH.
  expect(findBrowser({ PATH: '/a:/b', ...environment }, system, isThere)).toBe(found);
});
