import { mkdirSync, readFileSync, readlinkSync, rmSync, writeFileSync } from 'node:fs';
import { hostname } from 'node:os';
import { dirname, join } from 'node:path';
import { preferredLanguages } from '../host';

/**
 * The browser must never offer to keep a PIN or what was typed into a form, nor ask before a second download. Its
 * list of downloads would lie over the window.
 */
const PREFERENCES = {
  credentials_enable_service: false,
  credentials_enable_autosignin: false,
  profile: { password_manager_enabled: false, default_content_setting_values: { automatic_downloads: 1 } },
  download_bubble: { partial_view_enabled: false },
  autofill: { profile_enabled: false, credit_card_enabled: false },
};

/** Before the browser starts with this profile, which is the program's alone. */
export function prepareProfile(profile: string): void {
  removeForeignLock(profile);
  const languages = preferredLanguages().join();
  setPreferences(join(profile, 'Default', 'Preferences'), {
    ...PREFERENCES,
    ...(languages && { intl: { selected_languages: languages } }),
  });
}

/**
 * After an unclean end and a new name of this computer the browser takes its own profile for one that another
 * computer uses, and asks.
 */
function removeForeignLock(profile: string): void {
  const lock = join(profile, 'SingletonLock');
  try {
    if (readlinkSync(lock).replace(/-\d+$/, '') !== hostname()) rmSync(lock);
  } catch {
    // There is none.
  }
}

function setPreferences(file: string, preferences: object): void {
  let stored: Record<string, unknown> = {};
  try {
    stored = JSON.parse(readFileSync(file, 'utf8'));
  } catch {
    mkdirSync(dirname(file), { recursive: true, mode: 0o700 });
  }
  for (const [name, value] of Object.entries(preferences)) {
    stored[name] = typeof value === 'object' ? { ...(stored[name] as object), ...value } : value;
  }
  writeFileSync(file, JSON.stringify(stored), { mode: 0o600 });
}
