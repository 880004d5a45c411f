import { tmpdir, userInfo } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { getDefaultLangCode } from './context-utils';

beforeEach(() => void vi.spyOn(console, 'log').mockReturnValue());
afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllEnvs();
});

it.each([
  ['fr_CA.UTF-8:en_US', 'fr'],
  ['pt_BR:de_DE', 'en'],
  ['JA', 'ja'],
  ['zh_Hans_CN', 'en'],
  ['-x', 'en'],
  ['', 'en'],
])('with the preferred languages %j the program starts in %s', (languages, code) => {
  for (const name of ['LC_ALL', 'LC_MESSAGES', 'LANG']) vi.stubEnv(name, '');
  vi.stubEnv('LANGUAGE', languages);
  expect(getDefaultLangCode()).toBe(code);
});

it('takes the home folder of the user record when the environment names a missing one', async () => {
  vi.stubEnv('HOME', join(tmpdir(), 'no-such-home'));
  vi.stubEnv('NODE_ENV', 'development');
  vi.stubEnv('HKW_PLATFORM', 'mac');
  vi.resetModules();
  const { ContextUtils } = await import('./context-utils');
  const home = userInfo().homedir;
  expect(ContextUtils.getHkwHomeDir()).toBe(join(home, '.halvern-keyward'));
  expect(process.env.HOME).toBe(home);
});
