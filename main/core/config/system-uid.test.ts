import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { ModuleLogger } from '../logger';
import { readSystemUID } from './system-uid';

const log = { error: vi.fn(), debug: vi.fn() } as unknown as ModuleLogger;

beforeEach(() => vi.stubEnv('NODE_ENV', 'development'));
afterEach(() => vi.unstubAllEnvs());

it.each([
  {
    platform: 'mac',
    output: 'Hardware:\n\n      Model Name: Mac mini\n      Hardware UUID: 9A3C-77\n',
    uid: '9A3C-77',
  },
  { platform: 'win', output: 'VMware-56 4d\r\n', uid: 'VMware-56 4d' },
  { platform: 'win', output: '\r\n', uid: '' },
  { platform: 'lin', output: 'never asked', uid: '' },
])('reads $uid from $output on $platform', ({ platform, output, uid }) => {
  vi.stubEnv('HKW_PLATFORM', platform);
  expect(readSystemUID(log, () => output)).toBe(uid);
});

it('gives nothing when the command is missing', () => {
  vi.stubEnv('HKW_PLATFORM', 'win');
  vi.stubEnv('PATH', '/nowhere');
  expect(readSystemUID(log)).toBe('');
  expect(log.error).toHaveBeenCalledWith(expect.stringContaining('ENOENT'));
});
