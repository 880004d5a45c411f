import { existsSync, mkdtempSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, it, vi } from 'vitest';
import { prepareProfile } from './browser-profile';

vi.mock('node:fs', async (original) => {
  const fs = await original<typeof import('node:fs')>();
  return { ...fs, renameSync: vi.fn(fs.renameSync), writeFileSync: vi.fn(fs.writeFileSync) };
});

const held = () => {
  throw Object.assign(new Error('held'), { code: 'EBUSY' });
};
let profile: string;
const read = (name: string) => JSON.parse(readFileSync(join(profile, name), 'utf8'));

beforeEach(() => {
  profile = mkdtempSync(join(homedir(), 'profile-'));
  vi.spyOn(process, 'platform', 'get').mockReturnValue('win32');
});

it('gets its settings while a virus scanner still reads what the last browser has written', async () => {
  prepareProfile(profile);
  const preferences = join(profile, 'Default/Preferences');
  writeFileSync(preferences, '{"credentials_enable_service":true,"own":1}');
  const { writeFileSync: write } = await vi.importActual<typeof import('node:fs')>('node:fs');
  vi.mocked(writeFileSync).mockImplementation((file, ...rest) =>
    existsSync(String(file)) ? held() : write(file, ...rest),
  );
  vi.mocked(renameSync).mockImplementationOnce(held);
  prepareProfile(profile);
  expect(read('Default/Preferences')).toMatchObject({ credentials_enable_service: false, own: 1 });
});

it('knows at each start that the password for Windows is not empty, so that no browser tries', () => {
  vi.useFakeTimers({ now: Date.UTC(2026, 0) });
  prepareProfile(profile);
  vi.setSystemTime(Date.UTC(2027, 0));
  prepareProfile(profile);
  // Seconds between the years 1601 and 2027. The browser keeps such numbers as texts.
  expect(read('Local State')).toEqual({
    password_manager: { os_password_blank: false, os_password_last_changed: '13443235200000000' },
  });
});
