import { accessSync, constants } from 'node:fs';
import { homedir } from 'node:os';
import { delimiter, isAbsolute, join } from 'node:path';

/** The windows need a browser of the Chromium family. This file stands alone: the start scripts use it too. */

/** The variable that names the browser to use, as a path or as a program on PATH. */
export const BROWSER_SETTING = 'HKW_BROWSER';

const PROGRAMS = [
  'chromium',
  'chromium-browser',
  'google-chrome',
  'google-chrome-stable',
  'microsoft-edge',
  'microsoft-edge-stable',
  'brave-browser',
];

const MAC_APPLICATIONS = ['Google Chrome', 'Microsoft Edge', 'Chromium', 'Brave Browser'];

const WINDOWS_PROGRAMS = [
  'Google\\Chrome\\Application\\chrome.exe',
  'Microsoft\\Edge\\Application\\msedge.exe',
  'Chromium\\Application\\chrome.exe',
  'BraveSoftware\\Brave-Browser\\Application\\brave.exe',
];

type Environment = Record<string, string | undefined>;

/** The path of the browser, or nothing when there is none. */
export function findBrowser(...where: Parameters<typeof findBrowsers>): string | undefined {
  return findBrowsers(...where)[0];
}

/** The paths of all that are installed, the preferred one first. */
export function findBrowsers(
  environment: Environment = process.env,
  system: NodeJS.Platform = process.platform,
  isProgram = isExecutable,
): string[] {
  const onPath = (name: string) =>
    (environment['PATH'] ?? '')
      .split(delimiter)
      .filter((folder) => folder !== '')
      .map((folder) => join(folder, name));

  const setting = environment[BROWSER_SETTING];
  if (setting) return (isAbsolute(setting) ? [setting] : onPath(setting)).filter(isProgram);
  return [...usualPlaces(environment, system), ...PROGRAMS.flatMap(onPath)].filter(isProgram);
}

/** Chromium refuses its sandbox to root, and starts only without it. */
export const rootArguments = () => (process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []);

function usualPlaces(environment: Environment, system: NodeJS.Platform): string[] {
  if (system === 'darwin') {
    return ['/Applications', join(environment['HOME'] ?? homedir(), 'Applications')].flatMap((folder) =>
      MAC_APPLICATIONS.map((name) => `${folder}/${name}.app/Contents/MacOS/${name}`),
    );
  }
  if (system === 'win32') {
    return ['ProgramFiles', 'ProgramFiles(x86)', 'LOCALAPPDATA']
      .flatMap((name) => environment[name] ?? [])
      .flatMap((folder) => WINDOWS_PROGRAMS.map((program) => `${folder}\\${program}`));
  }
  return [];
}

function isExecutable(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}
