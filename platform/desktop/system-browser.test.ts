import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { delimiter, join } from 'node:path';
import { afterEach, expect, it, vi } from 'vitest';
import { openInSystemBrowser, openInUsersInstance } from './system-browser';

afterEach(() => {
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
});

/** Programs that the system finds first. */
function makePrograms() {
  const folder = mkdtempSync(join(homedir(), 'programs-'));
  vi.stubEnv('PATH', `${folder}${delimiter}${process.env['PATH']}`);
  const program = (name: string, text: string) => {
    writeFileSync(join(folder, name), `#!/bin/sh\n${text}\n`, { mode: 0o755 });
    return join(folder, name);
  };
  return { folder, program };
}

it('opens an address for root in the browser of the windows, where the default one refuses to start', async () => {
  const { folder, program } = makePrograms();
  program('xdg-open', 'exit 4');
  vi.stubEnv('HKW_BROWSER', program('browser', `echo "$*" > '${folder}/opened'`));
  const getUser = vi.spyOn(process as { getuid(): number }, 'getuid').mockReturnValue(0);
  await openInSystemBrowser('https://pki.example/', 'linux');
  expect(readFileSync(join(folder, 'opened'), 'utf8')).toBe(
    '--no-sandbox --test-type https://pki.example/\n',
  );
  getUser.mockReturnValue(1000);
  await expect(openInSystemBrowser('https://pki.example/', 'linux')).rejects.toThrow('ended with code 4');
});

it.each([
  { wanted: 'an address', address: 'https://pki.example/', args: ' https://pki.example/' },
  { wanted: 'a new window', address: undefined, args: '' },
])("hands $wanted to the user's own instance of an application on a Mac", async ({ address, args }) => {
  const { folder, program } = makePrograms();
  program('open', `echo "$*" > '${folder}/opened'`);
  await openInUsersInstance('/Applications/A Browser.app/Contents/MacOS/A Browser', address);
  expect(readFileSync(join(folder, 'opened'), 'utf8')).toBe(
    `-n -a /Applications/A Browser.app --args${args}\n`,
  );
});
