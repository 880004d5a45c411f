import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { delimiter, join } from 'node:path';
import { afterEach, expect, it, vi } from 'vitest';
import { openInSystemBrowser } from './system-browser';

afterEach(() => {
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
});

it('opens an address for root in the browser of the windows, where the default one refuses to start', async () => {
  const folder = mkdtempSync(join(homedir(), 'programs-'));
  const program = (name: string, text: string) => {
    writeFileSync(join(folder, name), `#!/bin/sh\n${text}\n`, { mode: 0o755 });
    return join(folder, name);
  };
  program('xdg-open', 'exit 4');
  vi.stubEnv('PATH', `${folder}${delimiter}${process.env['PATH']}`);
  vi.stubEnv('HKW_BROWSER', program('browser', `echo "$*" > '${folder}/opened'`));
  const getUser = vi.spyOn(process as { getuid(): number }, 'getuid').mockReturnValue(0);
  await openInSystemBrowser('https://pki.example/', 'linux');
  expect(readFileSync(join(folder, 'opened'), 'utf8')).toBe(
    '--no-sandbox --test-type https://pki.example/\n',
  );
  getUser.mockReturnValue(1000);
  await expect(openInSystemBrowser('https://pki.example/', 'linux')).rejects.toThrow('ended with code 4');
});
