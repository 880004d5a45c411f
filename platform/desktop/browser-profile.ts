import {
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { hostname } from 'node:os';
import { dirname, join } from 'node:path';
import { preferredLanguages } from '../host';
import { renameHeld } from '../host/rename-held';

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

/** Where the browser's times begin, in the year 1601. */
const BROWSER_EPOCH_MS = Date.UTC(1601, 0);

/** Before the browser starts with this profile, which is the program's alone. */
export function prepareProfile(profile: string): void {
  removeForeignLock(profile);
  const languages = preferredLanguages().join();
  setPreferences(join(profile, 'Default', 'Preferences'), {
    ...PREFERENCES,
    ...(languages && { intl: { selected_languages: languages } }),
  });
  if (process.platform === 'win32') spareWindowsAccount(profile);
}

/** What lies in the profile, and when it has changed: each start of a browser changes something there. */
export function stateOf(profile: string): string {
  return readdirSync(profile)
    .map((name) => `${name} ${changeTimeMs(join(profile, name))}`)
    .join('\n');
}

function changeTimeMs(file: string): number | undefined {
  try {
    return lstatSync(file).mtimeMs;
  } catch {
    // It has gone meanwhile, or is about to.
    return undefined;
  }
}

/**
 * The browser tries whether the user's password for Windows is empty, unless it knows that from a time after the
 * password's last change. Each try counts as a wrong password, and ten of them lock the account.
 */
function spareWindowsAccount(profile: string): void {
  const nowUs = BigInt(Date.now() - BROWSER_EPOCH_MS) * 1000n;
  setPreferences(join(profile, 'Local State'), {
    password_manager: { os_password_blank: false, os_password_last_changed: String(nowUs) },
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
  // Who reads the file that the last browser has left, such as a virus scanner, keeps others from writing it.
  const whole = `${file}.new`;
  writeFileSync(whole, JSON.stringify(stored), { mode: 0o600 });
  renameHeld(whole, file);
}
